"""A title's names and icon (SMDH)."""

import colorsys
import zlib
from collections.abc import Mapping

from .binary import put, require

ICON_SIDE = 48

_SIZE = 0x36C0
_LANGUAGES = 16
_NAMES, _NAMES_SIZE = 0x8, 0x200
_LARGE_ICON = 0x24C0


def make_smdh(
    title: str,
    publisher: str = "Morvek",
    *,
    icon: bytes | None = None,
    names: Mapping[int, tuple[str, str]] | None = None,
) -> bytes:
    """`icon` is 48 x 48 RGB pixels, top row first; by default a pattern drawn from the title.

    `names` gives single languages a title and publisher of their own.
    """
    smdh = bytearray(_SIZE)
    put(smdh, 0, "4s", b"SMDH")
    for language in range(_LANGUAGES):
        short, maker = (text.encode("utf-16-le") for text in (names or {}).get(language, (title, publisher)))
        require(max(len(short), len(maker)) <= 0x80, "a title or publisher has at most 64 characters")
        put(smdh, _NAMES + language * _NAMES_SIZE, "128s256s128s", short, short, maker)
    smdh[_LARGE_ICON:] = _tiled_rgb565(icon or pattern_icon(title))
    return bytes(smdh)


def pattern_icon(title: str) -> bytes:
    """A mirrored pattern of 6 x 6 blocks in a colour of the title's own."""
    seed = zlib.crc32(title.encode())
    hue = (seed >> 24) / 256
    ink, paper = (bytes(int(255 * c) for c in colorsys.hls_to_rgb(hue, light, 0.7)) for light in (0.4, 0.9))
    block = 6

    def colour(x: int, y: int) -> bytes:
        column, row = min(x, ICON_SIDE - 1 - x) // block - 1, y // block - 1
        inside = column >= 0 and 0 <= row < 6
        return ink if inside and seed >> (3 * row + column) & 1 else paper

    return b"".join(colour(x, y) for y in range(ICON_SIDE) for x in range(ICON_SIDE))


def _tiled_rgb565(pixels: bytes) -> bytes:
    require(len(pixels) == 3 * ICON_SIDE * ICON_SIDE, "an icon is 48 x 48 RGB pixels")
    tiled = bytearray()
    for top in range(0, ICON_SIDE, 8):
        for left in range(0, ICON_SIDE, 8):
            for step in range(64):
                at = 3 * ((top + _even_bits(step >> 1)) * ICON_SIDE + left + _even_bits(step))
                red, green, blue = pixels[at : at + 3]
                tiled += (red >> 3 << 11 | green >> 2 << 5 | blue >> 3).to_bytes(2, "little")
    return bytes(tiled)


def _even_bits(value: int) -> int:
    return value & 1 | value >> 1 & 2 | value >> 2 & 4
