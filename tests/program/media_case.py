"""For titles that find their work on the SD card and leave the results there, to be compared with ffmpeg's."""

import subprocess

import numpy as np
from morvek_case import TITLES, MorvekCase

# The titles end by themselves, but those that wait for a real device run through many frames meanwhile.
MAX_FRAMES = 50_000_000


def ffmpeg(arguments: str, given: bytes = b"") -> bytes:
    command = ["ffmpeg", "-v", "error", "-threads", "1", *arguments.split(), "-"]
    return subprocess.run(command, input=given, stdout=subprocess.PIPE, check=True).stdout


class MediaCase(MorvekCase):
    def run_title(self, name: str, files: dict[str, bytes], settings: str = "", **variables) -> str:
        """Gives the log."""
        self.put(self.settings, settings.encode())
        for path, contents in files.items():
            self.put(self.data / "user" / "sdmc" / path, contents)
        run = self.morvek(TITLES / f"{name}.cxi", "--headless", MAX_FRAMES, MORVEK_LOG="info", **variables)
        self.assertRegex(run.stdout, "^Exited", run.stderr)
        return run.stderr

    def saved(self, path: str, kind=np.uint8) -> np.ndarray:
        return np.fromfile(self.data / "user" / "sdmc" / path, kind)

    def assert_within(self, steps: float, got: np.ndarray, expected: np.ndarray):
        self.assertEqual(got.shape, expected.shape)
        self.assertLessEqual(np.abs(got.astype(float) - expected).max(), steps)
