"""Cheats in the real program, on the title `score`."""

import operator
import os
import random
import re
import subprocess
import zlib

from morvek_case import BUILD, TITLES, MorvekCase

PROGRAM_ID = 0x000400000F000000 | (zlib.crc32(b"score") & 0xFFFF) << 8
LIVES, FIELD, FIELD_SIZE, FIRST_MAPPED = 0x200004, 0x200008, 0x4000, 0x100000
WORD = 0xFFFFFFFF
TESTS = [operator.lt, operator.gt, operator.eq, operator.ne]


class Strayed(Exception):
    """The cheat reaches memory of which the model knows nothing."""


def run_model(lines: list[tuple[int, int]], field: bytearray):
    def place(address, size):
        address = (address + offset) & WORD
        if address + size <= FIRST_MAPPED:
            return None
        if not FIELD <= address <= FIELD + FIELD_SIZE - size:
            raise Strayed
        return slice(address - FIELD, address - FIELD + size)

    def read(address, size):
        return int.from_bytes(field[at], "little") if (at := place(address, size)) else 0

    def write(address, size, value):
        if at := place(address, size):
            field[at] = value.to_bytes(4, "little")[:size]

    offset = data = passes = start = skipping = index = steps = 0
    looping = False
    while index < len(lines):
        if (steps := steps + 1) > 5000:
            raise Strayed
        word, y = lines[index]
        index += 1
        x, kind = word & 0x0FFFFFFF, word >> 24 if word >> 28 == 0xD else word >> 28
        if kind == 0xE:
            count = -(-y // 8)
            if y > 4096:
                raise Strayed
            payload = b"".join(w.to_bytes(4, "little") for line in lines[index:index + count] for w in line)
            for i, byte in enumerate(b"" if skipping else payload.ljust(y, b"\0")[:y]):
                write(x + i, 1, byte)
            index += count
        elif kind == 0xD2:
            skipping = 0
            if looping:
                index = start
            else:
                offset = data = passes = start = 0
        elif skipping:
            skipping += (3 <= kind <= 0xA or kind == 0xDD) - (kind == 0xD0)
        elif kind <= 2:
            write(x, 4 >> kind, y)
        elif kind <= 6:
            skipping = int(not TESTS[kind - 3](read(x, 4), y))
        elif kind <= 0xA:
            skipping = int(not TESTS[kind - 7](read(x, 2) & ~(y >> 16), y & 0xFFFF))
        elif kind == 0xB:
            offset = read(x, 4)
        elif kind == 0xC:
            start, looping, passes = index - 1, passes < y, passes + 1
        elif kind == 0xD1:
            index, passes = (start, passes) if looping else (index, 0)
        elif kind in (0xD3, 0xDC):
            offset = y + (offset if kind == 0xDC else 0) & WORD
        elif kind in (0xD4, 0xD5):
            data = y + (data if kind == 0xD4 else 0) & WORD
        elif 0xD6 <= kind <= 0xD8:
            write(y, 4 >> kind - 0xD6, data)
            offset = offset + (4 >> kind - 0xD6) & WORD
        elif 0xD9 <= kind <= 0xDB:
            data = read(y, 4 >> kind - 0xD9)
        elif kind == 0xDD:
            skipping = int(y != 0)  # no button is held


def random_line(dice: random.Random, home: int) -> tuple[int, int]:
    kind = dice.choice([*range(0xD), 0xE, 0xF, *range(0xD0, 0xE0), 0, 0, 0xD0, 0xD0, 0xD0, 0xD2, 0xD6])
    address = dice.choice([home + dice.randrange(12), home + 4 * dice.randrange(3), home, 0x40])
    small = dice.randrange(4)
    value = dice.choice([small, small, dice.getrandbits(32), dice.getrandbits(16) << 16 | small])
    if kind < 0xD0:
        return kind << 28 | address, {0xC: small, 0xE: dice.randrange(20)}.get(kind, value)
    return kind << 24, address if 0xD6 <= kind <= 0xDB else small if kind in (0xD3, 0xDC, 0xDD) else value


class Cheats(MorvekCase):
    def play(self, cheats: list[list[tuple[int, int]]], *arguments, **variables) -> str:
        text = "".join("[Test]\n*verev_enabled\n" + "".join(f"{a:08X} {b:08X}\n" for a, b in lines) for lines in cheats)
        self.put(self.data / "cheats" / f"{PROGRAM_ID:016X}.txt", text.encode())
        return self.morvek(TITLES / "score.cxi", "--headless", 12, *arguments, **variables).stderr

    def test_random_cheats_leave_memory_as_the_model_does(self):
        dice, field, cheats = random.Random(1), bytearray(FIELD_SIZE), []
        while len(cheats) < 500:
            lines, trial = [random_line(dice, FIELD + 32 * len(cheats)) for _ in range(40)], field.copy()
            try:
                run_model(lines, trial)
            except Strayed:
                continue
            field = trial
            cheats.append(lines)

        self.assertGreater(FIELD_SIZE - field.count(0), 1000)
        printed = self.play(cheats)
        expected = {i: int.from_bytes(field[4 * i:4 * i + 4], "little") for i in range(FIELD_SIZE // 4)}
        self.assertEqual({int(i): int(word, 16) for i, word in re.findall(r"field (\d+) (\w+)", printed)},
                         {i: word for i, word in expected.items() if word})

    def test_a_cheat_freezes_a_counter_while_a_button_is_held(self):
        recording = self.put("run.txt", b"clock 0\n0 1 0 0 -1 -1\n8 0 0 0 -1 -1\n")
        printed = self.play([[(0xDD000000, 1), (LIVES, 50)]], MORVEK_REPLAY=str(recording))
        self.assertEqual(re.findall(r"lives (\d+)", printed), ["49", "49", "49", "49", "48"])

    def test_a_patched_instruction_changes_what_native_code_does(self):
        environment = {**os.environ, "APPDATA": self.data.parent, "LOCALAPPDATA": self.folder / "cache", "CC": ""}
        subprocess.run([BUILD / "bin" / "tolvane", "build", TITLES / "score.cxi"], env=environment, check=True,
                       stdout=subprocess.DEVNULL)
        symbols = subprocess.check_output(["arm-none-eabi-nm", TITLES / "score.elf"], text=True)
        coin_worth = int(re.search(r"(\w+) T coin_worth", symbols)[1], 16)
        mov_r0_99 = 0xE3A00063

        printed = self.play([[(0x30000000 | LIVES, 99), (coin_worth, mov_r0_99)]], MORVEK_LOG="info")
        self.assertIn("running recompiled code from", printed)
        self.assertEqual(re.findall(r"worth (\d+)", printed), ["7", "7", "99", "99", "99"])
        self.assertEqual(printed.count("cheats changed the game's code, 1 functions run in the interpreter"), 1)

    def test_a_replay_that_cannot_be_read_stops_the_boot(self):
        recording = self.put("run.txt", b"clock 0\nnonsense\n")
        run = self.morvek(TITLES / "score.cxi", "--headless", 1, code=1, MORVEK_REPLAY=str(recording))
        self.assertIn(f"could not read {recording}, bad recording, nonsense", run.stderr)
