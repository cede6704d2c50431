"""The folder "markers" gets the game as a card, whose Download Play child is encrypted, and as an archive without one.
The decrypted child lies beside them."""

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

    def files(**archives):
        return titlekit.make_data_partition({f"{name}.cia": each for name, each in archives.items()},
                                            program_id=title.program_id)

    def pack(**options):
        return titlekit.make_cxi(game, program_id=title.program_id, name=title.name, icon=icon, **options)

    # If a host takes this for the child, its guests get a smaller program.
    demo = titlekit.make_cia([titlekit.make_cxi(child, program_id=title.program_id | 1 << 32, name="demo")])
    card = titlekit.make_cci(pack(romfs={"demo.cia": demo}), manual=files(),
                             child=files(child=titlekit.make_cia([program], icon=icon, encrypted=[0])),
                             update=files(system=demo), new_update=files(system=demo))
    (folder / "card.cci").write_bytes(card)
    (folder / "game.cia").write_bytes(titlekit.make_cia([pack()], icon=icon))
    (folder / "child.cia").write_bytes(titlekit.make_cia([program], icon=icon))
