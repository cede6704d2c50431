"""A pack author's round with the real program: dump, paint over, put back, look. The hashes that existing
packs are named by are worked out here from the bytes, with Abseil's CityHash64."""

import ctypes
import json
import re
import struct
import zlib
from pathlib import Path

import numpy as np
from PIL import Image

from morvek_case import TITLES, MorvekCase

ABSEIL = Path("/usr/lib/x86_64-linux-gnu/libabsl_city.so")
PROGRAM_ID = 0x000400000F000000 | (zlib.crc32(b"swatches") & 0xFFFF) << 8
WIDTH, HEIGHT, ZOOM = 16, 8, 3
BITS = [32, 24, 16, 16, 16, 16, 16, 8, 8, 8, 4, 4, 4, 8]
FORMATS = range(len(BITS))
ETC_STEPS = [(2, 8), (5, 17), (9, 29), (13, 42), (18, 60), (24, 80), (33, 106), (47, 183)]


def city_hash(data: bytes) -> int:
    # Each release of Abseil puts the function into another namespace.
    name = re.search(rb"\w+CityHash64EPKcm\b", ABSEIL.read_bytes())
    function = ctypes.CDLL(ABSEIL)[name[0].decode()]
    function.restype = ctypes.c_uint64
    return function(data, ctypes.c_size_t(len(data)))


def texture_bytes(format: int) -> bytes:
    """The part of the title's noise that it shows in this format."""
    state, noise = 1, bytearray()
    for _ in range(512 * (format + 1)):
        state = (state * 1664525 + 1013904223) % 2**32
        noise.append(state >> 24)
    return bytes(noise[-512:][:WIDTH * HEIGHT * BITS[format] // 8])


def etc_color(block: int, x: int, y: int) -> list[int]:
    half, k = (y if block >> 32 & 1 else x) // 2, 4 * x + y
    step = ETC_STEPS[block >> 37 - 3 * half & 7][block >> k & 1] * (-1 if block >> 16 + k & 1 else 1)
    color = []
    for field in block.to_bytes(8, "big")[:3]:
        five = min(max((field >> 3) + half * (((field & 7) ^ 4) - 4), 0), 31)
        base = five << 3 | five >> 2 if block >> 33 & 1 else 17 * (field >> 4 - 4 * half & 15)
        color.append(min(max(base + step, 0), 255))
    return color


def upload_texel(format: int, data: bytes, x: int, y: int) -> bytes:
    number = x // 8 * 64 + sum((x >> i & 1) << 2 * i | (y >> i & 1) << 2 * i + 1 for i in range(3))
    own = data[number * BITS[format] // 8:][:max(BITS[format] // 8, 1)]
    nibble = 17 * (own[0] >> 4 * (number % 2) & 15)
    match format:
        case 5: return bytes([own[1]] * 3 + [own[0]])
        case 6: return bytes([own[1], own[0], 0, 255])
        case 7: return own * 3 + b"\xff"
        case 8: return bytes(3) + own
        case 9: return bytes([17 * (own[0] >> 4)] * 3 + [17 * (own[0] & 15)])
        case 10: return bytes([nibble] * 3 + [255])
        case 11: return bytes([0, 0, 0, nibble])
        case 12: return bytes(etc_color(*struct.unpack_from("<Q", data, number // 16 * 8), x % 4, y % 4) + [255])
        case 13:
            alphas, block = struct.unpack_from("<2Q", data, number // 16 * 16)
            return bytes(etc_color(block, x % 4, y % 4) + [17 * (alphas >> 4 * (x % 4 * 4 + y % 4) & 15)])
    return own


def hashes(format: int) -> tuple[str, str]:
    """The hash of the texture's bytes, and that of its upload."""
    data = texture_bytes(format)
    upload = b"".join(upload_texel(format, data, x, y) for y in reversed(range(HEIGHT)) for x in range(WIDTH))
    return f"{city_hash(data):016X}", f"{city_hash(upload):016X}"


def dump_name(format: int) -> str:
    return f"tex1_16x8_{hashes(format)[1]}_{format}_mip0.png"


def paint(format: int) -> tuple:
    return 250, 10 + 17 * format, 3


class TexturePackTest(MorvekCase):
    def setUp(self):
        super().setUp()
        self.pack = self.data / "mods" / f"{PROGRAM_ID:016X}" / "textures"
        self.pack.mkdir(parents=True)
        self.put(self.settings, b"resolution = 1\n")

    def swatches(self, frames: int, rasterizer: str, **variables) -> list[np.ndarray]:
        self.morvek(TITLES / "swatches.cxi", "--headless", frames, "--rasterizer", rasterizer, MORVEK_LOG="info",
                    YRB_COOP_SCREENSHOT="shot", **variables)
        screen = np.array(Image.open(self.folder / "shot_top.ppm"))
        return [screen[format // 7 * HEIGHT * ZOOM:, format % 7 * WIDTH * ZOOM:][:HEIGHT * ZOOM, :WIDTH * ZOOM]
                for format in FORMATS]

    def painted_dumps(self, scale: int) -> list[Image.Image]:
        """The top left quarter of each is painted over."""
        self.original = self.swatches(4, "software", MORVEK_DUMP_TEXTURES="dumps", MORVEK_DUMP_SCALE="3")
        pictures = [Image.open(self.folder / "dumps" / dump_name(format)) for format in FORMATS]
        for format, picture in enumerate(pictures):
            picture.paste(paint(format), (0, 0, picture.width // 2, picture.height // 2))
        return [picture.resize((WIDTH * scale, HEIGHT * scale), Image.NEAREST) for picture in pictures]

    def expect_paint(self, painted=FORMATS):
        wanted = [swatch.copy() for swatch in self.original]
        for format in painted:
            wanted[format][:HEIGHT * ZOOM // 2, :WIDTH * ZOOM // 2] = paint(format)
        # Pictures arrive when they have been read, which a busy computer may take long for.
        for frames in 24, 100, 400:
            seen = self.swatches(frames, "hardware")
            wrong = [int((a != b).any(axis=2).sum()) for a, b in zip(seen, wanted)]
            if not any(wrong):
                break
        self.assertEqual(wrong, [0] * len(FORMATS), self.log())
        self.assertEqual([int((seen[format] == paint(format)).all(axis=2).sum()) for format in painted],
                         [WIDTH * HEIGHT * ZOOM * ZOOM // 4] * len(painted))

    def test_textures_are_listed_and_dumped_once_under_the_hashes_of_existing_packs(self):
        for scale, factor in ("+2", 2), ("abc", 1), ("9", 8):
            dumps = self.folder / f"new/dumps{factor}"
            seen = self.swatches(4, "software", MORVEK_DUMP_TEXTURES=str(dumps), MORVEK_DUMP_SCALE=scale,
                                 MORVEK_TEXTURE_HASHES="hashes.txt")
            for format in FORMATS:
                dump = np.array(Image.open(dumps / dump_name(format)))
                self.assertEqual(dump.shape, (HEIGHT * factor, WIDTH * factor, 4))
                np.testing.assert_array_equal(dump[::factor, ::factor, :3], seen[format][::ZOOM, ::ZOOM])
        self.assertEqual((self.folder / "hashes.txt").read_text().splitlines(),
                         ["16x8 {} {} {}".format(format, *hashes(format)) for format in FORMATS] * 3)

        painted = self.put(dumps / dump_name(5), b"painted over")
        self.swatches(4, "software", MORVEK_DUMP_TEXTURES=str(dumps))
        self.assertEqual(painted.read_bytes(), b"painted over")

        self.swatches(4, "software", MORVEK_DUMP_TEXTURES="hashes.txt/dumps")
        self.assertEqual(self.log().count("could not save hashes.txt/dumps/tex1_16x8_"), len(FORMATS))

    def test_painted_dumps_are_a_pack_as_they_are_and_broken_files_cost_only_themselves(self):
        for format, picture in enumerate(self.painted_dumps(scale=3)):
            picture.save(self.pack / dump_name(format))
        self.put(self.pack / dump_name(5), (self.pack / dump_name(5)).read_bytes()[:100])
        self.put(self.pack / "pack.json", b"{\n  oops")
        self.expect_paint([format for format in FORMATS if format != 5])
        self.assertIn("14 pictures, textures hashed as Verev uploaded them", self.log())
        self.assertIn("at line 2 column 3, taking the pack as one without it", self.log())
        self.assertEqual(self.log().count("could not read the texture pack's"), 1)

        self.put(self.settings, b"resolution = 1\ntexture_packs = false\n")
        self.expect_paint([])

    def test_a_pack_by_the_bytes_with_large_pictures_that_stand_on_their_heads(self):
        for format, picture in enumerate(self.painted_dumps(scale=64)):
            picture.transpose(Image.FLIP_TOP_BOTTOM).save(self.pack / f"{format}.png")
        self.put(self.pack / "pack.json", json.dumps({
            "options": {"use_new_hash": True, "flip_png_files": False},
            "textures": {hashes(format)[0]: f"{format}.png" for format in FORMATS}}).encode())
        self.expect_paint()
        self.assertIn("14 pictures, textures hashed by their bytes", self.log())
