"""Two real programs chat through a relay, which goes away and comes back."""

import subprocess
import sys
from pathlib import Path

from morvek_case import TITLES
from window_case import WindowCase

ONLINE, OFFLINE, YELLOW = 0x10E898, 0xFF4C68, 0xFFD60A
# In a window of 400 x 480.
STATUS_DOT, SEND_BUTTON = (25, 457), (305, 446)


class Player(WindowCase):
    def enter(self, nickname: str, port: str):
        self.start_display()
        self.start("--mute", "--renderer", "gl", TITLES / "marks.cxi",
                   YRB_CHAT_RELAY=f"127.0.0.1:{port}", YRB_CHAT_NICK=nickname)
        self.expect("[guest] ready")
        self.find_window("Morvek - marks")

    def say(self, text: str):
        self.tool("xdotool", "key", "F7")
        self.expect_picture({SEND_BUTTON: YELLOW})
        self.tool("xdotool", "type", text + "\r")

    def close_panel(self):
        self.tool("xdotool", "key", "Escape")

    def has_unread(self) -> bool:
        """Whether the pill's text is yellow."""
        seen = self.pixels([(x, y) for x in range(32, 120) for y in range(450, 464)]).values()
        return any(color >> 16 > 200 and color & 0xFF < 40 for color in seen)


class ChatTest(WindowCase):
    def start_relay(self, port: str = "0") -> str:
        self.relay = self.spawn([sys.executable, Path(__file__).with_name("chat_relay.py"), port],
                                stdout=subprocess.PIPE)
        return self.relay.stdout.readline().strip()

    def heard(self) -> str:
        return next(line.strip() for line in self.relay.stdout if line != "PING\n")

    def player(self, nickname: str, port: str) -> Player:
        player = Player()
        player.setUp()
        self.addCleanup(player.doCleanups)
        player.enter(nickname, port)
        return player

    def tell(self, speaker: Player, listener: Player, text: str):
        for player in speaker, listener:
            player.expect_picture({STATUS_DOT: ONLINE})
        self.assertFalse(listener.has_unread())
        speaker.say(text)
        self.assertEqual(self.heard(), f"SAY {text}")
        listener.eventually(listener.has_unread, True)
        speaker.close_panel()

    def test_two_players_chat_before_and_after_the_relay_is_killed(self):
        port = self.start_relay()
        ada, bob = self.player("Ada", port), self.player("Bob B", port)
        subscriptions = {"CHAT_SUB Ada YRB", "CHAT_SUB Bob_B YRB"}
        for player in ada, bob:
            player.expect_picture({STATUS_DOT: ONLINE})
        self.assertEqual({self.heard(), self.heard()}, subscriptions)
        self.tell(ada, bob, "salut, tu joues ?")

        self.relay.kill()
        self.relay.wait()
        for player in ada, bob:
            player.expect_picture({STATUS_DOT: OFFLINE})
        self.start_relay(port)
        for player in ada, bob:
            player.expect_picture({STATUS_DOT: ONLINE})
        self.assertEqual({self.heard(), self.heard()}, subscriptions)
        self.tell(bob, ada, "oui, me revoici")
        for player in ada, bob:
            player.quit()
