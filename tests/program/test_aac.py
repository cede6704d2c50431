"""What the title "aac" gets from the sound processor's decoder, against what ffmpeg makes of its own streams."""

import itertools
import re

import numpy as np
from media_case import MediaCase, ffmpeg

RATE_CODES = {48000: 0, 44100: 1, 32000: 2, 24000: 3, 22050: 4, 16000: 5, 12000: 6, 11025: 7, 8000: 8, 96000: 0}


def encode(rate: int, channels: int) -> list[bytes]:
    """The frames of a loud sweep on the left and of beats, whose attacks need short windows, on the right."""
    sound = ["sin(2*PI*t*(200+2000*t))", "0.6*sin(2*PI*700*t)*lt(mod(t\\,0.1)\\,0.02)"][:channels]
    stream = ffmpeg(f"-f lavfi -i aevalsrc={'|'.join(sound)}:s={rate}:d={12000 / rate} -c:a aac -f adts")
    frames = []
    while stream:
        size = int.from_bytes(stream[3:6], "big") >> 5 & 0x1FFF
        frames.append(stream[:size])
        stream = stream[size:]
    return frames


def decode(frames: list[bytes], channels: int) -> np.ndarray:
    """Two channels; the second stays zero for mono."""
    samples = np.frombuffer(ffmpeg("-f aac -i - -f s16le", b"".join(frames)), "<i2").reshape(-1, channels)
    return np.pad(samples, ((0, 0), (0, 2 - channels)))


def with_body(frame: bytes, body: bytes, checksum: bytes = b"") -> bytes:
    header = int.from_bytes(frame[:7], "big") & ~(0x1FFF << 13 | bool(checksum) << 40)
    return (header | 7 + len(checksum + body) << 13).to_bytes(7, "big") + checksum + body


def with_band_replication(frame: bytes) -> bytes:
    """Puts an empty element of band replication before the three 1 bits that end a frame."""
    bits = "".join(f"{byte:08b}" for byte in frame[7:]).rstrip("0")[:-3] + "110" "0010" "1101" + "0" * 12 + "111"
    bits += "0" * (-len(bits) % 8)
    return with_body(frame, int(bits, 2).to_bytes(len(bits) // 8, "big"))


class Aac(MediaCase):
    def play(self, requests: list[bytes]) -> tuple[list[tuple], np.ndarray]:
        sizes = np.array([len(request) for request in requests], "<u4")
        self.said = self.run_title("aac", {"stream": b"".join(requests), "requests": sizes.tobytes()})
        replies = re.findall(r"rate (\d+), (\d+) channels, (\d+) bytes, (\d+) samples", self.said)
        samples = np.stack([self.saved("left", "<i2"), self.saved("right", "<i2")], axis=1)
        return [tuple(map(int, reply)) for reply in replies], samples

    def test_streams_of_every_rate_follow_each_other_in_requests_of_any_length(self):
        requests, replies, samples = [], [], []
        for (rate, code), channels in zip(RATE_CODES.items(), itertools.cycle([2, 1, 2])):
            frames = encode(rate, channels)
            samples.append(decode(frames, channels))
            for piece in frames[:1], frames[1:3], frames[3:]:
                requests.append(b"".join(piece))
                replies.append((code, channels, len(requests[-1]), 1024 * len(piece)))

        got_replies, got_samples = self.play(requests)
        self.assertEqual(got_replies, replies)
        self.assert_within(1, got_samples, np.concatenate(samples))
        self.assertEqual(got_samples.max(), 32767)
        self.assertNotIn("WARN", self.said)

    def test_a_reset_forgets_the_stream_and_odd_frames_give_the_same_samples(self):
        frames = encode(22050, 1)[:6]
        variants = [frames, [with_body(frame, frame[7:], b"\xAB\xCD") for frame in frames],
                    [with_band_replication(frame) for frame in frames],
                    [with_body(frame, frame[7:] + b"\xE0" * 5) for frame in frames]]
        replies, samples = self.play([request for variant in variants for request in (b"".join(variant), b"")])
        self.assertEqual([reply[:2] for reply in replies], [(4, 1)] * len(variants))
        self.assert_within(1, samples, np.concatenate([decode(frames, 1)] * len(variants)))

    def test_a_broken_frame_is_passed_over_and_garbage_ends_the_request(self):
        first, second, third = encode(32000, 2)[:3]
        request = first + with_body(first, b"\x40" * 9) + second + b"garbage" + third
        replies, samples = self.play([request])
        self.assertEqual(replies, [(2, 2, len(request), 2048)])
        self.assert_within(1, samples, decode([first, second], 2))
        self.assertIn("dsp: an AAC frame did not decode, ", self.said)
        self.assertIn(f"dsp: no ADTS frame at {request.index(b'garbage')} of {len(request)} bytes", self.said)
