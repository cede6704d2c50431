"""Works the real program's menus as a player does: reads the screen, and clicks on the words that it finds."""

import csv
import io
import itertools
import os
import re
import struct
import subprocess
import time
from pathlib import Path

from PIL import Image, ImageOps
from window_case import ACCENT, PATIENCE, WindowCase

# So tall that no menu has to be scrolled. The game stands in the middle.
WIDTH, HEIGHT = 400, 1440
GAME_TOP = (HEIGHT - 480) // 2
# The reader is made for print, whose letters are larger.
ENLARGEMENT = 3
# Letters of a window that lies dimmed behind another have less red than this.
DIM = 100


def letters(text: str) -> str:
    return re.sub(r"\W", "", text).lower()


def read_words(picture: Image.Image) -> list[tuple[str, int, int]]:
    """The bright words and their middles, in reading order."""
    red = picture.getchannel("R")
    _, top, _, bottom = red.point(lambda value: value > DIM + 50).getbbox() or (0, 0, 0, 0)
    top, bottom = top - 10, bottom + 10
    large = red.crop((0, top, WIDTH, bottom)).resize((WIDTH * ENLARGEMENT, (bottom - top) * ENLARGEMENT), Image.BICUBIC)
    page = io.BytesIO()
    ImageOps.invert(large.point(lambda value: min(max(value - DIM, 0) * 3, 255))).save(page, "PPM")
    table = subprocess.run(["tesseract", "-", "-", "--psm", "11", "-c", "tessedit_do_invert=0", "tsv"],
                           input=page.getvalue(), env={**os.environ, "OMP_THREAD_LIMIT": "1"}, capture_output=True,
                           check=True).stdout.decode()
    return [(letters(row["text"]), (int(row["left"]) + int(row["width"]) // 2) // ENLARGEMENT,
             top + (int(row["top"]) + int(row["height"]) // 2) // ENLARGEMENT)
            for row in csv.DictReader(io.StringIO(table), delimiter="\t", quoting=csv.QUOTE_NONE)
            if letters(row["text"] or "")]


def highest(words: list[tuple[str, int, int]], text: str, under: int) -> tuple[int, int] | None:
    wanted = [letters(word) for word in text.split()]
    places = [(x, y) for index, (_, x, y) in enumerate(words)
              if y > under and [word for word, _, _ in words[index:index + len(wanted)]] == wanted]
    return min(places, key=lambda place: place[1], default=None)


class MenuCase(WindowCase):
    """With MORVEK_TEST_PICTURES set to a folder, every screen that is searched is kept there."""

    display_size = f"{WIDTH + 20}x{HEIGHT}"
    numbers = itertools.count()
    last_read = None, []

    def find_window(self, title: str):
        super().find_window(title)
        self.tool("xdotool", "windowsize", self.window, WIDTH, HEIGHT, "mousemove", WIDTH + 10, 0)

    def screen(self) -> Image.Image:
        """What the window shows, without the chat's pill at the bottom."""
        dump = (self.folder / "Xvfb_screen0").read_bytes()
        header = struct.unpack_from(">25I", dump)
        return Image.frombytes("RGB", (WIDTH, HEIGHT - 40), dump[header[0] + 12 * header[19]:], "raw", "BGRX",
                               header[12])

    def place_of(self, text: str, below: str | None = None) -> tuple[int, int] | None:
        """The first word of the highest such text, or of the highest under the text `below`."""
        if (picture := self.screen()) != self.last_read[0]:
            self.last_read = picture, read_words(picture)
        words = self.last_read[1]
        above = highest(words, below, 0) if below else (0, 0)
        return above and highest(words, text, above[1])

    def wait_for(self, text: str, below: str | None = None) -> tuple[int, int]:
        deadline = time.monotonic() + PATIENCE
        while time.monotonic() < deadline and self.program.poll() is None:
            if place := self.place_of(text, below):
                return place
            time.sleep(0.05)
        self.keep_picture(f"no {text}")
        self.fail(f"the screen does not show {text!r}, only {self.last_read[1]}\n{self.log()}")

    def find(self, text: str, below: str | None = None) -> tuple[int, int]:
        """Waits until the text has come to rest."""
        before = None
        while (place := self.wait_for(text, below)) != before:
            before = place
            self.let_frames_pass()
        self.keep_picture(text)
        return place

    def expect_gone(self, text: str):
        self.eventually(lambda: self.place_of(text), None)

    def keep_picture(self, name: str):
        if folder := os.environ.get("MORVEK_TEST_PICTURES"):
            self.screen().save(Path(folder) / f"{next(self.numbers):02} {name}.png")

    def click_at(self, x: int, y: int):
        """Also moves the pointer out of the way afterwards, since it shows in the picture."""
        self.tool("xdotool", "mousemove", x, y, "click", 1, "mousemove", WIDTH - 1, HEIGHT - 1)

    def click(self, text: str, below: str | None = None):
        self.click_at(*self.find(text, below))

    def press(self, *keys: str):
        self.tool("xdotool", "key", *keys)

    def type_at(self, x: int, y: int, text: str):
        """Replaces what the field holds. Letters reach a field only once its ring is lit."""
        self.click_at(x, y)
        self.eventually(lambda: ACCENT in self.pixels([(right, y) for right in range(x, WIDTH)]).values(), True)
        self.tool("xdotool", "key", "ctrl+a", "type", text)

    def fill_in(self, label: str, text: str, x: int = 335):
        self.type_at(x, self.find(label)[1], text)

    def close(self, title: str):
        self.click_at(WIDTH - 22, self.find(title)[1])
