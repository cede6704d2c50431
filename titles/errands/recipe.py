"""The sample title's cube and the module loader of "modules", with a module and a file of noise in the RomFS."""

import random

import titlekit


def build(title):
    titles = title.folder.parent
    borrowed = [titles / "cube" / f"{name}.c" for name in ("cube", "geometry", "inlay")] + [titles / "modules" / "loader.c"]
    elf = title.link(title.compile([*sorted(title.folder.glob("*.c")), *borrowed]), "-Wl,--undefined=not_loaded")
    (churn,) = title.compile([title.folder / "churn" / "churn.c"])
    romfs = {
        "static.crs": titlekit.make_crs(
            elf.read_bytes(), exports=["mix"], imports={"imported_churn": "churn"}, unresolved_handler="not_loaded"
        ),
        "cro/churn.cro": titlekit.make_cro(churn.read_bytes(), name="churn", exports=["churn"]),
        "noise.bin": random.Random(1).randbytes(0x4000),
    }
    title.pack(elf, romfs=romfs)
