"""Writes a games folder and a mod into the current folder.

    games.py <built titles>

"Alpha" is titles/hello until its update makes titles/marks of it. The mod spells every "mov r, #0" of the
update in another way, so that functions change and do the same. "Beta" is titles/hello too.
"""

import struct
import sys
from pathlib import Path

import titlekit

ALPHA, BETA = 0x000400000A1FA000, 0x000400000BE7A000

hello, marks = (Path(sys.argv[1], name).read_bytes() for name in ("hello.elf", "marks.elf"))
update = titlekit.program_from_elf(marks)
code = update.code_image()
modded = bytearray(code)
for offset in range(0, len(update.text.data) - 3, 4):
    if struct.unpack_from("<I", code, offset)[0] & 0xFFFF0FFF == 0xE3A00000:
        modded[offset + 1] |= 1
assert modded != code


def modules(edition: bytes, *paths: str) -> dict[str, bytes]:
    return {path: edition for path in paths}


game_files = modules(b"game", "static.crs", "a/one.cro", "a/static.crs", "b/two.cro", "b/three.cro", "b/kept.cro")
update_files = modules(b"update", "static.crs", "A/One.CRO", "A/static.crs", "b/two.cro", "b/new.cro")
files = {
    "games/alpha.cxi": titlekit.make_cxi(hello, program_id=ALPHA, name="Alpha", romfs=game_files),
    "games/update.cia": titlekit.make_update(marks, program_id=ALPHA, version=1024, name="Alpha", romfs=update_files),
    "games/beta.cxi": titlekit.make_cxi(hello, program_id=BETA, name="Beta"),
    f"mods/{ALPHA:016X}/code.ips": titlekit.make_ips(code, bytes(modded)),
    f"mods/{ALPHA:016X}/romfs/b/TWO.cro": b"mod",
    f"mods/{ALPHA:016X}/romfs/b/three.cro": b"mod",
}
for name, contents in files.items():
    Path(name).parent.mkdir(parents=True, exist_ok=True)
    Path(name).write_bytes(contents)
