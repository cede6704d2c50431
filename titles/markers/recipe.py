"""The folder "markers" gets a card whose Download Play child counts as encrypted, and the decrypted child beside it."""

import random

import titlekit


def build(title):
    folder = title.out / title.name
    folder.mkdir(exist_ok=True)
    game, child = (
        title.link(title.compile(None, *flags), name=f"{title.name}/{name}").read_bytes()
        for name, flags in (("game", []), ("child", ["-DCHILD"]))
    )
    icon = titlekit.make_smdh("Markers")
    # The ballast makes the download take several steps.
    program = titlekit.make_cxi(child, program_id=title.program_id | 1 << 32, name="child", icon=icon,
                                romfs={"ballast.bin": random.Random(1).randbytes(600_000)})
    on_card = {"child.cia": titlekit.make_cia([program], icon=icon, encrypted=[0])}
    card = titlekit.make_cxi(game, program_id=title.program_id, name=title.name, icon=icon, romfs=on_card)
    (folder / "card.cci").write_bytes(titlekit.make_cci(card))
    (folder / "child.cia").write_bytes(titlekit.make_cia([program], icon=icon))
