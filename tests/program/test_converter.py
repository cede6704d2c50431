"""What the title "converter" gets from the colour converter, against a model in numpy."""

import itertools
import struct

import numpy as np
from media_case import MediaCase

STANDARD = [[256, 358, 182, 88, 453, -5743, 4334, -7259], [256, 403, 119, 47, 475, -6451, 2684, -7505],
            [298, 408, 208, 100, 516, -7134, 4338, -8859], [298, 458, 136, 54, 540, -7940, 2460, -9249]]
YUYV = 4
# Each job has this much memory for each of its five transfers.
ROOM = 0x4000


def places(start: int, count: int, unit: int, stride: int) -> np.ndarray:
    index = np.arange(count)
    return start + index // unit * stride + index % unit


def read_planes(memory, transfers, kind: int, width: int, height: int):
    step = 2 if kind in (2, 3) else 1

    def read(which, lines, across):
        start, unit, gap = transfers[which]
        samples = memory[places(start, lines * across * step, max(unit, step), unit + gap)][::step]
        return samples.reshape(lines, across).astype(np.int64)

    if kind >= YUYV:
        packed = read(3, height, 2 * width)
        return packed[:, ::2], packed[:, 1::4].repeat(2, 1), packed[:, 3::4].repeat(2, 1)
    down = 1 + kind % 2
    u, v = (read(which, -(-height // down), width // 2).repeat(2, 1).repeat(down, 0)[:height] for which in (1, 2))
    return read(0, height, width), u, v


def to_rgb(y, u, v, c, kind: int, alpha: int) -> np.ndarray:
    """The bytes of each pixel, by line and column."""
    sums = c[1] * v + 8 * c[5], -c[3] * u - c[2] * v + 8 * c[6], c[4] * u + 8 * c[7]
    r, g, b = (np.clip(c[0] * y + part + 192 >> 8, 0, 255) for part in sums)
    word, size = [(r << 24 | g << 16 | b << 8 | alpha & 255, 4), (r << 16 | g << 8 | b, 3),
                  (r >> 3 << 11 | g >> 3 << 6 | b >> 3 << 1 | alpha >> 7 & 1, 2),
                  (r >> 3 << 11 | g >> 2 << 5 | b >> 3, 2)][kind]
    return np.stack([word >> 8 * byte & 255 for byte in range(size)], axis=2)


def in_tiles(picture: np.ndarray) -> np.ndarray:
    height, width, size = picture.shape
    whole = np.pad(picture, ((0, -height % 8), (0, 0), (0, 0)))
    bits = whole.reshape(-1, 2, 2, 2, width // 8, 2, 2, 2, size)
    return bits.transpose(0, 4, 1, 5, 2, 6, 3, 7, 8).ravel()[: picture.size]


class Converter(MediaCase):
    def test_every_format_in_lines_and_tiles_with_and_without_gaps(self):
        random = np.random.default_rng(1)
        layouts = [(64, 0), (8, 8), (14, 3), (0, 2)]
        cases = list(itertools.product(range(5), range(4), (False, True), layouts))
        before = random.integers(0, 256, len(cases) * 5 * ROOM, np.uint8)
        expected, jobs = before.copy(), b""

        for number, (source, target, tiled, (unit, gap)) in enumerate(cases):
            width, height = random.choice([8, 24, 40]), random.choice([8, 16, 24, 11])
            standard, alpha = random.integers(256), random.integers(0x10000)
            own = random.integers(-600, 600, 8) * [1, 1, 1, 1, 1, 50, 50, 50] | 1 if number % 3 == 0 else [0] * 8
            transfers = [((5 * number + which) * ROOM + which, unit, gap) for which in range(5)]
            if number % 7 == 0:
                transfers[4] = (transfers[0][0], 4 * unit, gap)
            jobs += struct.pack("<4B4H8h", source, target, 0, tiled, width, height, standard, alpha, *own)
            jobs += b"".join(struct.pack("<IHH", *transfer) for transfer in transfers)

            planes = read_planes(expected, transfers, source, width, height)
            picture = to_rgb(*planes, own if own[0] else STANDARD[standard % 4], target, alpha)
            start, unit, gap = transfers[4]
            where = places(start, picture.size, max(unit, 1), max(unit, 1) + gap)
            expected[where] = in_tiles(picture) if tiled else picture.ravel()

        self.run_title("converter", {"jobs": jobs, "memory": before.tobytes()})
        wrong = np.flatnonzero(self.saved("memory") != expected) // (5 * ROOM)
        self.assertEqual([cases[number] for number in np.unique(wrong)], [])
