"""The title "diary" saves without a pause, and the program ends in the middle of it."""

import os
import random
import re
import subprocess
import time

from morvek_case import BUILD, TITLES
from window_case import WindowCase


class Saves(WindowCase):
    def find_page(self) -> int:
        """The page that the save has, which must be the same in all of its files."""
        said = self.morvek(TITLES / "diary" / "commits.cxi", "--headless", 20, "--mute").stderr
        pages = re.findall(r"found (\d+)", said)
        self.assertEqual((len(pages), len(set(pages))), (8, 1), said)
        return int(pages[0])

    def test_a_killed_program_leaves_a_whole_page_that_is_no_older_than_it_said(self):
        seed = random.Random(1)
        command = [BUILD / "bin" / "morvek", TITLES / "diary" / "commits.cxi", "--headless", "100000000", "--mute"]
        for _ in range(12):
            game = self.spawn(command, env={"APPDATA": str(self.data.parent)}, stdout=subprocess.DEVNULL,
                              stderr=subprocess.PIPE)
            said = ""
            while "ends" not in said:
                said = game.stderr.readline()
            time.sleep(seed.uniform(0, 0.05))
            game.kill()
            # Not with `communicate`, which skips what was read ahead.
            last = int(re.findall(r"ends (\d+)", said + game.stderr.read())[-1])
            game.wait()
            # The title's last words may have died with the program.
            self.assertGreaterEqual(self.find_page(), last)

    def test_a_closed_window_lets_the_save_be_finished(self):
        self.start_display()
        for title in "commits", "rests":
            self.start(str(TITLES / "diary" / f"{title}.cxi"), "--mute")
            self.expect("begins")
            self.quit()
            last = int(re.findall(r"begins (\d+)", self.log())[-1])
            self.assertEqual(self.find_page(), last)

    def test_a_nearly_full_disk_takes_each_save(self):
        disk = self.data.parent
        disk.mkdir()
        play = f"'{BUILD}/bin/morvek' '{TITLES}/diary/commits.cxi' --mute --headless"
        played = subprocess.run(["unshare", "--map-root-user", "--mount", "sh", "-c",
                                 f"mount -t tmpfs -o size=16m none '{disk}' || exit 77; {play} 20 && "
                                 f"head -c 12M /dev/zero > '{disk}/filler' && {play} 200"],
                                env={**os.environ, **self.environment()}, capture_output=True, encoding="utf-8")
        if played.returncode == 77 or "unshare: " in played.stderr:
            self.skipTest("only who may mount has a small disk")
        self.assertIn("Completed after 200 frames", played.stdout, played.stderr)
