"""What the title "files" reads in the real program, against the files that went into its images."""

import re
import struct
import zlib
from pathlib import Path

import titlekit
from morvek_case import TITLES, MorvekCase

SOURCE = titlekit.read_tree(Path(__file__).parents[2] / "titles" / "files" / "romfs")
GAME = (TITLES / "files.cxi").read_bytes()
(PROGRAM_ID,) = struct.unpack_from("<Q", GAME, 0x118)


def summary(files: dict[str, bytes]) -> dict[str, str]:
    return {path: f"{len(contents)} {zlib.crc32(contents):08X}" for path, contents in files.items()}


def expand(packed: bytes) -> bytes:
    """Unpacks what consists only of groups of literals, each a flag byte of 0 and eight bytes."""
    assert packed[0] == 0x11 and not any(packed[4::9])
    plain = b"".join(packed[at + 1 : at + 9] for at in range(4, len(packed), 9))
    assert len(plain) == int.from_bytes(packed[1:4], "little")
    return plain


class Files(MorvekCase):
    def run_title(self) -> dict[str, dict[str, str]]:
        """The size and checksum of each file, by where it was found."""
        found = {}
        log = self.morvek(self.put("games/files.cci", titlekit.make_cci(GAME)), "--headless", 60).stderr
        for source, path, facts in re.findall(r"\[guest\] (game|update|pack \d): (\S+) (.*)", log):
            found.setdefault(source, {})[path] = facts
        return found

    def system_archive(self, name: str) -> dict[str, bytes]:
        """The files below the nameless directory. They are in the root too."""
        files = titlekit.read_level3((self.data / "user" / "sdmc" / name).read_bytes())
        below = {path: contents for path, contents in files.items() if path.startswith("/")}
        self.assertEqual(files, below | {path[1:]: contents for path, contents in below.items()})
        return below

    def test_the_game_its_update_and_add_ons_read_as_packed_and_then_as_modded(self):
        game = titlekit.read_partition(GAME).romfs
        self.assertLess(SOURCE.items(), game.items())
        self.assertEqual(self.run_title(), {"game": summary(game)})

        update = {"text/en.txt": b"Good evening", "new.bin": bytes(range(256)) * 99}
        packs = [{"a/b/c.txt": b"first"}, {"not": b"bought"}, {"d.txt": b"third"}]
        elf = (TITLES / "files.elf").read_bytes()
        self.put("games/new.cia", titlekit.make_update(elf, program_id=PROGRAM_ID, version=16, name="f", romfs=update))
        self.put("games/packs.cia", titlekit.make_dlc(packs, program_id=PROGRAM_ID, absent=[1]))
        expected = {"game": game, "update": update, "pack 0": packs[0], "pack 2": packs[2]}
        self.assertEqual(self.run_title(), {name: summary(files) for name, files in expected.items()})

        mod = self.data / "mods" / f"{PROGRAM_ID:016X}"
        laid_over = {"text/en.txt": b"Howdy" * 5000, "extra/added.txt": b"added"}
        for path, contents in laid_over.items():
            self.put(mod / "romfs" / path, contents)
        patched = game["levels/noise.bin"][:9000] + b"quiet" + game["levels/noise.bin"][9000:]
        self.put(mod / "romfs_ext/levels/noise.bin.bps", titlekit.make_bps(game["levels/noise.bin"], patched))
        self.put(mod / "romfs_ext/readme.txt.stub", b"")
        del game["readme.txt"]
        expected |= {"game": game | laid_over | {"levels/noise.bin": patched}, "update": update | laid_over}
        self.assertEqual(self.run_title(), {name: summary(files) for name, files in expected.items()})

    def test_the_kit_reads_the_consoles_own_archives(self):
        self.run_title()
        word = "\ufeffqzxqzxqzxqzx\n".encode("utf-16-le")
        words = {"/badwordlist_ver.txt": bytes(8)} | {f"/{index}.txt": word for index in range(16)}
        self.assertEqual(self.system_archive("words"), words)
        self.assertEqual(self.system_archive("miis"), {"/CFL_Res.dat": bytes(4096)})

        regions = {path: expand(packed) for path, packed in self.system_archive("regions").items()}
        names = "United States".encode("utf-16-le").ljust(128, b"\0") * 16
        self.assertEqual(len(regions), 12)
        self.assertEqual(regions["/US/country_LZ.bin"], struct.pack("<4I2048s48x", 1, 49 << 24, 1, 0, names) * 2 + bytes(20))
        passes = (struct.pack("<II2048s20x", number, 49 << 24, names) for number in range(2))
        self.assertEqual(regions["/US/49_LZ.bin"], b"".join(passes) + bytes(20))

    def test_the_first_mii_resources_that_are_not_empty_are_served(self):
        self.put("sysdata/CFL_Res.dat", b"")
        for place in (self.data / "CFL_Res.dat", self.data / "sysdata/CFL_Res.dat", "CFL_Res.dat"):
            contents = str(place).encode().ljust(300)
            self.put(place, contents)
            self.run_title()
            self.assertEqual(self.system_archive("miis"), {"/CFL_Res.dat": contents})
