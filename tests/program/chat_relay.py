"""A chat relay on 127.0.0.1, which prints its port and then every line that it hears.

    python3 chat_relay.py [port]
"""

import asyncio
import sys
import time

members, history = set(), []


def tell(listeners, line: str):
    for listener in listeners:
        listener.write(f"{line}\n".encode())


async def serve(reader, writer):
    sender = ""
    try:
        async for line in reader:
            print(line.decode(), end="", flush=True)
            command, _, rest = line.decode().rstrip("\n").partition(" ")
            if command == "CHAT_SUB":
                sender = " ".join(reversed(rest.split()))
                tell(members, f"USERS {len(members) + 1}")
                members.add(writer)
                tell([writer], "\n".join([f"OK {len(members)}", *history, "HIST_END"]))
            elif command == "SAY":
                history.append(f"MSG {time.strftime('%H:%M')} {sender} {rest}")
                tell(members, history[-1])
            else:
                tell([writer], "PONG" if command == "PING" else "ERR UNKNOWN_CMD")
    finally:
        members.discard(writer)
        tell(members, f"USERS {len(members)}")


async def main(port="0"):
    server = await asyncio.start_server(serve, "127.0.0.1", int(port))
    print(server.sockets[0].getsockname()[1], flush=True)
    await server.serve_forever()


if __name__ == "__main__":
    asyncio.run(main(*sys.argv[1:]))
