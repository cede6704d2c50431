"""build.py FOLDER OUT: compiles one title of ours and packs it into OUT/<folder>.elf and OUT/<folder>.cxi.

Every .c, .cpp and .S file directly in the folder is compiled, as ARM code unless its name ends in ".thumb.c". A
title that needs more (a RomFS, modules, a twin for qemu-arm) has a recipe.py with a function `build(title)`.
"""

import runpy
import subprocess
import sys
import zlib
from pathlib import Path

TITLES = Path(__file__).resolve().parent
RUNTIME = TITLES / "runtime"
sys.path.insert(0, str(TITLES.parent / "tools"))

import titlekit  # noqa: E402

GCC = ["arm-none-eabi-gcc", "-march=armv6k", "-mfpu=vfpv2"]
LANGUAGES = {".c": ["-std=gnu11"], ".cpp": ["-std=gnu++20", "-fno-exceptions", "-fno-rtti"], ".S": []}
C_FLAGS = ["-O2", "-ffreestanding", "-ffp-contract=off", "-ffunction-sections", "-fdata-sections",
           "-Wall", "-Wextra", "-Werror", f"-I{RUNTIME}"]
# This processor's Thumb has no float instructions. ARM and Thumb code both pass floats in core registers, so they
# link together.
ARM = ["-marm", "-mfloat-abi=softfp"]
THUMB = ["-mthumb", "-mfloat-abi=soft"]


def sources_in(folder: Path) -> list[Path]:
    return sorted(each for each in folder.iterdir() if each.suffix in LANGUAGES)


def compile_source(source: Path, target: Path, *flags: str) -> Path:
    target.parent.mkdir(parents=True, exist_ok=True)
    mode = THUMB if source.name.endswith(".thumb.c") else ARM
    subprocess.run([*GCC, *mode, *LANGUAGES[source.suffix], *C_FLAGS, *flags, "-c", source, "-o", target], check=True)
    return target


def shown_name(name: str) -> str:
    """As the library lists a title: "compute_wide" is "Compute wide", and an abbreviation is in capitals."""
    return name.upper() if name in ("aac",) else name.replace("_", " ").capitalize()


class Title:
    def __init__(self, folder: Path, out: Path):
        self.folder, self.out, self.name = folder, out, folder.name
        # Each title has an id of its own, so that their saves and libraries stay apart.
        self.program_id = 0x000400000F000000 | (zlib.crc32(self.name.encode()) & 0xFFFF) << 8

    def compile(self, sources: list[Path] | None = None, *flags: str) -> list[Path]:
        """Object files of the given sources, or of the folder's own."""
        objects = self.out / "objects" / self.name / f"{zlib.crc32(' '.join(flags).encode()):08x}"
        return [compile_source(source, objects / f"{source.parent.name}-{source.name}.o", *flags)
                for source in sources or sources_in(self.folder)]

    def link(self, objects: list[Path], *flags: str, system: str = "console", name: str | None = None) -> Path:
        """<name>.elf for the console, or <name>.linux.elf for qemu-arm."""
        elf = self.out / ((name or self.name) + (".elf" if system == "console" else f".{system}.elf"))
        runtime = self.out / "objects" / "runtime"
        shared = [runtime / f"{source.name}.o" for source in sources_in(RUNTIME)
                  if not source.name.startswith("on_") or source.stem == f"on_{system}"]
        subprocess.run([*GCC, *ARM, "-nostdlib", "-static", f"-T{RUNTIME / 'title.ld'}", "-Wl,--gc-sections",
                        "-Wl,-z,max-page-size=0x1000", *flags, *objects, *shared, "-lgcc", "-o", elf], check=True)
        return elf

    def pack(self, elf: Path, **options) -> Path:
        """The .cxi beside the ELF file; the options are those of `titlekit.make_cxi`."""
        image = elf.with_suffix(".cxi")
        label = titlekit.make_smdh(shown_name(elf.stem))
        options = {"program_id": self.program_id, "name": elf.stem, "icon": label, **options}
        image.write_bytes(titlekit.make_cxi(elf.read_bytes(), **options))
        return image


def build(folder: Path, out: Path) -> None:
    title = Title(folder, out)
    if folder == RUNTIME:
        for source in sources_in(RUNTIME):
            compile_source(source, out / "objects" / "runtime" / f"{source.name}.o")
    elif (folder / "recipe.py").exists():
        runpy.run_path(str(folder / "recipe.py"))["build"](title)
    else:
        title.pack(title.link(title.compile()))


if __name__ == "__main__":
    build(Path(sys.argv[1]).resolve(), Path(sys.argv[2]).resolve())
