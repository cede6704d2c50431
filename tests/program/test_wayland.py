"""The real program on a Wayland desktop, which shows a window only once something was drawn into it."""

import time

from morvek_case import TITLES
from window_case import PATIENCE, WindowCase


class WaylandTest(WindowCase):
    def start_display(self):
        folder = self.folder / "desktop"
        folder.mkdir(mode=0o700)
        self.display = {"XDG_RUNTIME_DIR": str(folder), "WAYLAND_DISPLAY": "desktop", "WAYLAND_DEBUG": "1"}
        desktop = self.spawn(["weston", "--backend=headless-backend.so", "--socket=desktop", "--idle-time=0",
                              f"--log={folder / 'log'}"], env={"XDG_RUNTIME_DIR": str(folder)})
        self.addCleanup(desktop.wait)
        self.addCleanup(desktop.terminate)
        deadline = time.monotonic() + PATIENCE
        while not (folder / "desktop").exists() and time.monotonic() < deadline:
            time.sleep(0.02)

    def test_the_window_that_stays_empty_is_seen_too(self):
        self.start_display()
        self.start("--mute", "--renderer", "software", TITLES / "marks.cxi")
        self.expect(".enter(wl_output")
        self.quit()
