"""A second implementation of the room's protocol and of the wireless messages, which shares nothing with the
program's: what somebody else's copy would say. Messages are tuples that begin with their kind's name."""

import hashlib
import io
import socket
import struct

EVERYBODY = b"\xff" * 6
PATIENCE = 120

# The fields of each kind, in the order of their tags. A list stands for a counted sequence of that record.
TO_ROOM = {"Hello": ("number", "text", "text"), "Playing": ("text",), "Send": ("mac", "bytes")}
FROM_ROOM = {"Welcome": ("mac", "text"), "Refused": ("text",), "Members": (["text", "mac", "text"],),
             "Packet": ("mac", "bytes")}
PEERS = ["number", "mac", "bytes"]
WIRELESS = {
    "Beacon": ("byte", "bytes"),
    "Join": ("number", "byte", "bytes", "bytes"),
    "Welcome": ("number", "bytes", PEERS),
    "Refused": (),
    "Peers": (PEERS,),
    "Leave": (),
    "Data": ("number", "byte", "number", "number", "bytes"),
    "DlpOffer": ("number", "bytes", "number", "byte", "byte", "byte"),
    "DlpJoin": ("bytes",),
    "DlpTaken": ("number",),
    "DlpRefused": (),
    "DlpStart": (),
    "DlpNeed": ("byte",),
    "DlpPiece": ("number", "number", "bytes"),
    "DlpReady": (),
    "DlpBegin": ("bytes",),
    "DlpLeave": (),
}


def pack(form, value) -> bytes:
    match form:
        case "number":
            return bytes([value]) if value < 0x80 else bytes([value & 0x7F | 0x80]) + pack(form, value >> 7)
        case "byte":
            return bytes([value])
        case "mac":
            return value
        case "bytes":
            return pack("number", len(value)) + value
        case "text":
            return pack("bytes", value.encode())
    return pack("number", len(value)) + b"".join(b"".join(map(pack, form, record)) for record in value)


def unpack(form, stream):
    match form:
        case "number":
            low = unpack("byte", stream)
            return low if low < 0x80 else low & 0x7F | unpack(form, stream) << 7
        case "byte":
            return stream.read(1)[0]
        case "mac":
            return stream.read(6)
        case "bytes":
            return stream.read(unpack("number", stream))
        case "text":
            return unpack("bytes", stream).decode()
    return [tuple(unpack(field, stream) for field in form) for _ in range(unpack("number", stream))]


def encode(family: dict, kind: str, *values) -> bytes:
    return bytes([list(family).index(kind)]) + b"".join(map(pack, family[kind], values))


def decode(family: dict, body: bytes) -> tuple:
    """Also insists that nothing is left over and that every number has its shortest form."""
    stream = io.BytesIO(body)
    kind = list(family)[unpack("number", stream)]
    message = (kind, *(unpack(form, stream) for form in family[kind]))
    assert encode(family, *message) == body, body
    return message


class Line:
    """One end of a connection between a room and a member."""

    def __init__(self, connection: socket.socket, says: dict, hears: dict):
        connection.settimeout(PATIENCE)
        self.connection, self.says, self.hears = connection, says, hears
        self.carries_out, self.carries_in = ("Send", "Packet") if says is TO_ROOM else ("Packet", "Send")

    @classmethod
    def to_room(cls, port: int):
        return cls(socket.create_connection(("127.0.0.1", port)), TO_ROOM, FROM_ROOM)

    @classmethod
    def to_member(cls, listener: socket.socket):
        listener.settimeout(PATIENCE)
        return cls(listener.accept()[0], FROM_ROOM, TO_ROOM)

    def close(self):
        self.connection.close()

    def say(self, *message):
        body = encode(self.says, *message)
        self.connection.sendall(struct.pack("<I", len(body)) + body)

    def hear(self) -> tuple:
        (size,) = struct.unpack("<I", self._read(4))
        return decode(self.hears, self._read(size))

    def _read(self, size: int) -> bytes:
        data = b""
        while len(data) < size:
            data += (piece := self.connection.recv(size - len(data)))
            if not piece:
                raise EOFError("the other side hung up")
        return data

    def transmit(self, mac: bytes, *message):
        """A member sends the message to the station `mac`; a room passes it on as if it came from there."""
        self.say(self.carries_out, mac, encode(WIRELESS, *message))

    def await_wireless(self, kind: str) -> tuple:
        """The station, and the fields of the next wireless message of that kind."""
        for _ in range(20_000):
            outer, *fields = self.hear()
            if outer == self.carries_in and (message := decode(WIRELESS, fields[1]))[0] == kind:
                return (fields[0], *message[1:])
        raise TimeoutError(f"no {kind} came")


def node_record(console_id: int, name: str) -> bytes:
    return struct.pack("<Q32s", console_id, name.encode("utf-16-le"))


def make_beacon(network: bytes, nodes: dict[int, bytes]) -> bytes:
    def vendor(data: bytes) -> bytes:
        return bytes([221, len(data)]) + data

    data = network[0x3F : 0x40 + network[0x3F]]
    digest = hashlib.sha1(network[0x0C:0x2B] + bytes(20) + data).digest()
    blob = struct.pack(">16xH", sum(1 << node - 1 for node in nodes))
    for node in range(1, network[0x1D] + 1):
        blob += struct.pack(">Q11H", *struct.unpack_from("<Q10H", nodes[node]), node) if node in nodes else bytes(30)
    frame = struct.pack("<QHH2B8x", 900_000_000, 100, 0x0431, 0, 8) + vendor(b"\x00\x1f\x32\x14\x0a\x00\x00")
    frame += vendor(network[0x0C:0x2B] + digest + data) + vendor(b"\x00\x1f\x32\x18" + blob[:250])
    return frame + (vendor(b"\x00\x1f\x32\x19" + blob[250:]) if blob[250:] else b"")
