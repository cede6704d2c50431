"""Cartridge images (NCSD, .cci): up to eight partitions, each with its place."""

from .binary import MEDIA_UNIT, cut, get, padded, put, require

_FIRST_PARTITION = 0x4000
_TABLE, _SLOTS = 0x120, 8


def make_cci(
    game: bytes, *, manual: bytes = b"", child: bytes = b"", update: bytes = b"", new_update: bytes = b""
) -> bytes:
    """The updates are the system's own, for the new model and for the first one."""
    image = bytearray(_FIRST_PARTITION)
    for slot, partition in {0: game, 1: manual, 2: child, 6: new_update, 7: update}.items():
        partition = padded(partition, MEDIA_UNIT)
        if partition:
            put(image, _TABLE + 8 * slot, "II", len(image) // MEDIA_UNIT, len(partition) // MEDIA_UNIT)
        image += partition
    put(image, 0x100, "4sIQ", b"NCSD", len(image) // MEDIA_UNIT, get(game, 0x108, "Q"))
    return bytes(image)


def read_cci(image: bytes) -> dict[int, bytes]:
    """The partitions by their numbers."""
    require(cut(image, 0x100, 4) == b"NCSD", "not a cartridge image")
    places = {slot: get(image, _TABLE + 8 * slot, "II") for slot in range(_SLOTS)}
    return {slot: cut(image, offset * MEDIA_UNIT, size * MEDIA_UNIT) for slot, (offset, size) in places.items() if size}
