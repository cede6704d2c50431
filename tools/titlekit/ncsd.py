"""Cartridge images (NCSD, .cci): up to eight partitions, of which the first is the game."""

from .binary import MEDIA_UNIT, cut, get, padded, put, require

_FIRST_PARTITION = 0x4000
_TABLE, _SLOTS = 0x120, 8


def make_cci(*partitions: bytes) -> bytes:
    require(1 <= len(partitions) <= _SLOTS, "a cartridge has one to eight partitions")
    image = bytearray(_FIRST_PARTITION)
    for slot, partition in enumerate(partitions):
        partition = padded(partition, MEDIA_UNIT)
        put(image, _TABLE + 8 * slot, "II", len(image) // MEDIA_UNIT, len(partition) // MEDIA_UNIT)
        image += partition
    media_id = get(partitions[0], 0x108, "Q")
    put(image, 0x100, "4sIQ", b"NCSD", len(image) // MEDIA_UNIT, media_id)
    return bytes(image)


def read_cci(image: bytes) -> list[bytes]:
    require(cut(image, 0x100, 4) == b"NCSD", "not a cartridge image")
    places = (get(image, _TABLE + 8 * slot, "II") for slot in range(_SLOTS))
    return [cut(image, offset * MEDIA_UNIT, size * MEDIA_UNIT) for offset, size in places if size]
