"""Titles booted and run without a window: the report, the screenshots, and what the log says was loaded."""

import re

import titlekit
from morvek_case import TITLES, MorvekCase

GAME_ID = 0x000400000FB00700
TIME = r"\d+\.\d\d(s|ms|µs|ns)"


class Reports(MorvekCase):
    def report(self, title: str, *options) -> list[str]:
        lines = self.morvek(TITLES / title, *options).stdout.splitlines()
        self.assertRegex(lines[1], r"^\d+\.\d MIPS, frame \d+ \| \d threads \| 0 modules \| ")
        return lines

    def test_each_ending_has_its_own_report(self):
        cases = [
            ("hello.cxi", 600, "Exited after 1 frames", []),
            ("endings/exits.cxi", 600, "Exited after 10 frames", []),
            ("endings/breaks.cxi", 600, "Faulted after 10 frames", []),
            ("endings/strays.cxi", 20, "Faulted after 10 frames", ["fatal errors: branch to unmapped 0x00BAD000"]),
            ("endings/runs_on.cxi", 600, "Completed after 600 frames", []),
            ("endings/breaks.cxi", 0, "Completed after 0 frames", []),
        ]
        for title, frames, outcome, further_lines in cases:
            with self.subTest(title=title, frames=frames):
                lines = self.report(title, "--headless", frames)
                self.assertRegex(lines[0], f"^{outcome} in {TIME}$")
                self.assertEqual([line.partition(" (")[0] for line in lines[2:]], further_lines)

    def test_the_profile_lists_the_hottest_addresses_first(self):
        lines = self.report("endings/exits.cxi", "--headless", 2, "--profile")
        samples = [int(re.fullmatch(r"  hot main     0x0010[0-9a-f]{4} (\d+)", line)[1]) for line in lines[2:]]
        self.assertEqual(len(samples), 10)
        self.assertEqual(samples, sorted(samples, reverse=True))

    def test_the_pattern_is_red_above_and_blue_below(self):
        cases = ("*lvp*", 3, "the 3D draws on llvmpipe"), ("none", 1, "the 3D can't draw on the GPU, ")
        for drivers, scale, line in cases:
            run = self.morvek("--test-pattern", "--headless", 3, "--rasterizer", "hardware", YRB_COOP_SCREENSHOT="shot",
                              VK_LOADER_DRIVERS_SELECT=drivers)
            self.assertIn("Completed after 3 frames", run.stdout)
            self.assertIn(line, self.log())
            for screen, width, colour in ("top", 400, (220, 40, 40)), ("bottom", 320, (40, 90, 220)):
                expected = b"P6\n%d %d\n255\n" % (width * scale, 240 * scale) + bytes(colour) * width * 240 * scale**2
                self.assertTrue((self.folder / f"shot_{screen}.ppm").read_bytes() == expected, screen)

    def test_without_a_vulkan_driver_a_title_is_drawn_in_software(self):
        run = self.morvek(TITLES / "cube.cxi", "--headless", 3, VK_LOADER_DRIVERS_SELECT="none")
        self.assertIn("Unable to find a Vulkan driver, drawing in software", run.stderr)
        self.assertIn("Completed after 3 frames", run.stdout)

    def test_the_log_filter_comes_from_the_environment(self):
        quiet = self.morvek(TITLES / "hello.cxi", "--headless", 1, MORVEK_LOG="off")
        self.assertEqual((quiet.stderr, self.log()), ("", ""))
        run = self.morvek(TITLES / "hello.cxi", "--headless", 1, MORVEK_LOG="warn,morvek_core::kernel=debug")
        self.assertIn("DEBUG morvek_core::kernel] created thread 0 'main' entry=0x00100000 sp=0x10000000", run.stderr)
        self.assertNotIn("morvek_core::loader", run.stderr)
        self.assertEqual(run.stderr, self.log())


class Booting(MorvekCase):
    def setUp(self):
        super().setUp()
        self.hello = (TITLES / "hello.elf").read_bytes()

    def update(self, major: int, program_id=GAME_ID, **options) -> bytes:
        partition = titlekit.make_cxi(self.hello, program_id=titlekit.update_id(program_id), name="newer", priority=80,
                                      system_mode=2)
        return titlekit.make_cia([partition], version=titlekit.title_version(major), **options)

    def test_a_title_that_asks_for_96_mib_reaches_the_services(self):
        cube = (TITLES / "cube.elf").read_bytes()
        image = self.put("large.cxi", titlekit.make_cxi(cube, program_id=GAME_ID, name="large", system_mode=2))
        self.assertIn("Completed after 5 frames", self.morvek(image, "--headless", 5).stdout)

    def test_the_right_files_beside_a_title_are_attached(self):
        breaks = (TITLES / "endings/breaks.elf").read_bytes()
        dlc = [{"a": b"1"}, {"b": b"2"}]
        files = {
            "game.3ds": titlekit.make_cci(titlekit.make_cxi(breaks, program_id=GAME_ID, name="game")),
            "a older.cia": self.update(1),
            "b newest.CIA": self.update(2),
            "c equal.cia": self.update(2),
            "d locked.cia": self.update(3, encrypted=[0]),
            "e other game.cia": self.update(4, GAME_ID + 0x100),
            "f.cia.bak": self.update(5),
            ".cia": self.update(6),
            "z dlc.cia": titlekit.make_dlc(dlc, program_id=GAME_ID),
            "y dlc.cia": titlekit.make_dlc(dlc, program_id=GAME_ID, absent=[1], encrypted=[1]),
            "x locked dlc.cia": titlekit.make_dlc(dlc, program_id=GAME_ID, encrypted=[1]),
            "empty.cia": b"",
            "folder.cia/update.cia": self.update(7),
        }
        for name, contents in files.items():
            self.put(name, contents)

        self.assertIn("Exited after 1 frames", self.morvek("game.3ds", "--headless", 600).stdout)
        self.assertEqual(re.findall(r"morvek_core::loader\] (.*)", self.log())[:5], [
            "loaded game [MVK-P-TEST] title=000400000FB00700 v2",
            "the update to v2.0.0 from ./b newest.CIA",
            "DLC v0.0.0 from ./y dlc.cia, 1 of its 2 contents",
            "DLC v0.0.0 from ./z dlc.cia, 2 of its 2 contents",
            "entry 0x00100000, stack top 0x10000000, priority 80, 96 MiB app memory",
        ])
        self.assertNotIn("locked", self.log())

    def test_a_file_that_ends_early_is_named(self):
        files = {"big": bytes(0x2000)}
        images = {
            "game.cxi": titlekit.make_cxi(self.hello, program_id=GAME_ID, name="game", romfs=files),
            "update.cia": titlekit.make_update(self.hello, program_id=GAME_ID, version=1, name="newer", romfs=files),
            "dlc.cia": titlekit.make_dlc([files, files], program_id=GAME_ID),
        }
        for missing in (0, 1000):
            for name, image in images.items():
                self.put(name, image[: len(image) - missing])
            self.morvek("game.cxi", "--headless", 0)
            named = re.findall(r"([\w.]+) is cut short, (\d+) bytes are missing", self.log())
            self.assertEqual(named, [(name, str(missing)) for name in images if missing])
