"""The offsets inside ARMv6 branch instructions, as a linker reads and writes them.

An offset is counted from the instruction's own address plus the addend that the assembler left
in it (-8 for ARM, -4 for Thumb).
"""

from .binary import get, put, require

_ARM_BL, _ARM_BLX = 0xEB000000, 0xFA000000
_THUMB_PREFIX, _THUMB_BL, _THUMB_BLX = 0xF000, 0xF800, 0xE800


def link_arm_branch(code: bytearray, at: int, target: int, *, is_call: bool) -> None:
    """A call becomes BL or BLX as bit 0 of `target` asks. Other branches must go to ARM code."""
    instruction = get(code, at, "I")
    offset = (target & ~1) + arm_addend(code, at) - at
    require(offset == signed(offset, 26), "a branch does not reach its target")
    opcode = instruction & 0xFF000000
    if is_call:
        opcode = _ARM_BLX | (offset & 2) << 23 if target & 1 else _ARM_BL
    put(code, at, "I", opcode | offset >> 2 & 0xFFFFFF)


def link_thumb_call(code: bytearray, at: int, target: int) -> None:
    origin = at if target & 1 else at & ~3
    offset = (target & ~1) + thumb_addend(code, at) - origin
    require(offset == signed(offset, 23), "a Thumb call does not reach its target")
    suffix = _THUMB_BL if target & 1 else _THUMB_BLX
    put(code, at, "HH", _THUMB_PREFIX | offset >> 12 & 0x7FF, suffix | offset >> 1 & 0x7FF)


def arm_addend(code: bytes, at: int) -> int:
    return signed(get(code, at, "I") << 2, 26)


def thumb_addend(code: bytes, at: int) -> int:
    high, low = get(code, at, "HH")
    return signed((high & 0x7FF) << 12 | (low & 0x7FF) << 1, 23)


def signed(value: int, bits: int) -> int:
    sign = 1 << bits - 1
    return (value & 2 * sign - 1 ^ sign) - sign
