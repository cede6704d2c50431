"""What tolvane builds, morvek runs."""

import os
import re
import subprocess

from morvek_case import BUILD, TITLES, MorvekCase


class Native(MorvekCase):
    def recompile(self, title: str) -> str:
        environment = {**os.environ, "APPDATA": self.data.parent, "LOCALAPPDATA": self.folder / "cache", "CC": ""}
        return subprocess.check_output([BUILD / "bin" / "tolvane", "build", TITLES / f"{title}.cxi"],
                                       env=environment, text=True)

    def play(self, title: str, *arguments, **variables) -> tuple[list[str], float | None]:
        """What the title printed, and the percentage of instructions that its library left to the interpreter."""
        run = self.morvek(TITLES / f"{title}.cxi", "--headless", 60, *arguments, **variables)
        share = re.search(r"\| interpreted ([\d.]+)%", run.stdout)
        return re.findall(r"\[guest\] (.*)", run.stderr), share and float(share[1])

    def test_one_round_of_hints_finds_hidden_code(self):
        self.recompile("spin")
        _, share = self.play("spin")
        self.assertGreater(share, 5)

        self.assertIn("1 of the places Morvek interpreted start new functions", self.recompile("spin"))
        printed, share = self.play("spin")
        self.assertLess(share, 1)
        self.assertRegex(printed[-1], "^digest ")
        for variable in "MORVEK_SPIN", "MORVEK_SVC_IN_PLACE":
            self.assertEqual(self.play("spin", **{variable: "0"})[0], printed, variable)

    def test_the_cube_looks_the_same(self):
        self.recompile("cube")
        self.assertLess(self.play("cube", YRB_COOP_SCREENSHOT="native")[1], 1)
        self.assertIsNone(self.play("cube", "--interpreter", YRB_COOP_SCREENSHOT="interpreted")[1])
        for screen in "top", "bottom":
            native, interpreted = ((self.folder / f"{way}_{screen}.ppm").read_bytes() for way in ("native", "interpreted"))
            self.assertTrue(native == interpreted, screen)
