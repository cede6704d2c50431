"""Saved states from one process to another, and as a reader sees them that knows only the format.

With WINDOWS_BUILD_DIR set to a finished Windows build, states also travel between the two systems."""

import os
import subprocess
import unittest
import zlib
from pathlib import Path

import titlekit
from morvek_case import BUILD, TITLES, MorvekCase
from state_reader import read_state_file, tables_checksum

PLAYER = [BUILD / "bin" / "state_player"]
MAC = bytes([1, 2, 3, 4, 5, 200])


def plain(value):
    """A record as the list of its values, all the way down."""
    if isinstance(value, (dict, list, tuple)):
        return [plain(each) for each in (value.values() if isinstance(value, dict) else value)]
    return value


class States(MorvekCase):
    def play(self, data: str, *steps, player=PLAYER) -> str:
        return subprocess.check_output([*player, "errands", data, *steps], cwd=self.folder, text=True)

    def check_second_half(self, *first_steps, saver=PLAYER, loader=PLAYER):
        """With a save and a load at frame 300, the title must do the same until frame 600 as without."""
        whole = self.play("whole", *first_steps, "play=300", "play=300", "memory", player=saver)
        first_half = self.play("first", *first_steps, "play=300", "save=packed", "save_raw=raw", player=saver)
        self.assertRegex(whole, r"frame 580: \w+\n(.*\n)?sound (?!0{8})\w+ pictures")
        for file in "packed", "raw":
            second_half = self.play("second", *first_steps, f"load={file}", "play=300", "memory", player=loader)
            self.assertEqual(first_half + second_half, whole, file)

    def test_600_frames_are_300_and_300_in_another_process(self):
        self.check_second_half()

    def test_the_same_on_recompiled_code(self):
        environment = {**os.environ, "APPDATA": self.data.parent, "LOCALAPPDATA": self.folder / "cache", "CC": ""}
        subprocess.check_output([BUILD / "bin" / "tolvane", "build", TITLES / "errands.cxi"], env=environment)
        (library,) = self.data.parent.rglob("*.so")
        self.check_second_half(f"library={library}")

    def test_the_same_on_the_gpu(self):
        self.check_second_half("hardware")
        # After a load, a renderer has forgotten what it drew at the same addresses before.
        after_load = ["load=packed", "play=45", "memory"]
        fresh = self.play("second", "hardware", *after_load)
        self.assertTrue(self.play("second", "hardware", "play=90", *after_load).endswith(fresh))

    @unittest.skipUnless("WINDOWS_BUILD_DIR" in os.environ, "needs a Windows build")
    def test_the_same_between_windows_and_linux(self):
        windows = ["wine", Path(os.environ["WINDOWS_BUILD_DIR"]).resolve() / "bin" / "state_player.exe"]
        self.check_second_half(saver=windows)
        self.check_second_half(loader=windows)

    def test_the_program_starts_from_a_debug_state(self):
        self.play("data", "play=100", "save=state")
        run = self.morvek(TITLES / "errands.cxi", "--headless", 12, YRB_COOP_DEBUG_STATE="state")
        self.assertIn("coop debug: restored state", run.stderr)
        self.assertIn("[guest] frame 100: ", run.stderr)
        run = self.morvek(TITLES / "hello.cxi", "--headless", 1, YRB_COOP_DEBUG_STATE="state")
        self.assertIn("coop debug: could not restore state: it was saved from another game", run.stderr)

    def test_a_reader_of_the_format_finds_the_running_title(self):
        printed = self.play("data", "play=50", "save=packed", "save_raw=raw", "memory")
        state, raw = (read_state_file((self.folder / name).read_bytes()) for name in ("packed", "raw"))
        self.assertEqual((state["magic"], raw["magic"]), (b"MORVEKST", b"MORVEKRW"))
        # If this changes without a new version, the program refuses older states with a riddle instead of their
        # version.
        self.assertEqual((state["version"], tables_checksum()), ("0.2.32", "ADAF4776"),
                         "what is saved has changed: raise core/version.h, and put both values here")
        self.assertTrue({**state, "magic": None} == {**raw, "magic": None})
        checksums = " ".join(f"{zlib.crc32(region):08X}" for region in state["regions"])
        self.assertEqual(printed.splitlines()[-1], f"cycle {state['cpu']['cycles']} memory {checksums}")

        kernel, run = state["kernel"], state["run_state"]
        self.assertEqual((kernel["program_id"], kernel["linear_base"], kernel["process_id"]), (state["program_id"], 0x14000000, 0x22))
        self.assertEqual([(each["name"], each["priority"], each["processor"]) for each in kernel["threads"][1:4]],
                         [("thread1", 0x20, -2), ("thread2", 0x21, -2), ("thread3", 0x22, -2)])
        self.assertEqual([each["state"] for each in kernel["threads"][1:]], [3, 4, 3, 2])
        (timer,) = (kernel["slots"][each]["object"] for each in kernel["timers"])
        self.assertEqual((timer["kind"], timer["interval"]), ("Timer", 7 * 268_111_856 // 1000))
        self.assertEqual(kernel["handle_names"][state["hid"]["shared_memory"]], "HID shared memory")
        self.assertEqual(kernel["handle_names"][state["gsp"]["shared_memory"]], "GSP shared memory")
        objects, gsp, hid = kernel["handle_targets"], state["gsp"], state["hid"]
        self.assertEqual([objects[each] for each in [gsp["interrupt_event"], *hid["event_handles"]]],
                         [gsp["interrupt_event_object"], *hid["event_objects"]])
        self.assertEqual(plain(state["named"]["service objects"])[4:], [objects[each["shared_memory"]] for each in (gsp, hid)])
        self.assertEqual(plain(state["hid"]["input"]), [7, [0, 0], [0, 0], None, [0.25, 0]])
        self.assertEqual((run["frame_count"], run["clock_base_ms"]), (50, 3_786_825_600_000))
        self.assertEqual(run["next_frame_end"] - state["cpu"]["cycles"], 4_481_136)
        self.assertIn("frame 40: ", run["debug_output"])

        self.assertEqual([(each["name"], each["source"]["kind"]) for each in state["open_files"]],
                         [("romfs:/", "ImageRange"), ("/diary", "HostFile")])
        self.assertEqual([each != 0 for each in [state["named"]["title"], *state["named"]["files"]]], [True, True, False])
        self.assertEqual(plain(state["ldr_ro"]["modules"][1])[:2], ["churn", 0x700000])
        self.assertEqual(state["ldr_ro"]["placements"][0x700000]["copy_address"], 0x24000000)
        self.assertEqual(plain(state["gpu"]["screens"][0])[4], 240 * 3)
        self.assertEqual([state["gpu"]["counters"][name] for name in ("draws", "fills")], [4, 4])

        # The map leads from the title's entry to its first instructions.
        memory_map = state["memory_map"]
        self.assertEqual(plain(memory_map)[3:], [[0, 16384], [16384, 8192], [24576, 8192]])
        page, read_target, write_target = memory_map["pages"][0]
        self.assertEqual((page, write_target), (0x100, 0xFFFFFFFF))
        text = next(each for each in titlekit.Elf((TITLES / "errands.elf").read_bytes()).sections if each.address == 0x100000)
        self.assertEqual(state["regions"][0][read_target - 0x20000000:][:64], text.data[:64])

    def test_a_reader_of_the_format_finds_every_field_of_the_other_services(self):
        self.put("data/mods/000400000F5B3000/romfs/extra", b"")
        self.play("data", "play=10", "furnish", "save=state")
        state = read_state_file((self.folder / "state").read_bytes())
        buffer = [1, 2, 2, False, True, 3, [-4, 5], False, 6, True]
        expected = [
            (state["srv"], [900, [2, 3]]),
            (state["apt"], [901, 902, 903, [4, 5, 6, b"\7", 8], 9, True, [10, 904], 12, [13, 14], b"\17",
                            ["hint", "text", 16, ["OK"], 3, bytes(332), 17]]),
            (state["kernel"]["slots"][-1], [["Semaphore", "seats", -1, 300], 1]),
            (state["gsp"]["gx_commands"], [[200, [1, 2, 3, 4, 5, 6, 300]]]),
            (state["named"]["GPU reports"], [[6, 300, 1, 2, True]]),
            (state["gsp"]["framebuffers_seen"], [None, [1, 300]]),
            (state["fs"]["archives"][70], [0x2345678A, [1, 2, 2], None]),
            (state["fs"]["directories"][72], [[["a", True, 0], ["b", False, 300]], 1]),
            (state["open_files"][0]["source"], ["OverlayFile", 0, 0]),
            (state["open_files"][-1], [71, "exefs:/.code", ["OwnedBytes", b"\1\2"]]),
            ([state["dsp"]["interrupt_events"][-1], state["named"]["pipes"][-1]], [900, 3]),
            (state["dsp"]["voices"][23],
             [False, 300, 1.5, 0, True, 2, [1, -2, [3, 4]], [1, 2, 3, [4, 5], [[6, 7], [8, 9]], [[10, 11], [12, -13]]],
              [[1, 2, 3, 4], [5, 6, 7, 8], [9, 10, 11, 12]], [None] * 3, [0] * 16, [-1, 2], [buffer], buffer, [],
              None, 7, 8, 0.25, 9, 10, False, 11, [[0, 0]] * 160, False]),
            (state["ir_user"], [900, [901, 902, 903], [99, 8, 1, 3, 2], True, 4, 1 << 40]),
            (state["ir_rst"], [[900, 0x27000000], 901, 2, 1 << 41, 3, 4, [6, 5]]),
            (state["y2r"], [1, 2, 3, True, 4, 5, [256, 358, 182, 88, 453, -5743, 4334, -7259], 6, 7, [8, 9, 10], False,
                            [11, 12, 13], [14, 0, 0], [15, 0, 0], [16, 0, 0], [17, 0, 0], 18]),
            (state["nfc"], [2, [3, 4]]),
            (state["cecd"], [1, [5, 6]]),
            (state["boss"], [200, 2, [b"abc\0\0\0\0\0"]]),
            (state["camera"]["cameras"][2], [[[640, 480, 0, 0, 0], [320, 240, 1, 2, 3]], 1, 200]),
            (state["camera"]["ports"][1],
             [2, True, [3, 4], 1 << 43, False, [-1, 0, 320, 240], 5, 1 << 44, [7, 6], [900, 901, 902]]),
            (state["mic"], [900, 2, [200, 3, 4, 5, True, 6, 1 << 42], 201, True, False, False, 7, 901]),
            (state["uds"], [True, 900, b"\1", [7, 4, 2, 3, [1, 2] + [0] * 14, 200, 201, 300], bytes(264), MAC, b"\4",
                            [[5, MAC, b"\6"]], [[7, 200, 0xFFFF, 901, [[8, b"\11"]]]], [[MAC, 11, b"\12"]], 1 << 45,
                            [1, 902, 1 << 46, True]]),
            (state["dlp"], [7, 3, True, [[2, MAC, b"\4", 5, 300]], [6, b"\7", 8], 1 << 47]),
            (state["unhandled_commands"]["abc", 0x1234], 3),
            (state["run_state"]["cheat_values"][0]["saved_bytes"][300], [1, 2]),
            (state["named"]["service objects"][::6], [900, 904]),
            (state["named"]["service objects"][1:4], [901, 902, 903]),
            (state["named"]["idle filters"][22:], [[1 << 15, 0, 1 << 14, 0, 0, 0, 0], []]),
        ]
        for found, values in expected:
            self.assertEqual(plain(found), values)
