"""tolvane build, with the computer's own C compiler."""

import ctypes
import os
import signal
import struct
import subprocess
import tempfile
import time
import unittest
from pathlib import Path

import titlekit

BUILD = Path(os.environ["BUILD_DIR"])
TITLES = BUILD / "titles"
PROGRAM_ID = 0x000400000F000100


# Mixes two pictures, in a loop whose eight steps are entered through a table.
UNROLLED = """
typedef struct { unsigned mask, shift, size; } Format;
typedef struct { char *from, *to; int width, height; const Format *f, *g; unsigned share; } Job;
#define READ(at, format) (format->size == 2 ? *(unsigned short*)at : format->size == 4 ? *(unsigned*)at : 0)
#define PART(at, format) ((READ(at, format) & format->mask) >> format->shift)
#define STEP { \\
    unsigned old = PART(to, g); \\
    *(unsigned short*)to = (old + ((PART(from, f) - old) * share >> 8)) << g->shift; \\
    from += f->size, to += g->size; }
void _start(const Job* job) {
    const Format *f = job->f, *g = job->g;
    char *from = job->from, *to = job->to;
    unsigned share = job->share;
    for (int rows = job->height; rows--;) {
        int rounds = job->width / 8;
        switch (job->width & 7) {
            do { case 0: STEP case 7: STEP case 6: STEP case 5: STEP case 4: STEP case 3: STEP case 2: STEP case 1: STEP
            } while (--rounds > 0);
        }
    }
}
"""


class Entry(ctypes.Structure):
    _fields_ = [("address", ctypes.c_uint32), ("code", ctypes.c_void_p)]


def entries_of(library: Path) -> set[int]:
    loaded = ctypes.CDLL(library)
    count = ctypes.c_uint32.in_dll(loaded, "recomp_entry_count").value
    return {entry.address for entry in (Entry * count).in_dll(loaded, "recomp_entries")}


def functions_of(elf: Path) -> dict[str, int]:
    """The functions' addresses by name, odd for Thumb."""
    rows = map(str.split, subprocess.check_output(["arm-none-eabi-readelf", "-sW", elf], text=True).splitlines())
    return {row[7]: int(row[1], 16) for row in rows if len(row) == 8 and row[3] == "FUNC"}


def is_running(pid: int) -> bool:
    try:
        return Path(f"/proc/{pid}/stat").read_text().rpartition(")")[2].split()[0] != "Z"
    except OSError:
        return False


class Tolvane(unittest.TestCase):
    def setUp(self):
        self.home = Path(self.enterContext(tempfile.TemporaryDirectory(prefix="tolvane tést ")))
        self.environment = {**os.environ, "APPDATA": self.home / "data", "LOCALAPPDATA": self.home / "cache", "CC": ""}
        self.installed = self.home / "data" / "tolvane" / f"{PROGRAM_ID:016X}.so"

    def start(self, *arguments, **options):
        return subprocess.Popen([BUILD / "bin" / "tolvane", *arguments], cwd=self.home, env=self.environment,
                                stdout=subprocess.PIPE, stderr=subprocess.STDOUT, text=True, **options)

    def build(self, *arguments, status=0, **options) -> str:
        with self.start("build", *arguments, **options) as process:
            output = process.communicate()[0]
        self.assertEqual(process.returncode, status, output)
        return output

    def write(self, name: str, text: str) -> Path:
        path = self.home / name
        path.parent.mkdir(exist_ok=True)
        path.write_text(text)
        path.chmod(0o755)
        return path

    def tiny_title(self, **options) -> Path:
        """A function, a word of data, and a second function that nothing points at."""
        text = titlekit.Segment(0x100000, struct.pack("<III", 0xE12FFF1E, 0, 0xE12FFF1E))
        program = titlekit.Program(text, titlekit.Segment(0x101000, bytes(4)), titlekit.Segment(0x102000, bytes(4)), 0)
        path = self.home / "tiny.cxi"
        path.write_bytes(titlekit.make_cxi(program, program_id=PROGRAM_ID, name="tiny", **options))
        return path

    def test_every_container_and_core_count_gives_the_same_files(self):
        def files(folder):
            return {path.name: path.read_bytes() for path in (self.home / folder).iterdir()}

        def keep_to_one_core():
            os.sched_setaffinity(0, [min(os.sched_getaffinity(0))])

        output = self.build(TITLES / "variety.cxi", "--output", "cxi")
        self.assertIn("4 of the C library's divisions run on the host", output)
        self.build(TITLES / "variety.cci", "--output", "cci")
        self.build(TITLES / "variety.cia", "--output", "cia", preexec_fn=keep_to_one_core)
        self.assertTrue(files("cxi") == files("cci") == files("cia"))
        self.assertFalse((self.home / "data").exists())

        (library,) = (self.home / "cxi").glob("*.so")
        entries = entries_of(library)
        self.assertEqual([name for name, at in functions_of(TITLES / "variety.elf").items() if at not in entries], [])

    def test_hints_reach_the_next_build(self):
        self.assertIn(f"installed {self.installed}", self.build(self.tiny_title()))
        self.installed.with_suffix(".hints").write_text("00100000\n00100008\n")
        self.assertIn("1 of the places Morvek interpreted start new functions", self.build(self.tiny_title()))
        self.assertEqual(entries_of(self.installed), {0x100000, 0x100008})
        self.assertEqual(sorted(path.name for path in self.installed.parent.iterdir()),
                         [self.installed.with_suffix(".hints").name, self.installed.name])

    def test_overrides_take_the_place_of_functions_and_natives(self):
        address = functions_of(TITLES / "variety.elf")["ldivmod"]
        self.write("mine/a b.c", f"""#include "overrides.h"
            RECOMP_OVERRIDE({address}) {{ TAIL_CALL(RECOMP_ORIGINAL({address})); }}
            RECOMP_OVERRIDE_IN(plugin, 0x9000) {{ RETURN_TO(ctx->r[14]); }}""")
        output = self.build(TITLES / "variety.cxi", "--overrides", "mine")
        self.assertIn("3 of the C library's divisions run on the host", output)
        self.assertIn("no code at 0x00009000 for override_plugin_0x9000 to replace, so it cannot call", output)
        self.assertIn("the title has no module called plugin", self.build(self.tiny_title(), "--overrides", "mine", status=1))

    def test_a_failed_build_says_why_and_leaves_the_old_library(self):
        title = self.tiny_title()
        self.build(title)
        before = self.installed.read_bytes()

        def fails(*arguments) -> str:
            output = self.build(title, *arguments, status=1)
            self.assertEqual({path: path.read_bytes() for path in self.installed.parent.iterdir()}, {self.installed: before})
            return output

        self.assertRegex(fails("--overrides", self.write("x.c", "#error my own words")),
                         "(?s)my own words.*tolvane: 1 failed to compile, hand/x.c")
        self.assertIn("linking failed, exit code: 1", fails("--overrides", self.write("x.c", "int recomp_abi = 1;")))
        self.assertRegex(fails("--overrides", self.write("x.c", "void lost(void); void f(void) { lost(); }")),
                         "could not load .*lost")
        self.assertIn("there is no C compiler (nothing at all)", fails("--cc", "nothing at all"))

        self.installed.with_suffix(".so.new").symlink_to("/dev/full")
        self.assertIn(f"could not install {self.installed}, No space left on device", fails())
        left = {path.name for path in (self.home / "cache").rglob("*") if path.is_file()}
        self.assertLessEqual(left, {"build.lock", "build.log"})

    def test_a_compiler_without_the_c_librarys_headers_is_not_called_missing(self):
        self.write("cc", '#!/bin/sh\nexec /usr/bin/gcc -nostdinc "$@"\n')
        self.environment["PATH"] = self.home
        self.assertIn("tolvane: cc finds no headers of the C library, install them (the package libc6-dev on Debian and Ubuntu)",
                      self.build(self.tiny_title(), status=1))

    def test_an_output_folder_keeps_its_good_library_and_gives_its_hints(self):
        title, library = self.tiny_title(), self.home / "out" / self.installed.name
        self.build(title, "--output", "out")
        before = library.read_bytes()
        lost = self.write("x.c", "void lost(void); void f(void) { lost(); }")
        self.assertIn("could not load", self.build(title, "--output", "out", "--overrides", lost, status=1))
        self.assertEqual({path: path.read_bytes() for path in library.parent.glob("*.so")}, {library: before})

        library.with_suffix(".hints").write_text("00100008\n")
        self.build(title, "--output", "out")
        self.assertEqual(entries_of(library), {0x100000, 0x100008})

    def test_gcc_comes_back_from_an_unrolled_loop(self):
        """GCC 12 takes hours once it sees that every value depends on all others."""
        layout = Path(__file__).resolve().parents[2] / "titles/runtime/title.ld"
        subprocess.run(["arm-none-eabi-gcc", "-march=armv6k", "-marm", "-O2", "-ffreestanding", "-nostdlib", "-T", layout,
                        self.write("unrolled.c", UNROLLED), "-o", "unrolled.elf"], cwd=self.home, check=True)
        title = self.home / "unrolled.cxi"
        title.write_bytes(titlekit.make_cxi((self.home / "unrolled.elf").read_bytes(), program_id=PROGRAM_ID, name="unrolled"))
        self.build(title, "--cc", self.write("gcc for a minute", '#!/bin/sh\nulimit -t 60\nexec gcc "$@"\n'))

    def test_a_killed_build_leaves_no_compiler_running(self):
        slow = self.write("slow cc", '#!/bin/sh\n[ "$1" = --version ] && exit\nsleep 60 &\necho $! >> "${0%/*}/pids"\nwait\n')
        pids = self.write("pids", "")
        with self.start("build", self.tiny_title(), "--cc", slow) as process:
            while not pids.read_text() and process.poll() is None:
                time.sleep(0.01)
            process.send_signal(signal.SIGKILL)
        self.assertEqual(process.returncode, -signal.SIGKILL)

        deadline = time.monotonic() + 300
        while any(is_running(int(pid)) for pid in pids.read_text().split()):
            self.assertLess(time.monotonic(), deadline)
            time.sleep(0.01)

    def test_a_module_name_is_never_taken_for_c(self):
        name = '"}; ??/\n#error */ \\0 é'
        subprocess.run(["arm-none-eabi-as", "-o", "module.o"], input=b"bx lr\n", cwd=self.home, check=True)
        module = titlekit.make_cro((self.home / "module.o").read_bytes(), name=name)
        self.build(self.tiny_title(romfs={"module.cro": module}))
        self.assertEqual(ctypes.c_char_p.in_dll(ctypes.CDLL(self.installed), "recomp_modules").value.decode(), name)

    def test_a_wrong_command_line_gets_the_usage(self):
        for arguments, reason in [([], "no image given"), (["a", "--output"], "--output needs a value"),
                                  (["a", "--fast"], "unknown option --fast")]:
            self.assertIn(f"tolvane: {reason}\n\nusage: tolvane build", self.build(*arguments, status=2))
        self.assertIn("could not load a, No such file or directory", self.build("a", status=1))
