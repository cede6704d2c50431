"""The program's start: its command line, its settings file against Python's own TOML reader, its folders."""

import contextlib
import hashlib
import os
import resource
import signal
import tomllib

from morvek_case import TITLES, MorvekCase

NO_FRAME = ("--test-pattern", "--headless", 0)

DEFAULTS = {
    "language": "french", "renderer": "vulkan", "hardware_rasterizer": True, "resolution": 3, "texture_packs": True,
    "frame_interpolation": False, "recompiled": True, "scale": 2, "layout": "stacked", "orientation": "north",
    "filter": "smooth", "integer_scale": False, "top_shape": "console", "stereo": "off", "depth_3d": 50,
    "swap_eyes": False, "volume": 1.0, "mute": False, "show_fps": False, "background_opacity": 0.35,
    "camera": "Webcam", "microphone": "Nothing", "nickname": "", "console_id": 0, "room_address": "",
    "room_name": "", "room_port": 24873,
    "keys": {
        "a": "KeyX", "b": "KeyZ", "x": "KeyS", "y": "KeyA", "l": "KeyQ", "r": "KeyW", "start": "Enter",
        "select": "Backspace", "up": "ArrowUp", "down": "ArrowDown", "left": "ArrowLeft", "right": "ArrowRight",
        "circle_up": "KeyI", "circle_down": "KeyK", "circle_left": "KeyJ", "circle_right": "KeyL", "zl": "Digit1",
        "zr": "Digit2", "c_up": "KeyT", "c_down": "KeyG", "c_left": "KeyF", "c_right": "KeyH",
    },
    "pad": {
        "a": "East", "b": "South", "x": "North", "y": "West", "l": "LeftTrigger", "r": "RightTrigger",
        "start": "Start", "select": "Select", "up": "DPadUp", "down": "DPadDown", "left": "DPadLeft",
        "right": "DPadRight", "zl": "LeftTrigger2", "zr": "RightTrigger2",
    },
    "enhancements": {},
}

HAND_WRITTEN = r"""
games = 'D:\Spiele\"neu"'
background = ""
camera_picture = "\u732B.png"
nickname = "two\nlines\u007F"
volume = 0.1
renderer = "opengl"
stereo = "half_side_by_side"
enhancements = { 0004000000A6C300 = ["60 fps", "wide"], "not a title" = [] }

[per_game."odd.key"]
[per_game.0004000000A6C300]
hardware_rasterizer = false
resolution = 4294967295
texture_packs = false
frame_interpolation = true
scale = 0
layout = "large_top"
orientation = "west"
filter = "pixels"
integer_scale = true
top_shape = "wide21x9"
stereo = "interlaced"
depth_3d = 250
language = "chinese_traditional"
recompiled = false
"""


def let_the_disk_fill_up():
    signal.signal(signal.SIGXFSZ, signal.SIG_IGN)
    resource.setrlimit(resource.RLIMIT_FSIZE, (300, 300))


class CommandLine(MorvekCase):
    def test_help_and_errors_touch_no_file(self):
        usage = self.morvek("--help", "--scale", "x").stdout
        self.assertEqual(hashlib.sha256(usage.encode()).hexdigest(),
                         "ffcd26b7977c7bb798b5dd026f161b348feefe3105e8e859a3512d1b20f9bd62")
        wrong = self.morvek("--scale", "x", "-h", code=2)
        self.assertEqual((wrong.stdout, wrong.stderr), ("", "morvek: 'x' is not a scale\n"))
        no_game = self.morvek("--headless", 5, code=2)
        self.assertEqual((no_game.stdout, no_game.stderr), (usage, "morvek: --headless needs a game\n"))
        self.assertEqual(list(self.folder.iterdir()), [])

    def test_a_game_that_cannot_be_opened(self):
        run = self.morvek("missing.cci", "--headless", 1, code=1)
        self.assertEqual(run.stdout, "")
        self.assertRegex(run.stderr, r"^morvek: could not open missing.cci, .*No such file or directory\n$")

    def test_a_failed_start_waits_for_no_reader(self):
        def fill_standard_error():
            reader, writer = os.pipe()
            os.set_inheritable(reader, True)
            os.set_blocking(writer, False)
            with contextlib.suppress(BlockingIOError):
                while True:
                    os.write(writer, bytes(4096))
            os.set_blocking(writer, True)
            os.dup2(writer, 2)

        self.morvek("missing.cci", "--headless", 1, code=1, before=fill_standard_error)

    def test_a_data_folder_that_cannot_be_made_is_told(self):
        self.put("file", b"")
        self.assertRegex(self.morvek(*NO_FRAME, "--data", "file/data").stderr,
                         r"ERROR morvek\] could not make the data folder file/data, Not a directory\n")
        self.assertRegex(self.morvek(*NO_FRAME, "--data", "/proc/self").stderr,
                         r"ERROR morvek\] could not write into the data folder /proc/self, No such file or directory\n")


class SettingsFile(MorvekCase):
    def saved(self) -> dict:
        """What the file holds, but for the console id that start-up chose."""
        settings = tomllib.loads(self.settings.read_text(encoding="utf-8"))
        self.assertEqual(settings["console_id"] % 2, 1)
        self.assertGreater(settings["console_id"], 0)
        return settings | {"console_id": 0}

    def test_the_first_start_writes_every_default_in_order(self):
        self.morvek(*NO_FRAME, "--scale", 5, "--mute")
        self.assertEqual(repr(self.saved()), repr(DEFAULTS))

    def test_a_hand_written_file_keeps_its_meaning(self):
        self.put(self.settings, HAND_WRITTEN.encode())
        self.morvek(*NO_FRAME)
        self.assertEqual(self.saved(), DEFAULTS | tomllib.loads(HAND_WRITTEN))

    def test_a_mistake_is_the_first_line_of_the_log_and_the_file_is_kept(self):
        self.put(self.settings, b"resolution = 2.5")
        self.morvek(*NO_FRAME)
        self.assertRegex(self.log(), r"^\[ +\d+\.\d{3} WARN  morvek::settings\] could not read .*`resolution`")
        self.assertEqual((self.data / "settings.toml.bad").read_text(), "resolution = 2.5")
        self.assertEqual(self.saved(), DEFAULTS)

    def test_a_full_disk_costs_no_settings(self):
        self.put(self.settings, HAND_WRITTEN.encode())
        run = self.morvek(*NO_FRAME, before=let_the_disk_fill_up)
        self.assertIn(f"could not save the settings to {self.settings}, File too large", run.stderr)
        self.assertEqual(self.settings.read_text(), HAND_WRITTEN)
        self.assertEqual(sorted(file.name for file in self.data.iterdir()), ["morvek.log", "settings.toml"])

    def test_a_device_behind_the_settings_is_not_replaced(self):
        pipe = self.folder / "pipe"
        os.mkfifo(pipe)
        self.data.mkdir(parents=True)
        self.settings.symlink_to(pipe)
        self.assertIn("it is not a file", self.morvek(*NO_FRAME).stderr)
        self.assertTrue(pipe.is_fifo())


class Streams(MorvekCase):
    def test_a_closed_stream_neither_ends_the_run_nor_pours_into_a_file(self):
        def lose_the_reader():
            reader, writer = os.pipe()
            os.close(reader)
            os.dup2(writer, 2)

        for spoil in (lose_the_reader, lambda: os.close(2)):
            self.morvek(TITLES / "hello.cxi", "--headless", 0, before=spoil)
            self.assertEqual(self.log().count("] loaded "), 1)


class Folders(MorvekCase):
    def test_data_moves_the_log_and_the_saves_but_not_the_settings(self):
        self.put("user/slot", b"progress")
        self.morvek(*NO_FRAME, "--data", "new/place")
        self.assertEqual((self.folder / "new/place/user/slot").read_bytes(), b"progress")
        self.assertIn("copied the saves in ./user to new/place/user", (self.folder / "new/place/morvek.log").read_text())
        self.assertEqual(list(self.data.iterdir()), [self.settings])

    def test_without_any_folder_nothing_is_written(self):
        self.morvek(*NO_FRAME, APPDATA="")
        self.assertEqual(list(self.folder.iterdir()), [])
