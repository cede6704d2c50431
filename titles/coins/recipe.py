"""The title's variables lie at a fixed address, as its cheats need."""


def build(title):
    title.pack(title.link(title.compile(), "-Wl,-Tdata=0x00200000"))
