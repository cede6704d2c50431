"""wireless_seeds.py FOLDER: writes whole sessions, in the steps of wireless.cpp, for the fuzzer to start from."""

import sys
from pathlib import Path

sys.path.insert(0, str(Path(__file__).resolve().parents[1] / "program"))
from room_peer import FROM_ROOM, WIRELESS, encode  # noqa: E402

FRAME, PACKET, UDS, DLP, WAIT, GUEST_JOINS, KINDS = range(7)
ADDRESS = 0xF0


def step(kind: int, *data: int) -> bytes:
    return bytes([kind, len(data), *data])


def hear(station: int, *message) -> bytes:
    return step(PACKET + KINDS * station, *encode(WIRELESS, *message))


peers = [(1, bytes(6), b"host"), (2, bytes(5) + b"\x09", b"")]
everybody_leaves = step(FRAME, *encode(FROM_ROOM, "Members", [("a", b"\x01" * 6, "b")]))
traffic = [step(UDS, 0x12, 1, 0xFF, 1, 0xFF), hear(0, "Data", 0, 1, 1, 0xFFFF, b"data"), step(UDS, 0x14, 1, 9, 9),
           step(UDS, 0x17, 0, 3, 1, 0, 4, 2, 0, ADDRESS), step(UDS, 0x0D, 2), step(UDS, 0x1A), step(UDS, 0x11, 9)]
sessions = {
    "host": [step(UDS, 0x1D, 0, 0, ADDRESS), hear(0, "Join", 0, 0, b"", b"node"), hear(1, "Join", 0, 1, b"", b""),
             step(UDS, 0x10, 4, 0, ADDRESS), *traffic, step(WAIT + KINDS), step(UDS, 5, 2), hear(1, "Leave")],
    "client": [step(UDS, 0x1E, 1, 0, 0, ADDRESS), hear(0, "Welcome", 2, bytes(70), peers), hear(0, "Peers", peers),
               *traffic, hear(2, "Beacon", 1, b"frame"), step(UDS, 0x0F, 99, 0, 0, 0xFF, 0xFF, *[ADDRESS] * 15)],
    "lender": [step(DLP, 1, 0, 3), step(DLP, 5, 1, 0), hear(0, "DlpJoin", bytes(41)), step(DLP, 9, 2), step(DLP, 7),
               hear(0, "DlpNeed", 1), step(DLP, 13, 2), step(DLP, 12, 2), hear(0, "DlpReady"), step(DLP, 8)],
    "guest": [hear(0, "DlpOffer", 1, b"", 2, 0, 1, 1), step(GUEST_JOINS), hear(0, "DlpTaken", 2), hear(0, "DlpStart"),
              hear(0, "DlpPiece", 0, 2, b"a"), hear(0, "DlpPiece", 1, 2, b"b"), hear(0, "DlpBegin", b"word")],
}
for name, steps in sessions.items():
    Path(sys.argv[1], name).write_bytes(b"".join(steps) + everybody_leaves)
