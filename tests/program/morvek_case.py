"""Runs the real program in a folder of its own, where it cannot reach anybody's settings or saves."""

import os
import subprocess
import tempfile
import unittest
from pathlib import Path

BUILD = Path(os.environ["BUILD_DIR"])
TITLES = BUILD / "titles"


class MorvekCase(unittest.TestCase):
    def setUp(self):
        self.folder = Path(self.enterContext(tempfile.TemporaryDirectory()))
        self.data = self.folder / "appdata" / "morvek"
        self.settings = self.data / "settings.toml"

    def environment(self) -> dict:
        """Keeps the desktop out of the test. LD_PRELOAD takes our libraries by name: it allows no blanks in a path."""
        return {"APPDATA": str(self.data.parent), "LOCALAPPDATA": str(self.folder / "cache"),
                "DBUS_SESSION_BUS_ADDRESS": "disabled:", "LD_LIBRARY_PATH": str(BUILD / "bin")}

    def morvek(self, *arguments, code=0, before=None, **variables) -> subprocess.CompletedProcess:
        """Must end with the exit code `code`. `before` runs in the child; keywords are its environment."""
        run = subprocess.run([BUILD / "bin" / "morvek", *map(str, arguments)], cwd=self.folder,
                             env={**self.environment(), **variables}, preexec_fn=before, capture_output=True,
                             encoding="utf-8")
        self.assertEqual(run.returncode, code, run.stderr)
        return run

    def put(self, path: Path | str, contents: bytes) -> Path:
        path = self.folder / path
        path.parent.mkdir(parents=True, exist_ok=True)
        path.write_bytes(contents)
        return path

    def log(self) -> str:
        return (self.data / "morvek.log").read_text(encoding="utf-8")
