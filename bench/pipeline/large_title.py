"""large_title.py OUT.cxi [COPIES]: a title as large as a game, for bench_pipeline and by hand.

It holds real library code, 8 times over unless told otherwise, and its start calls every function of it, so all of it
counts. It is not made to run. Needs Debian's packages libnewlib-arm-none-eabi and libstdc++-arm-none-eabi-newlib.
"""

import subprocess
import sys
import tempfile
from pathlib import Path

ROOT = Path(__file__).resolve().parents[2]
sys.path.insert(0, str(ROOT / "tools"))

import titlekit  # noqa: E402

NEWLIB = Path("/usr/lib/arm-none-eabi/newlib/arm/v5te/hard")
LIBGCC = "gcc", "-marm", "-march=armv5te+fp", "-mfloat-abi=hard", "-print-libgcc-file-name"
CALLS_A_FUNCTION = 50


def run(tool: str, *arguments) -> str:
    return subprocess.run([f"arm-none-eabi-{tool}", *arguments], check=True, capture_output=True, text=True).stdout


def public_functions(file: Path) -> list[str]:
    rows = [line.split() for line in run("readelf", "--symbols", "--wide", file).splitlines()]
    return sorted({row[7] for row in rows if len(row) > 7 and row[3] == "FUNC" and row[6] != "UND"
                   and row[4] in ("GLOBAL", "WEAK") and row[5] == "DEFAULT"})


def calls(name: str, callees: list[str]) -> str:
    return "\n".join([f".global {name}", f"{name}: push {{r4, lr}}", *(f"bl {callee}" for callee in callees), "pop {r4, pc}\n"])


def caller_of_all(functions: list[str]) -> str:
    groups = [functions[i:i + CALLS_A_FUNCTION] for i in range(0, len(functions), CALLS_A_FUNCTION)]
    text = '.arm\n.section .text.start, "ax"\n' + calls("_start", [f"group{i}" for i in range(len(groups))])
    return text + "".join(calls(f"group{i}", group) for i, group in enumerate(groups))


def make(out: Path, copies: int) -> None:
    libraries = [*(NEWLIB / name for name in ("libstdc++.a", "libc.a", "libm.a")), run(*LIBGCC).strip()]
    with tempfile.TemporaryDirectory() as folder:
        whole, start, elf = (Path(folder) / name for name in ("whole.o", "start.o", "title.elf"))
        run("ld", "-r", "-z", "muldefs", "--defsym=__dso_handle=0", "--whole-archive", *libraries, "-o", whole)
        objects = []
        for i in range(copies):
            objects.append(Path(folder) / f"copy{i}.o")
            run("objcopy", f"--prefix-symbols=copy{i}_", whole, objects[-1])
        source = start.with_suffix(".s")
        source.write_text(caller_of_all([name for file in objects for name in public_functions(file)]))
        run("as", "-march=armv6k", source, "-o", start)
        run("ld", "--unresolved-symbols=ignore-all", "--no-warn-mismatch", "--use-blx", "-z", "max-page-size=0x1000",
            "-T", ROOT / "titles" / "runtime" / "title.ld", start, *objects, "-o", elf)
        out.write_bytes(titlekit.make_cxi(elf.read_bytes(), program_id=0x000400000F0A0700, name=out.stem,
                                          icon=titlekit.make_smdh(out.stem)))


if __name__ == "__main__":
    make(Path(sys.argv[1]), int(sys.argv[2]) if len(sys.argv) > 2 else 8)
