"""What every format of the kit needs: alignment, fixed-width fields and the kit's error."""

import struct

PAGE = 0x1000
MEDIA_UNIT = 0x200


class KitError(Exception):
    """An input that cannot be packed, or an image that does not read back."""


def require(condition, message: str) -> None:
    if not condition:
        raise KitError(message)


def align(value: int, multiple: int) -> int:
    return -(-value // multiple) * multiple


def padded(data: bytes, multiple: int) -> bytes:
    return bytes(data).ljust(align(len(data), multiple), b"\0")


def put(record: bytearray, offset: int, layout: str, *values) -> None:
    """Stores fields given as a `struct` layout, little-endian unless it begins with '>'."""
    struct.pack_into(_with_byte_order(layout), record, offset, *values)


def get(data: bytes, offset: int, layout: str):
    """The counterpart of `put`: one value for one field, else a tuple."""
    layout = _with_byte_order(layout)
    values = struct.unpack(layout, cut(data, offset, struct.calcsize(layout)))
    return values[0] if len(values) == 1 else values


def cut(data: bytes, offset: int, size: int) -> bytes:
    """A slice that must be there in full."""
    require(offset + size <= len(data), f"{size} bytes at {offset:#x} lie past the end ({len(data):#x})")
    return bytes(data[offset : offset + size])


def text_at(data: bytes, offset: int, width: int | None = None) -> str:
    """Text up to the first NUL, or of `width` bytes when it has none."""
    end = len(data) if width is None else offset + width
    terminator = data.find(b"\0", offset, end)
    return data[offset : end if terminator < 0 else terminator].decode()


def _with_byte_order(layout: str) -> str:
    return layout if layout.startswith(">") else "<" + layout
