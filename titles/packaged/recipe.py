"""One small game in every form that a title comes in, with patches for it: what the readers' tests open.

It all goes into the folder "packaged", and the update and add-on content into "packaged/extras", since a game
takes up the archives that lie beside it. "packaged/encrypted" has dumps that are encrypted, but for the one whose
header merely says so.
"""

import random
from functools import partial

import titlekit

PROGRAM_ID = 0x000400000FACE000
CHILD_ID = 0x000400010FACE000

FILES = {
    "readme.txt": b"the game's own readme",
    "data/title.bin": b"TITLE",
    "data/empty.bin": b"",
    "data/sound.bin": bytes(range(256)),
    "data/levels/\u9762\U0001F3AE.map": b"a name beyond ASCII",
    **{f"many/{number}.txt": b"%d" % number for number in range(20)},
}

NEEDS = {
    "stack_size": 0x4001,
    "priority": 0x2A,
    "system_mode": 3,
    "kernel_version": 0x022C,
    "handle_table_size": 300,
    "services": ("fs:USER", "gsp::Gpu"),
    "dependencies": (0x0004013000001102,),
    "system_calls": (0x01, 0x03, 0x18, 0x3D),
}


def names_and_icon() -> bytes:
    """Red rises to the right and green downwards. The English title is blank."""
    pixels = b"".join(bytes((5 * x, 5 * y, 255)) for y in range(48) for x in range(48))
    names = {0: (" Line one\nline two\u3000", "First publisher"), 1: (" \n", "Nobody"), 2: ("x" * 64, "Last")}
    return titlekit.make_smdh("Packaged", icon=pixels, names=names)


def containers(game: bytes, update: bytes) -> dict[str, bytes]:
    options = {"name": "packaged", "icon": names_and_icon(), **NEEDS}
    cxi = titlekit.make_cxi(game, program_id=PROGRAM_ID, romfs=FILES, compress=True, **options)
    child = titlekit.make_cia([titlekit.make_cxi(game, program_id=CHILD_ID, name="child")], icon=names_and_icon())
    with_child = {**FILES, "first/other.cia": b"searched later", "last/Child.CIA": child}
    archives = titlekit.make_data_partition({"child.cia": child}, program_id=PROGRAM_ID)
    contents = [{"pack.txt": b"pack %d" % index} for index in range(3)]
    version = titlekit.title_version(4, 2)
    newer = {"name": "updated", "icon": b"", "romfs": {"readme.txt": b"the update's readme"}}
    add_on = {"program_id": PROGRAM_ID, "absent": [1], "signature_type": 0x00020003}
    return {
        "game.cxi": cxi,
        "game.cci": titlekit.make_cci(cxi, update=archives, new_update=archives),
        "game.cia": titlekit.make_cia([cxi], icon=names_and_icon()),
        "host.cci": titlekit.make_cci(titlekit.make_cxi(game, program_id=PROGRAM_ID, romfs=with_child, **options)),
        "host.cia": titlekit.make_cia([cxi, titlekit.make_data_partition({}, program_id=PROGRAM_ID), archives]),
        "extras/update.cia": titlekit.make_update(update, program_id=PROGRAM_ID, version=version, **newer),
        "extras/dlc.cia": titlekit.make_dlc(contents, dumped=partial(titlekit.lock_partition, parts=()), **add_on),
        "encrypted/dlc.cia": titlekit.make_dlc(contents, dumped=titlekit.lock_partition, **add_on),
        "encrypted/whole.cxi": titlekit.lock_partition(cxi, 0x0B),
        "encrypted/first_method.cxi": titlekit.lock_partition(cxi),
        "encrypted/code.cxi": titlekit.lock_partition(cxi, 1, [".code"]),
        "encrypted/romfs.cxi": titlekit.lock_partition(cxi, 1, ["romfs"]),
        "encrypted/in_name.cxi": titlekit.lock_partition(cxi, 0x0B, []),
    }


def patches(code: bytes) -> dict[str, bytes]:
    """The code's patches build on each other; the others all turn before.bin into after.bin."""
    once = code.replace(b"the game", b"the mods")
    twice = once.replace(b"This is", b"Here is")
    before = random.Random(1).randbytes(600)
    after = before[:100] + before[400:] + b"new" * 70 + before[150:250] + bytes(200)
    return {
        "patches/code.ips": titlekit.make_ips(code, once),
        "patches/code.bps": titlekit.make_bps(once, twice),
        "patches/before.bin": before,
        "patches/after.bin": after,
        "patches/narrow.ips": titlekit.make_ips(before, after),
        "patches/wide.ips": titlekit.make_ips(before, after, wide=True),
        "patches/checked.bps": titlekit.make_bps(before, after, metadata=b"a note"),
    }


def build(title):
    folder = title.out / title.name
    for part in "extras", "encrypted", "patches":
        (folder / part).mkdir(parents=True, exist_ok=True)
    game, update = (
        title.link(title.compile(None, f'-DEDITION="{edition}"'), name=f"{title.name}/{edition}").read_bytes()
        for edition in ("game", "update")
    )
    code = titlekit.program_from_elf(game).code_image()
    parts = {
        "game.code": code,
        "update.code": titlekit.program_from_elf(update).code_image(),
        "game.level3": titlekit.make_level3({"/" + path: contents for path, contents in FILES.items()}),
    }
    for name, contents in (containers(game, update) | patches(code) | parts).items():
        (folder / name).write_bytes(contents)
