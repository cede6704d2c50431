"""What the title "photo" gets from the cameras, against ffmpeg and against a model in numpy."""

import itertools
import struct
from typing import NamedTuple

import numpy as np
from media_case import MediaCase, ffmpeg
from morvek_case import TITLES
from PIL import Image
from window_case import WindowCase

F = np.float32
EXACTLY = "-sws_flags neighbor+accurate_rnd+full_chroma_int+full_chroma_inp"


class Order(NamedTuple):
    size: int
    width: int
    height: int
    rgb565: bool = False
    flip: int = 0
    effect: int = 0
    trim: tuple | None = None

    def pack(self) -> bytes:
        return struct.pack("<I2H4B4h", *self[:6], bool(self.trim), *self.trim or (1, 1, 2, 2))


def known_picture(width: int, height: int) -> np.ndarray:
    """Slopes of colour with a sharp grey pattern on them, which two pixels that share their colour can keep."""
    y, x = np.mgrid[:height, :width]
    slopes = np.stack([x / width, y / height, (1 - x / width) * (1 - y / height)], axis=2)
    return (slopes * 170 + ((x // 25 + y // 15) % 2 * 50 + x % 2 * 20 + 10)[..., None]).astype(np.uint8)


def to_byte(values: np.ndarray) -> np.ndarray:
    return np.clip(np.floor(values.astype(float) + 0.5), 0, 255).astype(np.uint8)


def scaled(frame: np.ndarray, width: int, height: int, fill: bool) -> np.ndarray:
    scale = (min if fill else max)(F(frame.shape[1]) / F(width), F(frame.shape[0]) / F(height))

    def taps(count, size):
        place = (np.arange(count, dtype=F) + F(0.5)) * scale + (F(size) - F(count) * scale) / F(2) - F(0.5)
        inside = np.clip(place, 0, size - 1)
        first = inside.astype(int)
        return first, np.minimum(first + 1, size - 1), inside - first.astype(F), (place < -0.5) | (place > size - 0.5)

    left, right, across, beside = taps(width, frame.shape[1])
    top, bottom, down, beyond = taps(height, frame.shape[0])
    rows = frame[:, left].astype(F) + (frame[:, right].astype(F) - frame[:, left]) * across[:, None]
    picture = to_byte(rows[top] + (rows[bottom] - rows[top]) * down[:, None, None])
    picture[beyond] = picture[:, beside] = 255
    return picture


def photograph(frame: np.ndarray, order: Order) -> np.ndarray:
    picture = scaled(frame, order.width, order.height, fill=False)
    picture = picture[:: -1 if order.flip in (2, 3) else 1, :: -1 if order.flip in (1, 3) else 1]
    if not order.rgb565:
        picture = np.pad(picture, ((0, 0), (0, order.width % 2), (0, 0)), "edge")
    r, g, b = picture.astype(F).transpose(2, 0, 1)
    y = F(0.299) * r + F(0.587) * g + F(0.114) * b
    u, v, flat = (b - y) * F(0.564) + 128, (r - y) * F(0.713) + 128, np.zeros_like(y)
    sepia = y, flat + 114, flat + 144
    y, u, v = {1: (y, flat + 128, flat + 128), 2: sepia, 3: (255 - y, 255 - u, 255 - v), 4: (255 - y, u, v),
               5: sepia}.get(order.effect, (y, u, v))

    if order.rgb565:
        if order.effect:
            u, v = u - 128, v - 128
            r, g, b = y + F(1.402) * v, y - F(0.344) * u - F(0.714) * v, y + F(1.772) * u
        r, g, b = (to_byte(channel).astype("<u2") for channel in (r, g, b))
        rows = np.ascontiguousarray(r >> 3 << 11 | g >> 2 << 5 | b >> 3).view(np.uint8)
    else:
        quads = [y[:, ::2], (u[:, ::2] + u[:, 1::2]) / 2, y[:, 1::2], (v[:, ::2] + v[:, 1::2]) / 2]
        rows = to_byte(np.stack(quads, axis=2)).reshape(order.height, -1)
    if order.trim:
        left, top, right, bottom = np.clip(order.trim, 0, [order.width, order.height] * 2)
        rows = rows[top:bottom, 2 * left : 2 * right] if left < right and top < bottom else rows
    return np.pad(rows.ravel(), (0, order.size))[: order.size]


def as_ffmpeg_sees(yuv: np.ndarray, width: int, height: int) -> np.ndarray:
    rgb = ffmpeg(f"-f rawvideo -pix_fmt yuyv422 -s {width}x{height} -i - {EXACTLY} -vf scale=in_range=full "
                 "-pix_fmt rgb24 -f rawvideo", yuv.tobytes())
    return np.frombuffer(rgb, np.uint8).reshape(height, width, 3)


class Photo(MediaCase):
    def take(self, orders: list[Order], settings: str, **variables) -> list[np.ndarray]:
        self.said = self.run_title("photo", {"orders": b"".join(map(Order.pack, orders))}, settings, **variables)
        return np.split(self.saved("photos"), np.cumsum([order.size for order in orders])[:-1])

    def take_of(self, picture: np.ndarray, orders: list[Order], **variables) -> list[np.ndarray]:
        Image.fromarray(picture).save(self.folder / "still.png", compress_level=1)
        return self.take(orders, "camera = 'Picture'\ncamera_picture = 'still.png'", **variables)

    def test_ffmpeg_turns_a_photograph_back_into_the_still_picture_and_the_screen_shows_it(self):
        picture = known_picture(640, 480)
        (photo,) = self.take_of(picture, [Order(640 * 480 * 2, 640, 480)], YRB_COOP_SCREENSHOT="screen")
        self.assertIn("the cameras see still.png", self.said)
        self.assert_within(3, as_ffmpeg_sees(photo, 640, 480), picture)
        self.assert_within(4, np.array(Image.open(self.folder / "screen_top.ppm")), scaled(picture, 400, 240, False))

    def test_sizes_formats_flips_effects_and_trims_give_the_models_bytes(self):
        picture = np.random.default_rng(1).integers(1, 256, (60, 80, 3), np.uint8)
        sizes = itertools.cycle([(80, 60), (33, 47), (176, 144), (100, 24), (1, 1)])
        trims = itertools.cycle([None, (5, 3, 20, 17), None, (-4, -4, 900, 10), (9, 9, 9, 20), None, (31, 0, 33, 99)])
        orders = [Order(2 * width * height + 200, width, height, rgb565, flip, effect, trim)
                  for (rgb565, flip, effect), (width, height), trim
                  in zip(itertools.product((False, True), range(5), range(7)), sizes, trims)]
        orders += [Order(1001, 160, 120), Order(50, 80, 60, trim=(1, 1, 9, 9))]
        for order, photo in zip(orders, self.take_of(picture, orders)):
            self.assertTrue(np.array_equal(photo, photograph(picture, order)), order)

    def test_the_computers_camera_fills_the_picture_and_stays_on_from_one_photograph_to_the_next(self):
        picture = known_picture(640, 480)
        source = f"-f rawvideo -pix_fmt rgb24 -s 640x480 -i - {EXACTLY}"
        yuyv = np.frombuffer(ffmpeg(f"{source} -pix_fmt yuyv422 -f rawvideo", picture.tobytes()), np.uint8)
        padded = np.pad(yuyv.reshape(480, 1280), ((0, 0), (0, 64))).tobytes()
        jpeg = ffmpeg(f"{source} -pix_fmt yuvj444p -qmin 1 -q:v 1 -f mjpeg", picture.tobytes())

        for letters, name, frame, pitch in ("YUYV", "YUYV", padded, 1344), ("MJPG", "MJPEG", jpeg, 0):
            self.put("dev/video0", frame)
            (photo,) = self.take([Order(400 * 240 * 2, 400, 240)], "", LD_PRELOAD="webcam.so",
                                 WEBCAM="dev", WEBCAM_FORMAT=letters, WEBCAM_PITCH=str(pitch))
            self.assert_within(8, as_ffmpeg_sees(photo, 400, 240), scaled(picture, 400, 240, fill=True))
            self.assertRegex(self.said, f"(?s)the camera is on, 640x480 {name} at 30 frames.*the camera is off")
            self.assertEqual(self.said.count("the camera is on"), 1)


class SlowCamera(WindowCase):
    def test_the_window_hears_keys_while_a_camera_starts(self):
        self.put("dev/video0", bytes(640 * 480 * 2))
        busy = self.put("dev/busy", b"")
        self.put(self.data / "user/sdmc/orders", Order(400 * 240 * 2, 400, 240).pack())
        self.start_display()
        self.start("--mute", TITLES / "photo.cxi", LD_PRELOAD="webcam.so", WEBCAM="dev",
                   WEBCAM_FORMAT="YUYV", WEBCAM_PITCH="1280")
        self.expect("the webcam is busy")
        self.find_window("Morvek - ")
        self.let_frames_pass()
        busy.unlink()
        self.expect("the camera is on")
        self.quit()
