"""The folder "romfs" becomes the title's RomFS, with one file more that is too large to keep in the source."""

import random

import titlekit


def build(title):
    romfs = titlekit.read_tree(title.folder / "romfs") | {"levels/noise.bin": random.Random(1).randbytes(70_001)}
    title.pack(title.link(title.compile(None, f"-DPROGRAM_ID={title.program_id:#x}ull")), romfs=romfs)
