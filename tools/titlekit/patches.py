"""Patches as mods bring them: IPS, in its 24-bit and 32-bit form, and BPS."""

import struct
import zlib
from collections.abc import Iterator

from .binary import require

_IPS_LONGEST_RECORD = 0xFFFE  # one less than fits: a record may have to begin a byte early
_IPS_SHORTEST_RUN = 4
_SOURCE_READ, _TARGET_READ, _SOURCE_COPY, _TARGET_COPY = range(4)
_BPS_SHORTEST_MATCH = 4


def make_ips(source: bytes, target: bytes, *, wide: bool = False) -> bytes:
    """`wide` gives the 32-bit form, which cannot shorten a file."""
    magic, end_marker = (b"IPS32", b"EEOF") if wide else (b"PATCH", b"EOF")
    width = len(end_marker)
    require(len(target) < 1 << 8 * width, "the file is too long for this form of IPS")
    patch = bytearray(magic)
    for start, end in _differences(source, target):
        if start.to_bytes(width, "big") == end_marker:
            start -= 1
        data = target[start:end]
        patch += start.to_bytes(width, "big")
        if len(data) >= _IPS_SHORTEST_RUN and len(set(data)) == 1:
            patch += struct.pack(">HHB", 0, len(data), data[0])
        else:
            patch += struct.pack(">H", len(data)) + data
    patch += end_marker
    if len(target) < len(source):
        require(not wide, "the 32-bit form of IPS cannot shorten a file")
        patch += len(target).to_bytes(3, "big")
    return bytes(patch)


def make_bps(source: bytes, target: bytes, *, metadata: bytes = b"") -> bytes:
    patch = bytearray(b"BPS1")
    patch += _number(len(source)) + _number(len(target)) + _number(len(metadata)) + metadata
    cursors = {_SOURCE_COPY: 0, _TARGET_COPY: 0}
    for kind, start, length in _bps_actions(source, target):
        patch += _number(length - 1 << 2 | kind)
        if kind == _TARGET_READ:
            patch += target[start : start + length]
        elif kind in cursors:
            step = start - cursors[kind]
            patch += _number(abs(step) << 1 | (step < 0))
            cursors[kind] = start + length
    patch += struct.pack("<II", zlib.crc32(source), zlib.crc32(target))
    return bytes(patch + struct.pack("<I", zlib.crc32(patch)))


def _differences(source: bytes, target: bytes) -> Iterator[tuple[int, int]]:
    end = 0
    while (start := end + _common_length(source, end, target, end)) < len(target):
        end = start
        limit = min(len(target), start + _IPS_LONGEST_RECORD)
        while end < limit and (end >= len(source) or source[end] != target[end]):
            end += 1
        yield start, end


def _bps_actions(source: bytes, target: bytes) -> Iterator[tuple[int, int, int]]:
    """For each action: its kind, where the bytes come from, and how many."""
    position = literals = 0
    while position < len(target):
        kind, start, length = _best_match(source, target, position)
        if length < _BPS_SHORTEST_MATCH:
            position += 1
            continue
        if literals < position:
            yield _TARGET_READ, literals, position - literals
        yield kind, start, length
        position = literals = position + length
    if literals < position:
        yield _TARGET_READ, literals, position - literals


def _best_match(source: bytes, target: bytes, position: int) -> tuple[int, int, int]:
    key = target[position : position + _BPS_SHORTEST_MATCH]
    candidates = (
        (_SOURCE_READ, source, position),
        (_SOURCE_COPY, source, source.find(key)),
        (_TARGET_COPY, target, target.rfind(key, 0, position + len(key) - 1)),
    )
    matches = [
        (kind, start, _common_length(data, start, target, position)) for kind, data, start in candidates if start >= 0
    ]
    return max(matches, key=lambda match: match[2])


def _common_length(first: bytes, first_start: int, second: bytes, second_start: int) -> int:
    limit = min(len(first) - first_start, len(second) - second_start)
    length = 0
    while length < limit and first[first_start + length] == second[second_start + length]:
        length += 1
    return length


def _number(value: int) -> bytes:
    encoded = bytearray()
    while value > 0x7F:
        encoded.append(value & 0x7F)
        value = (value >> 7) - 1
    return bytes(encoded + bytes([0x80 | value]))
