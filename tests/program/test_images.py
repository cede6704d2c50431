"""The real program booting a title from each kind of image, with its update, add-on content and mods."""

import shutil

import titlekit
from morvek_case import TITLES, MorvekCase

PACKAGED = TITLES / "packaged"
PACKAGED_ID = 0x000400000FACE000
HELLO_ID = 0x000400000FACE100


class Images(MorvekCase):
    def boot(self, image) -> str:
        run = self.morvek(image, "--headless", 60)
        self.assertIn("Exited after", run.stdout)
        return run.stderr

    def test_hello_boots_from_every_container_and_then_as_its_update(self):
        cxi = titlekit.make_cxi((TITLES / "hello.elf").read_bytes(), program_id=HELLO_ID, name="hello", compress=True)
        images = {"hello.cxi": cxi, "hello.cci": titlekit.make_cci(cxi), "hello.cia": titlekit.make_cia([cxi])}
        for name, image in images.items():
            self.assertIn("Hello from the console, 2 screens ready.", self.boot(self.put(name, image)))

        newer = (PACKAGED / "update.elf").read_bytes()
        self.put("update.cia", titlekit.make_update(newer, program_id=HELLO_ID, version=0x410, name="hello"))
        self.put("dlc.cia", titlekit.make_dlc([{"a": b"1"}, {"b": b"2"}], program_id=HELLO_ID))
        for name in images:
            log = self.boot(name)
            self.assertIn("This is the update, data DA7A, bss 0.", log)
            self.assertRegex(log, "DLC v0.0.0 from .*dlc.cia, 2 of its 2 contents")

    def test_a_mods_patches_change_what_the_game_says(self):
        self.assertIn("This is the game, data DA7A, bss 0.", self.boot(PACKAGED / "game.cci"))
        shutil.copytree(PACKAGED / "patches", self.data / "mods" / f"{PACKAGED_ID:016X}" / "exefs")
        self.assertIn("Here is the mods, data DA7A, bss 0.", self.boot(PACKAGED / "game.cci"))

    def test_a_dump_that_cannot_run_is_refused_with_its_reason(self):
        game = (PACKAGED / "game.cxi").read_bytes()
        cases = [
            (titlekit.lock_partition(game, 1), "this NCCH is encrypted (crypto method 0x01)"),
            (game[:0x900], "the dump is still partly encrypted or damaged"),
            (game[:0x23C] + b"\xff" * 4 + game[0x240:], "there is not enough FCRAM for BSS"),
        ]
        for image, reason in cases:
            self.assertIn(reason, self.morvek(self.put("bad.cxi", image), "--headless", 1, code=1).stderr)
