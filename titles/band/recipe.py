"""The loader reads the RomFS over and over, so all that counts is its size."""

import titlekit


def build(title):
    title.pack(title.link(title.compile()), romfs={"scenery.bin": bytes(1 << 20)})
