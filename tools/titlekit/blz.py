"""The backward LZ77 in which a title's code is stored.

Both directions work on reversed bytes, where it is an ordinary forward LZ77.
"""

import struct

from .binary import get, require

_FOOTER_SIZE = 8
_SHORTEST, _LONGEST = 3, 18
_NEAREST, _FARTHEST = 3, 4098


def blz_compress(plain: bytes) -> bytes:
    """The start stays plain from where packing stops paying, so that it unpacks in place."""
    backwards = plain[::-1]
    stream = bytearray()
    done = tokens = flags_at = 0
    best_done = best_length = 0
    while done < len(backwards):
        if tokens % 8 == 0:
            flags_at = len(stream)
            stream.append(0)
        length, distance = _longest_match(backwards, done)
        if length:
            stream[flags_at] |= 0x80 >> tokens % 8
            stream += struct.pack(">H", length - _SHORTEST << 12 | distance - _NEAREST)
        else:
            stream.append(backwards[done])
        done += length or 1
        tokens += 1
        if done - len(stream) > best_done - best_length:
            best_done, best_length = done, len(stream)

    body = plain[: len(plain) - best_done] + stream[:best_length][::-1]
    padding = -len(body) % 4
    trailer = padding + _FOOTER_SIZE
    growth = len(plain) - len(body) - trailer
    require(growth >= 0, "the code does not get smaller")
    require(best_length + trailer < 1 << 24, "the packed code is too long for its footer")
    return body + b"\xff" * padding + struct.pack("<II", trailer << 24 | best_length + trailer, growth)


def blz_decompress(packed: bytes) -> bytes:
    lengths, growth = get(packed[-_FOOTER_SIZE:], 0, "II")
    plain_start = packed[: len(packed) - (lengths & 0xFFFFFF)]
    stream = packed[len(plain_start) : len(packed) - (lengths >> 24)][::-1]
    backwards = bytearray()
    position = tokens = flags = 0
    while position < len(stream):
        if tokens % 8 == 0:
            flags = stream[position]
            position += 1
        if flags & 0x80 >> tokens % 8:
            token = get(stream, position, ">H")
            for _ in range((token >> 12) + _SHORTEST):
                backwards.append(backwards[-((token & 0xFFF) + _NEAREST)])
            position += 2
        else:
            backwards.append(stream[position])
            position += 1
        tokens += 1
    require(len(plain_start) + len(backwards) == len(packed) + growth, "the code unpacks to the wrong size")
    return plain_start + backwards[::-1]


def _longest_match(data: bytes, position: int) -> tuple[int, int]:
    """Length and distance, or (0, 0)."""
    best = (0, 0)
    if position < _NEAREST:
        return best
    window = max(position - _FARTHEST, 0)
    for length in range(_SHORTEST, min(_LONGEST, len(data) - position) + 1):
        found = data.rfind(data[position : position + length], window, position - _NEAREST + length)
        if found < 0:
            break
        best = (length, position - found)
    return best
