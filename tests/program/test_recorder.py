"""What the title "recorder" hears of a sine that the sound library reads from a file as from a microphone."""

import numpy as np
from media_case import MediaCase

DEVICE_RATE, PITCH = 44100, 997
# The sine stays above zero, since the title leaves silence out.
AMPLITUDE, OFFSET = 10000, 15000


class Recorder(MediaCase):
    def test_a_sine_keeps_its_pitch_and_loudness_at_all_four_rates(self):
        time = np.arange(60 * DEVICE_RATE) / DEVICE_RATE
        sine = OFFSET + AMPLITUDE * np.sin(2 * np.pi * PITCH * time)
        self.put("sine.raw", (sine / 32767).astype("<f4").tobytes())
        said = self.run_title("recorder", {}, "microphone = 'Computer'", SDL_AUDIO_DRIVER="disk",
                              SDL_AUDIO_DISK_INPUT_FILE="sine.raw")
        # The microphone stays on from one recording to the next.
        self.assertEqual(said.count(f" at {DEVICE_RATE} Hz"), 1)
        self.assertEqual(said.count("the microphone is off"), 1)

        for number in range(4):
            rate = 268111856 / (8192 * (number + 1))
            # A busy computer makes the sound skip, so each stretch is fitted by itself, and a few may fail.
            stretches = self.saved(f"take{number}", "<i2").reshape(-1, 256).T - float(OFFSET)
            angle = 2 * np.pi * PITCH * np.arange(256) / rate
            waves = np.stack([np.sin(angle), np.cos(angle)], axis=1)
            fit = np.linalg.lstsq(waves, stretches, rcond=None)[0]
            self.assertLess(np.median(np.abs(waves @ fit - stretches).max(axis=0)), 25, rate)
            self.assertAlmostEqual(np.median(np.hypot(*fit)), AMPLITUDE, delta=25)
