"""Runs the real program in a window on a display of its own, and plays it through the X server. Every step waits
for what the program prints or shows, never for a time."""

import contextlib
import os
import queue
import struct
import subprocess
import threading
import time

from morvek_case import BUILD, MorvekCase

PATIENCE = 120
ACCENT = 0x3E7BF0
# The layer prints its messages to standard output.
VALIDATED = {"VK_LOADER_DRIVERS_SELECT": "*lvp*", "VK_INSTANCE_LAYERS": "VK_LAYER_KHRONOS_validation",
             "VK_LAYER_ENABLES": "VK_VALIDATION_FEATURE_ENABLE_SYNCHRONIZATION_VALIDATION_EXT"}


class WindowCase(MorvekCase):
    display_size = "1024x768"
    command = [BUILD / "bin" / "morvek"]

    def spawn(self, command: list, **options) -> subprocess.Popen:
        process = self.enterContext(subprocess.Popen(command, cwd=self.folder, encoding="utf-8", **options))
        self.addCleanup(process.kill)
        return process

    def start_display(self):
        # With -r, a key that a slow computer holds for long is still one press.
        command = ["Xvfb", "-displayfd", "1", "-noreset", "-r", "-screen", "0", f"{self.display_size}x24",
                   "-fbdir", self.folder]
        server = self.spawn(command, stdout=subprocess.PIPE, stderr=subprocess.DEVNULL)
        self.addCleanup(server.wait)
        self.addCleanup(server.terminate)
        number = server.stdout.readline().strip()
        self.assertTrue(number, "Xvfb did not start")
        self.display = {"DISPLAY": f":{number}"}

    def start(self, *arguments, **variables):
        environment = {**self.environment(), "MORVEK_LOG": "info", "LP_NUM_THREADS": "0", **VALIDATED,
                       **self.display, **variables}
        self.program = self.spawn([*self.command, "--scale", "1", *arguments], env=environment,
                                  stdout=self.enterContext(open(self.folder / "output", "w")), stderr=subprocess.PIPE)
        self.lines = queue.Queue()

        def read(stream, lines):
            for line in stream:
                lines.put(line)
            lines.put(None)

        threading.Thread(target=read, args=(self.program.stderr, self.lines), daemon=True).start()

    def find_window(self, title: str):
        def take_it() -> bool:
            # The search fails when any window goes away under it, as some do while a program starts. One that is
            # only just there may be put back to where it was.
            with contextlib.suppress(subprocess.CalledProcessError):
                self.window = self.tool("xdotool", "search", "--sync", "--onlyvisible", "--name", title).strip()
                self.tool("xdotool", "windowmove", self.window, 0, 0, "windowfocus", "--sync", self.window)
                return "Position: 0,0 " in self.tool("xdotool", "getwindowgeometry", self.window)
            return False

        self.eventually(take_it, True)

    def tool(self, *command) -> str:
        return subprocess.run(list(map(str, command)), env={**os.environ, **self.display}, check=True,
                              stdout=subprocess.PIPE, encoding="utf-8", timeout=PATIENCE).stdout

    def expect(self, text: str, patience: int = PATIENCE):
        deadline, heard = time.monotonic() + patience, ""
        with contextlib.suppress(queue.Empty):
            while line := self.lines.get(timeout=max(deadline - time.monotonic(), 0)):
                if text in line:
                    return
                heard += line
        self.fail(f"the program did not say {text!r}, only:\n{heard}exit code: {self.program.poll()}")

    def do(self, action: str, answer: str):
        self.tool("xdotool", *action.split())
        self.expect(answer)

    def let_frames_pass(self):
        """Waits for more frames than a window needs to find its size and be shown, however slow they are: the program
        takes each press of the pause key in a frame of its own."""
        for answer in ["paused", "resumed"] * 2:
            self.do("key F1", f"morvek] {answer}")

    def eventually(self, look, wanted):
        """Gives up as soon as the program ends, since nothing more comes then."""
        deadline, code = time.monotonic() + PATIENCE, self.program.poll()
        while (seen := look()) != wanted and time.monotonic() < deadline and self.program.poll() == code:
            time.sleep(0.02)
        self.assertEqual(seen, wanted, self.log())

    def pixels(self, points) -> dict:
        dump = (self.folder / "Xvfb_screen0").read_bytes()
        header = struct.unpack_from(">25I", dump)
        start, row_size = header[0] + 12 * header[19], header[12]
        return {(x, y): struct.unpack_from("<I", dump, start + y * row_size + 4 * x)[0] & 0xFFFFFF for x, y in points}

    def expect_picture(self, colors: dict):
        self.eventually(lambda: self.pixels(colors), colors)

    def find_accent(self) -> tuple[int, int] | None:
        """A point well inside the last button of the accent colour, in a window of 400 x 480."""
        seen = self.pixels([(x, y) for y in range(0, 480, 2) for x in range(0, 400, 2)])
        spots = [(x, y) for x, y in seen if all(seen.get((x + step, y + step)) == ACCENT for step in (-2, 0, 2))]
        return spots[-1] if spots else None

    def click_accent(self):
        self.eventually(lambda: self.find_accent() is not None, True)
        self.tool("xdotool", "mousemove", *self.find_accent(), "click", 1, "mousemove", 1, 479)

    def quit(self):
        self.program.terminate()
        self.assertEqual(self.program.wait(PATIENCE), 0)
        self.assertNotIn("Validation", (self.folder / "output").read_text())
