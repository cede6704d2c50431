"""The player quits while every kind of background work is under way."""

import fcntl
import os
import re
import subprocess
import sys
from pathlib import Path

from menu_case import MenuCase
from morvek_case import TITLES
from room_peer import Line

# This compiler says that it has begun, and never ends. It holds a lock for as long as it lives.
ENDLESS_COMPILER = """#!/bin/sh
case " $* " in *" -c "*) exec flock --shared "{0}/alive" sh -c ': >"{0}/begun"; exec flock "{0}/gate" true';; esac
exec gcc "$@"
"""


class Quit(MenuCase):
    def lock(self, name: str, flags: int = 0) -> bool:
        file = self.enterContext(open(self.folder / name, "w"))
        try:
            fcntl.flock(file, fcntl.LOCK_EX | flags)
            return True
        except BlockingIOError:
            file.close()
            return False

    def test_nothing_is_waited_for_and_nothing_is_left_behind(self):
        self.lock("gate")
        compiler = self.put("cc", ENDLESS_COMPILER.format(self.folder).encode())
        compiler.chmod(0o755)
        self.put("games/coins.cxi", (TITLES / "coins.cxi").read_bytes())
        self.put(self.settings, f"games = '{self.folder / 'games'}'\n".encode())
        relay = self.spawn([sys.executable, Path(__file__).with_name("chat_relay.py")], stdout=subprocess.PIPE)
        self.start_display()
        self.start("--mute", CC=str(compiler), PATH=os.environ["PATH"], MORVEK_LOG="info,morvek::library=debug",
                   YRB_CHAT_RELAY=f"127.0.0.1:{relay.stdout.readline().strip()}", YRB_UDS_MODE="host",
                   YRB_UDS_PORT="0")
        self.expect("open on port")
        self.find_window("^Morvek$")

        self.assertIn("CHAT_SUB", relay.stdout.readline())
        guest = Line.to_room(int(re.search(r"open on port (\d+)", self.log())[1]))
        self.addCleanup(guest.close)
        guest.say("Hello", 1, "Zoe", "")
        guest.hear()
        self.click("Recompile", below="Coins")
        self.eventually((self.folder / "begun").exists, True)
        broken = self.put("broken", b"no title")
        for number in range(20_000):
            os.link(broken, self.folder / "games" / f"{number}.cxi")
        self.click("Refresh")
        self.expect("can't play")

        self.quit()
        self.eventually(lambda: self.lock("alive", fcntl.LOCK_NB), True)
        self.assertNotIn("ERROR", self.log())

    def test_what_never_answers_is_left_behind(self):
        self.start_display()
        self.start("--mute", LD_PRELOAD="deaf.so", YRB_UDS_MODE="join", YRB_UDS_ADDR="somewhere:1")
        self.expect("looking up somewhere")
        self.quit()

    def test_a_slow_disk_gets_the_last_settings(self):
        self.start_display()
        self.start("--mute", TITLES / "coins.cxi", LD_PRELOAD="slow_disk.so")
        self.find_window("Morvek - ")
        self.eventually(self.settings.exists, True)
        # The second one waits for the first.
        for _ in range(2):
            self.press("F9")
            self.expect("the disk is busy")
        self.quit()
        self.assertIn('layout = "large_top"', self.settings.read_text())
