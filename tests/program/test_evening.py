"""One evening's play through the real window, as a new user would spend it, with the title `coins`.

With WINDOWS_BUILD_DIR set to a finished Windows build, a shorter one is spent with that, under Wine."""

import fcntl
import os
import socket
import subprocess
import unittest
from pathlib import Path

from menu_case import GAME_TOP, MenuCase
from morvek_case import TITLES
from window_case import PATIENCE

YELLOW = 0xFFFF00
NINE_COINS = "00200000 00000009"
# This compiler does not finish a file until the test lets it go on.
SLOW_COMPILER = '#!/bin/sh\ngcc "$@" || exit\ncase " $* " in *" -c "*) flock "{gate}" true;; esac\n'


class Player(MenuCase):
    def arrive(self, **variables):
        self.start_display()
        self.start("--mute", "--rasterizer", "hardware", **variables)
        self.find_window("^Morvek$")

    def fill_library(self, folder: str):
        for name in "coins.cxi", "cube.cxi":
            self.put(f"games/{name}", (TITLES / name).read_bytes())
        self.put(self.settings, f"games = '{folder}'\n".encode())

    def expect_setting(self, line: str):
        self.eventually(lambda: line in self.settings.read_text().splitlines(), True)

    def play(self, game: str, resolution: int):
        self.click("Play", below=game)
        self.expect(f" at {resolution}x, shown straight from the GPU")

    def expect_coins(self, count: int):
        self.expect_picture({(20 + 40 * place, GAME_TOP + 20): YELLOW if place < count else 0 for place in range(10)})

    def earn_coin(self, key: str, total: int):
        self.tool("xdotool", "keydown", key)
        self.expect_coins(total)
        self.do(f"keyup {key}", f"[guest] {total} coins")

    def choose_in_menu(self, button: str):
        self.press("Escape")
        self.click(button, below="Resume")

    def change_resolution_and_key_of_a(self):
        self.choose_in_menu("Settings")
        self.fill_in("Resolution", "2\r")
        self.expect_setting("resolution = 2")
        self.click_at(310, self.find("Controls")[1] + 28)
        self.wait_for("press a")
        self.press("p")
        self.expect_setting('a = "KeyP"')
        self.close("Settings")
        self.click("Resume")

    def switch_on_a_new_cheat(self):
        self.choose_in_menu("Cheats")
        _, buttons = self.find("Reload")
        self.type_at(200, buttons - 60, NINE_COINS)
        self.click_at(95, buttons)
        self.switch_cheat("on")

    def switch_cheat(self, way: str):
        self.click("Cheat 1")
        self.expect(f"cheat Cheat 1 {way}")
        self.close("Cheats")
        self.click("Resume")

    def free_port(self) -> int:
        """A port that nobody else is given while the test lasts."""
        holder = self.enterContext(socket.socket())
        holder.setsockopt(socket.SOL_SOCKET, socket.SO_REUSEADDR, 1)
        holder.bind(("127.0.0.1", 0))
        return holder.getsockname()[1]

    def host_a_friend(self) -> "Player":
        port = self.free_port()
        self.choose_in_menu("Multiplayer")
        self.fill_in("Port", f"{port}\r", x=220)
        self.expect_setting(f"room_port = {port}")
        self.click("Open", below="Port")
        self.expect(f"open on port {port}")

        friend = Player()
        friend.setUp()
        self.addCleanup(friend.doCleanups)
        friend.arrive()
        friend.click("Multiplayer")
        friend.fill_in("Nickname", "Bonnie")
        friend.expect_setting('nickname = "Bonnie"')
        friend.fill_in("Address", f"127.0.0.1:{port}")
        friend.expect_setting(f'room_address = "127.0.0.1:{port}"')
        friend.click("Join", below="Address")
        friend.wait_for("playing Coins")
        self.wait_for("Bonnie")
        self.close("Multiplayer")
        return friend

    def end_with_another_game(self):
        self.click("Back to the library")
        self.play("Cube", resolution=2)
        self.eventually(lambda: len(set(self.pixels([(x, GAME_TOP + 120) for x in range(400)]).values())) > 20, True)
        self.choose_in_menu("Quit")
        self.assertEqual(self.program.wait(PATIENCE), 0)
        self.assertNotRegex(self.log(), "ERROR|the GPU could not")
        self.assertNotIn("Validation", (self.folder / "output").read_text())


class OnLinux(Player):
    def test_an_evening(self):
        gate = self.enterContext(open(self.folder / "gate", "w"))
        fcntl.flock(gate, fcntl.LOCK_EX)
        compiler = self.put("cc", SLOW_COMPILER.format(gate=gate.name).encode())
        compiler.chmod(0o755)
        self.fill_library(str(self.folder / "games"))
        self.arrive(CC=str(compiler), PATH=os.environ["PATH"])

        self.play("Coins", resolution=3)
        self.expect_coins(1)
        self.earn_coin("x", 2)
        self.change_resolution_and_key_of_a()
        self.expect_coins(2)
        self.earn_coin("p", 3)
        self.do("key F5", "saved the state to ")

        self.choose_in_menu("Back to the library")
        self.click("Recompile", below="Coins")
        self.play("Coins", resolution=2)
        self.expect_coins(1)
        self.earn_coin("p", 2)
        gate.close()
        # The compiler runs at a low priority, and a busy machine leaves it little.
        self.expect(" from here on, ", patience=3 * PATIENCE)
        self.click_at(330, self.find("is recompiled")[1] + 34)
        self.expect_gone("is recompiled")
        self.earn_coin("p", 3)

        self.switch_on_a_new_cheat()
        self.expect_coins(9)
        # The cheat is switched off again, or it would fill the purse of the state too.
        self.choose_in_menu("Cheats")
        self.switch_cheat("off")
        self.expect_coins(9)
        self.do("key F8", "loaded the state from ")
        self.expect_coins(3)
        self.earn_coin("p", 4)

        friend = self.host_a_friend()
        self.end_with_another_game()
        friend.quit()


@unittest.skipUnless("WINDOWS_BUILD_DIR" in os.environ, "needs a Windows build")
class UnderWine(Player):
    def test_a_short_evening(self):
        # A Windows of its own, as new as its user.
        wine = {"WINEPREFIX": str(self.folder / "wine"), "WINEDEBUG": "-all", "PATH": os.environ["PATH"],
                "USER": "player", "HOME": str(self.folder)}
        self.addCleanup(subprocess.run, ["wineserver", "--wait"], env=wine)
        self.addCleanup(subprocess.run, ["wineserver", "--kill"], env=wine)
        subprocess.run(["wineboot", "--init"], env=wine, check=True, stderr=subprocess.DEVNULL)
        subprocess.run(["wineserver", "--wait"], env=wine, check=True)
        (roaming,) = self.folder.glob("wine/drive_c/users/*/AppData/Roaming")
        self.data = roaming / "morvek"
        self.settings = self.data / "settings.toml"
        self.command = ["wine", Path(os.environ["WINDOWS_BUILD_DIR"]).resolve() / "bin" / "morvek.exe"]
        self.fill_library(f"Z:{self.folder / 'games'}".replace("/", "\\"))
        self.arrive(**wine)

        self.play("Coins", resolution=3)
        self.expect_coins(1)
        self.change_resolution_and_key_of_a()
        self.expect_coins(1)
        self.earn_coin("p", 2)
        self.do("key F5", "saved the state to ")
        self.earn_coin("p", 3)
        self.do("key F8", "loaded the state from ")
        self.expect_coins(2)
        friend = self.host_a_friend()
        self.end_with_another_game()
        friend.quit()
        self.start_by_a_double_click(wine)

    def start_by_a_double_click(self, wine: dict):
        """No console may open, which would be a second window with the name of the program's file."""
        self.command[1:1] = ["start", "/wait", "/unix"]
        self.start("--mute", **wine)
        self.find_window("^Morvek$")
        self.assertEqual(self.tool("xdotool", "search", "--onlyvisible", "--name", ".").split(), [self.window])
        self.press("alt+F4")
        self.assertEqual(self.program.wait(PATIENCE), 0)
