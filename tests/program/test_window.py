"""The real program in a window: its keys, pictures, sound and menus."""

import os
import socket
import struct
import subprocess
import sys
import threading
from array import array
from pathlib import Path

from morvek_case import TITLES
from window_case import PATIENCE, WindowCase

RED, GREEN, BLUE, YELLOW = 0xFF0000, 0x00FF00, 0x0000FF, 0xFFFF00
LEFT_EYE, RIGHT_EYE, BOTTOM = 0x304070, 0x704030, 0x306040
# The X server's numbers for places on the keyboard.
KEY_A, KEY_I, KEY_ENTER = "38", "31", "36"


def play_failing_portal(bus: socket.socket) -> None:
    """A desktop's bus that knows a portal, whose file dialog is an error."""
    connection = bus.accept()[0]
    with connection, connection.makefile("rb") as sent:
        while (line := sent.readline()) != b"BEGIN\r\n":
            connection.sendall(b"OK 00\r\n" if b"AUTH" in line else b"ERROR\r\n")
        answer = b"org.freedesktop.portal.FileChooser\0"
        while header := sent.read(16):
            length, serial, fields = struct.unpack("<4xIII", header)
            kind = 3 if b"OpenFile" in sent.read(-fields % 8 + fields + length) else 2
            connection.sendall(struct.pack("<sBxBIII", b"l", kind, 1, 4 + len(answer), serial, 31) +
                               struct.pack("<4sI4sI8s8s", b"\5\1u", serial, b"\4\1s", 3, b"a.b", b"\x08\1g\0\1s") +
                               struct.pack("<I", len(answer) - 1) + answer)


class WindowTest(WindowCase):
    def start_marks(self):
        self.start("--mute", TITLES / "marks.cxi")
        self.find_marks()

    def find_marks(self):
        self.expect("[guest] ready")
        self.find_window("Morvek - Marks")

    def test_keys_are_places_and_a_click_lands_on_the_picture(self):
        self.start_display()
        self.tool("setxkbmap", "fr")
        self.start_marks()
        self.expect_picture({(1, 1): RED, (398, 1): GREEN, (41, 478): BLUE, (358, 478): YELLOW, (20, 400): 0})

        # The key that types "q" here is where the A of other keyboards is: the console's Y.
        self.do("keydown q", "buttons 800")
        self.do(f"keyup {KEY_A}", "buttons 0")
        self.do(f"keydown {KEY_I}", "circle 0 156")
        self.do(f"keyup {KEY_I}", "circle 0 0")
        self.do("mousemove 140 290 mousedown 1", "touch 100 50")
        self.do("mouseup 1", "lifted")
        self.do("mousedown 3 mousemove 150 290", "gravity -51 -509 0")
        self.do("mouseup 3", "gravity 0 -512 0")

        self.tool("xdotool", "key", "F9")
        self.expect_picture({(398, 1): GREEN, (401, 1): RED, (718, 238): YELLOW})
        self.do("mousemove 719 239 mousedown 1", "touch 319 239")
        self.do("mouseup 1", "lifted")

        self.tool("xdotool", "key", "Escape")
        self.eventually(lambda: self.pixels([(1, 1)])[1, 1] >> 16 < 100, True)
        self.tool("xdotool", "key", "Escape")
        self.expect_picture({(1, 1): RED})

        self.do(f"keydown {KEY_ENTER}", "the title exited")
        self.eventually(lambda: self.tool("xdotool", "getwindowname", self.window), "Morvek\n")
        self.quit()
        self.assertIn('layout = "side_by_side"', self.settings.read_text())

    def test_a_slot_takes_the_title_back_also_after_a_restart(self):
        self.start_display()
        self.start_marks()
        self.do(f"keydown {KEY_A}", "buttons 800")
        self.do("key F5", "saved the state to ")
        self.do(f"keyup {KEY_A}", "buttons 0")
        self.quit()

        # In the saved state, the title last saw the button held, so it tells of the release.
        self.start_marks()
        self.do("key F8", "buttons 0")
        self.expect_picture({(1, 1): RED, (398, 1): GREEN})
        self.quit()

    def test_without_a_vulkan_driver_opengl_shows_the_screens(self):
        self.start_display()
        self.start("--mute", "--rasterizer", "software", TITLES / "marks.cxi", VK_LOADER_DRIVERS_SELECT="none")
        self.expect("presenting with OpenGL instead")
        self.expect("presenting with the opengl backend")
        self.find_marks()
        self.expect_picture({(1, 1): RED, (398, 1): GREEN, (41, 478): BLUE, (358, 478): YELLOW})
        self.quit()

    def test_the_picture_follows_the_settings_and_the_size_of_the_window(self):
        self.put(self.settings, b'orientation = "east"\nstereo = "interlaced"\nfilter = "pixels"\n')
        self.start_display()
        self.start_marks()
        self.expect_picture({(470, 100): LEFT_EYE, (470, 101): RIGHT_EYE, (478, 1): RED, (9, 100): BOTTOM})
        self.do("mousemove 200 50 mousedown 1", "touch 10 40")
        self.do("mouseup 1", "lifted")

        # The picture is half as large again, between bars of 40 pixels.
        self.tool("xdotool", "windowsize", self.window, 800, 600)
        self.expect_picture({(758, 1): RED, (761, 1): 0, (41, 100): BOTTOM, (38, 100): 0})
        self.do("mousemove 99 361 mousedown 1", "touch 200 200")
        self.quit()

    def test_the_sample_title_turns_and_sounds(self):
        self.start_display()
        sound = self.folder / "sound.raw"
        self.start(TITLES / "cube.cxi", SDL_AUDIO_DRIVER="disk", SDL_AUDIO_DISK_OUTPUT_FILE=str(sound),
                   SDL_AUDIO_FORMAT="F32")
        self.expect(", the renderer's device too")
        self.expect("presenting with the vulkan backend")
        self.tool("xdotool", "search", "--sync", "--name", "Morvek - Cube")

        def loudest() -> float:
            written = sound.read_bytes()
            return max(array("f", written[:len(written) // 4 * 4]), default=0)

        self.eventually(lambda: 0.02 < loudest() < 0.5, True)
        self.quit()

    def test_the_sample_title_is_shown_straight_from_the_gpu(self):
        self.put(self.settings, b"resolution = 2\n")
        self.start_display()
        self.start("--mute", "--rasterizer", "hardware", TITLES / "cube.cxi", MORVEK_WAIT_FOR_SHADERS="1")
        self.expect(", the renderer's device too")
        self.expect(" at 2x, shown straight from the GPU, through Vulkan")
        self.find_window("Morvek - Cube")

        # Only upright and unmirrored does the tall stroke of the "k" stand here.
        stroke, mirrored = (40 + 246, 240 + 76), (40 + 73, 240 + 76)
        self.eventually(lambda: [rgb >> 16 > 200 for rgb in self.pixels([stroke, mirrored]).values()], [True, False])
        self.quit()
        self.assertNotIn("the GPU could not", self.log())

    def test_a_first_start_leads_through_the_desktops_picker_to_a_game_that_asks_for_text(self):
        self.put("games/services.cxi", (TITLES / "services.cxi").read_bytes())
        asked = self.put("asked", b"")
        os.mkfifo(self.folder / "answer")
        # This picker stays open until the test answers for the user.
        picker = '#!/bin/sh\n[ "$1" = --version ] && exit\necho "$*" >asked\nexec /bin/cat answer\n'
        self.put("bin/zenity", picker.encode()).chmod(0o755)
        self.start_display()
        self.tool("setxkbmap", "fr")
        self.start("--mute", "--rasterizer", "software", PATH=str(self.folder / "bin"))
        self.find_window("Morvek")

        self.click_accent()
        self.eventually(lambda: "--title Where your games are" in asked.read_text(), True)
        # The window goes on working while the picker is open.
        self.do("key F1", "paused")
        (self.folder / "answer").write_text(f"{self.folder / 'games'}\n")
        self.eventually(lambda: f'games = "{self.folder / "games"}"' in self.settings.read_text(), True)
        self.eventually(lambda: (self.find_accent() or (0, 0))[0] > 280, True)
        self.click_accent()

        self.expect("[guest] ")
        self.do(f"keydown {KEY_ENTER}", "a title asks for text")
        self.tool("xdotool", "keyup", KEY_ENTER)
        self.eventually(lambda: self.find_accent() is not None, True)
        # Shortcuts go by the letter, which this layout has elsewhere.
        self.tool("xdotool", "key", "ctrl+a", "ctrl+x", "eacute", "ctrl+v", "q", "Return")
        self.expect("8 letters: <00E9>Nobodyq")
        self.quit()

    def test_an_open_picker_ends_with_the_program(self):
        # Python leaves signals blocked that were blocked when it started; a shell would not.
        picker = f"""#!{sys.executable}
import os, sys, time
if sys.argv[1] != "--version":
    print(os.getpid(), file=open("asked", "w"), flush=True)
    time.sleep(600)
"""
        self.put("bin/zenity", picker.encode()).chmod(0o755)
        asked = self.put("asked", b"")
        self.start_display()
        self.start("--mute", "--renderer", "gl", PATH=str(self.folder / "bin"))
        self.find_window("Morvek")
        self.click_accent()
        self.eventually(lambda: asked.read_text() != "", True)
        self.quit()

        def runs() -> bool:
            status = Path(f"/proc/{asked.read_text().strip()}/stat")
            return status.exists() and " Z " not in status.read_text()

        self.eventually(runs, False)

    def test_without_a_picker_on_the_desktop_a_message_says_so(self):
        self.start_display()
        with socket.create_server(("127.0.0.1", 0)) as bus:
            threading.Thread(target=play_failing_portal, args=[bus], daemon=True).start()
            for address in "disabled:", f"tcp:host=127.0.0.1,port={bus.getsockname()[1]}":
                self.start("--mute", "--renderer", "gl", PATH="/nowhere", DBUS_SESSION_BUS_ADDRESS=address)
                self.find_window("Morvek")
                self.click_accent()
                # The message's button stands lower and further right.
                self.eventually(lambda: (self.find_accent() or (0, 0))[0] > 280, True)
                self.quit()

    def test_a_square_that_hops_is_seen_half_way_too(self):
        self.put(self.settings, b"frame_interpolation = true\nresolution = 1\n")
        self.start_display()
        self.start("--mute", "--rasterizer", "hardware", TITLES / "glide.cxi", MORVEK_WAIT_FOR_SHADERS="1")
        self.expect("frame interpolation on")
        window = self.tool("xdotool", "search", "--sync", "--name", "Morvek - glide").strip()
        self.tool("xdotool", "windowmove", window, 0, 0)
        for left in 120, 100, 140:
            self.expect_picture({(x, 96): 0xFFFFFF if left <= x < left + 32 else 0 for x in range(90, 190)})
        self.quit()
        self.assertNotIn("the GPU could not", self.log())

    def test_missing_and_lost_devices_are_lines_in_the_log(self):
        self.start_display()
        self.start("--renderer", "software", "--test-pattern", SDL_AUDIO_DRIVER="none such")
        self.expect("no sound, there is no sound output device")
        self.expect("presenting with the none backend")
        self.quit()

        cable = self.folder / "cable"
        os.mkfifo(cable)
        speaker = self.spawn(["cat", cable], stdout=subprocess.DEVNULL)
        self.start("--renderer", "software", SDL_AUDIO_DRIVER="disk", SDL_AUDIO_DISK_OUTPUT_FILE=str(cable))
        self.expect("presenting with the none backend")
        speaker.kill()
        self.expect("sound output, a device is no longer there")
        # As when a sound server is restarted.
        self.spawn(["head", "--bytes=100000", cable], stdout=subprocess.DEVNULL).wait(PATIENCE)
        self.quit()

    def test_what_cannot_start_ends_with_a_sentence(self):
        self.assertIn("morvek: could not create an event loop, ", self.morvek(code=1).stderr)
        run = self.morvek("--mute", code=1, SDL_VIDEO_DRIVER="dummy")
        self.assertIn("morvek: could not start the Vulkan backend: no OpenGL configuration: ", run.stderr)
        run = self.morvek("--mute", "--renderer", "none", "missing.cxi", code=1, SDL_VIDEO_DRIVER="dummy")
        self.assertIn("morvek: could not open missing.cxi", run.stderr)
        # The display has OpenGL, and the computer no driver for it.
        self.start_display()
        run = self.morvek("--mute", code=1, VK_LOADER_DRIVERS_SELECT="none", GALLIUM_DRIVER="none", **self.display)
        self.assertIn(" and installing or updating it usually helps.\n", run.stderr)
