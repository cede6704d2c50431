"""Real programs in one room, each in a window on a display of its own, playing the title "markers" with each other
and with the second implementation in room_peer.py."""

import hashlib
import re
import socket
import struct

from morvek_case import TITLES, MorvekCase
from room_peer import EVERYBODY, Line, make_beacon, node_record
from scapy.layers.dot11 import Dot11Beacon, Dot11EltVendorSpecific
from window_case import WindowCase

CARD, GAME, CHILD = (TITLES / "markers" / name for name in ("card.cci", "game.cia", "child.cia"))
# What the title uses.
NETWORK_ID, PASSPHRASE, CHANNEL, EVERY_NODE = int.from_bytes(b"MARK"), b"open door", 1, 0xFFFF
NOBODY, FIRST, SECOND, THIRD = 0x1B1F42, 0xFF5050, 0x50C0FF, 0x60E070
# The keys that the console's buttons are on at first.
KEY_A, KEY_B, KEY_X = "x", "z", "s"
MULTIPLAYER_BUTTON = (270, 54)


def mac(number: int) -> bytes:
    return bytes([0x02, 0x4D, 0x4B, 0, 0, number])


class Player(WindowCase):
    def enter(self, nickname: str, *game, **variables):
        self.put(self.settings, f'nickname = "{nickname}"\n'.encode())
        self.start_display()
        self.start("--mute", "--renderer", "gl", "--rasterizer", "software", *game, YRB_UDS_PASS="secret", **variables)

    def expect_title(self):
        self.expect("the radio is on")
        self.find_window("Morvek - Markers")

    def expect_markers(self, colors: dict):
        self.expect_picture({(40 * column + 20, 40 * row + 20): color for (column, row), color in colors.items()})


class RoomsTest(MorvekCase):
    def player(self, nickname: str, *game, **variables) -> Player:
        player = Player()
        player.setUp()
        self.addCleanup(player.doCleanups)
        player.enter(nickname, *game, **variables)
        return player

    def open_room(self, game) -> tuple[Player, int]:
        """A player who hosts the room and a network, and the room's port."""
        ada = self.player("Ada", game, YRB_UDS_MODE="host", YRB_UDS_PORT="0")
        ada.expect_title()
        ada.do(f"key {KEY_A}", "node 1 stands at 1 2")
        return ada, int(re.search(r"room Ada's room open on port (\d+)", ada.log())[1])

    def test_three_programs_play_together_and_one_is_killed(self):
        ada, port = self.open_room(CARD)
        room = {"YRB_UDS_MODE": "join", "YRB_UDS_ADDR": f"127.0.0.1:{port}"}
        bo = self.player("Bo", CARD, **room)
        bo.expect_title()
        bo.do(f"key {KEY_B}", "node 1 stands at 1 2")
        ada.do("key Up", "node 1 stands at 1 1")
        bo.do("key Right", "node 2 stands at 3 2")
        for player in ada, bo:
            player.expect_markers({(1, 1): FIRST, (3, 2): SECOND, (1, 2): NOBODY, (2, 2): NOBODY})

        cy = self.player("Cy", **room)
        cy.expect("joined the room Ada's room as Cy")
        cy.find_window("Morvek")
        ada.do(f"key {KEY_X}", "offering gave 0")
        cy.let_frames_pass()
        cy.tool("xdotool", "mousemove", *MULTIPLAYER_BUTTON, "click", 1)
        # The offer's button is the only one of its colour at the right.
        cy.eventually(lambda: (cy.find_accent() or (0, 0))[0] > 280, True)
        # The window grows by the offer, and the button moves with it.
        cy.let_frames_pass()
        cy.click_accent()
        cy.expect_title()
        cy.expect("node 3 stands at 3 2")
        self.assertEqual([child.read_bytes() for child in (cy.data / "dlp").iterdir()], [CHILD.read_bytes()])
        cy.do("key Down", "node 3 stands at 3 3")
        for player in ada, bo, cy:
            player.expect_markers({(1, 1): FIRST, (3, 2): SECOND, (3, 3): THIRD})

        bo.program.kill()
        for player in ada, cy:
            player.expect("node 2 went")
            player.expect_markers({(3, 2): NOBODY})
        self.assertNotIn("secret", ada.log() + ada.settings.read_text())
        ada.program.kill()
        cy.expect("the network ended, reason 4")
        cy.quit()

    def check_beacon(self, frame: bytes) -> bytes:
        """Gives the network element."""
        beacon = Dot11Beacon(frame)
        self.assertEqual((beacon.timestamp, beacon.beacon_interval), (900_000_000, 100))
        self.assertLessEqual({"ESS", "privacy"}, set(beacon.cap))
        elements = [layer for layer in beacon.iterpayloads() if isinstance(layer, Dot11EltVendorSpecific)]
        self.assertEqual([(element.oui, element.len) for element in elements],
                         [(0x001F32, size) for size in (7, 52, 254, 12)])
        network = bytes(elements[1])[2:54]
        self.assertEqual(network[31:51], hashlib.sha1(network[:31] + bytes(20) + network[51:]).digest())
        return network

    def test_another_implementation_joins_our_room_our_network_and_our_download(self):
        ada, port = self.open_room(GAME)
        intruder, line = Line.to_room(port), Line.to_room(port)
        self.addCleanup(intruder.close)
        self.addCleanup(line.close)
        intruder.say("Hello", 1, "Eve", "")
        self.assertEqual(intruder.hear(), ("Refused", "the password is wrong"))
        line.say("Hello", 1, "Zoë", "secret")
        self.assertEqual(line.hear(), ("Welcome", mac(2), "Ada's room"))
        self.assertEqual(line.hear(), ("Members", [("Ada", mac(1), "Markers"), ("Zoë", mac(2), "")]))

        host, channel, frame = line.await_wireless("Beacon")
        self.assertEqual((host, channel, self.check_beacon(frame)[12:18]), (mac(1), 11, b"MARK\x01\x08"))
        record = node_record(7, "Python")
        line.transmit(host, "Join", NETWORK_ID, False, PASSPHRASE, record)
        _, node, network, peers = line.await_wireless("Welcome")
        self.assertEqual((node, peers), (2, [(1, host, node_record(0x0123456789ABCDEF, "Card")), (2, mac(2), record)]))
        self.assertEqual(line.await_wireless("Beacon")[2], make_beacon(network, {id: node for id, _, node in peers}))
        self.assertEqual(line.await_wireless("Data"), (host, NETWORK_ID, CHANNEL, 1, EVERY_NODE, bytes([1, 2])))
        ada.expect("node 2 came, Python")
        line.transmit(EVERYBODY, "Data", NETWORK_ID, CHANNEL, 2, EVERY_NODE, bytes([9, 5]))
        ada.expect_markers({(9, 5): SECOND})

        ada.do(f"key {KEY_X}", "offering gave 0")
        _, _, smdh, size, *counts = line.await_wireless("DlpOffer")
        self.assertEqual((smdh[:4], size, counts), (b"SMDH", CHILD.stat().st_size, [0, 7, True]))
        line.transmit(host, "DlpJoin", record)
        self.assertEqual(line.await_wireless("DlpTaken"), (host, 2))
        line.await_wireless("DlpStart")
        line.transmit(host, "DlpNeed", True)
        child = b""
        while len(child) < size:
            _, offset, total, piece = line.await_wireless("DlpPiece")
            self.assertEqual((offset, total), (len(child), size))
            child += piece
        self.assertEqual(child, CHILD.read_bytes())
        line.transmit(host, "DlpReady")
        self.assertEqual(line.await_wireless("DlpBegin"), (host, PASSPHRASE))
        ada.quit()

    def test_we_join_another_implementations_room_and_network(self):
        listener = self.enterContext(socket.create_server(("127.0.0.1", 0)))
        bo = self.player("Bo", CARD, YRB_UDS_MODE="join", YRB_UDS_ADDR=f"localhost:{listener.getsockname()[1]}")
        line = Line.to_member(listener)
        self.addCleanup(line.close)
        self.assertEqual(line.hear(), ("Hello", 1, "Bo", "secret"))
        line.say("Welcome", mac(9), "Elsewhere")
        line.say("Members", [("Zoë", mac(5), ""), ("Bo", mac(9), "")])
        self.assertEqual(line.hear(), ("Playing", "Markers"))
        bo.expect_title()

        network = struct.pack(">6sB5x4s8xIBB", mac(5), 11, b"\x00\x1f\x32\x15", NETWORK_ID, 2, 16).ljust(264, b"\0")
        nodes = {1: node_record(1, "Zoe"), 8: node_record(8, "Across")}

        def ask_to_join() -> bytes:
            line.transmit(mac(5), "Beacon", 11, make_beacon(network, nodes))
            bo.expect("heard of node 8, Across")
            *request, record = line.await_wireless("Join")
            self.assertEqual(request, [mac(5), NETWORK_ID, False, PASSPHRASE])
            return record

        bo.tool("xdotool", "key", KEY_B)
        ask_to_join()
        bo.expect("joining gave C92113FE after 5 s")
        line.transmit(mac(5), "Welcome", 2, network, [(1, mac(5), nodes[1]), (2, mac(9), ask_to_join())])
        bo.expect("joining gave 0 after")
        self.assertEqual(line.await_wireless("Data"), (EVERYBODY, NETWORK_ID, CHANNEL, 2, EVERY_NODE, bytes([2, 2])))
        line.transmit(mac(5), "Data", NETWORK_ID, CHANNEL, 1, 2, bytes([0, 0]))
        bo.expect_markers({(0, 0): FIRST, (2, 2): SECOND})
        line.close()
        bo.expect("the network ended, reason 4")
        bo.quit()
