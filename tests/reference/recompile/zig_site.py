"""A download site on 127.0.0.1 with good and bad mirrors, for toolchains whose zig.exe hands over to gcc.

Into the current folder go the archives, the certificate that it shows, and last of all "port". It serves the
mirror list that a test has put there as "mirrors.txt".
"""

import contextlib
import http.server
import io
import shutil
import ssl
import subprocess
import tarfile
import time
from pathlib import Path

ZIG = f'#!/bin/sh\nshift\nPATH={Path(shutil.which("gcc")).parent} exec gcc "$@"\n'.encode()


def pack(name: str, mode: str, files: dict[str, bytes]):
    with tarfile.open(name, mode) as archive:
        for path, contents in files.items():
            entry = tarfile.TarInfo(path)
            entry.size, entry.mode = len(contents), 0o755
            archive.addfile(entry, io.BytesIO(contents))


class Site(http.server.BaseHTTPRequestHandler):
    def do_GET(self):
        _, place, *_, name = self.path.split("/")
        file = Path("mirrors.txt" if name == "community-mirrors.txt" else name)
        if place == "missing" or not file.exists():
            return self.send_error(404)
        self.send_response(200)
        self.end_headers()
        body = file.read_bytes()
        with contextlib.suppress(OSError):
            if place == "endless" or body == b"endless":
                for _ in range(60_000):
                    self.wfile.write(bytes(16384))
                    time.sleep(0.001)
            elif place == "stalling":
                self.wfile.write(body[: len(body) // 2])
                time.sleep(120)
            else:
                self.wfile.write({"short": b"sorry", "forged": body[::-1]}.get(place, body))
            self.connection.unwrap()

    def log_message(self, *_):
        pass


pack("zig.tar", "w", {"a-file": bytes(100_000), "zig-any/zig.exe": ZIG})
pack("zig.tar.xz", "w:xz", {"zig-any/zig.exe": ZIG})
pack("flat.tar", "w", {"zig.exe": ZIG})
pack("hollow.tar", "w", {"zig-any/README": b""})
Path("junk.tar").write_bytes(b"no archive" * 200)

subprocess.run("openssl req -x509 -newkey ec -pkeyopt ec_paramgen_curve:prime256v1 -nodes -subj /CN=127.0.0.1 "
               "-addext subjectAltName=IP:127.0.0.1 -keyout key.pem -out certificate.pem".split(), check=True)
Path("wgetrc").write_text(f"ca_certificate = {Path.cwd()}/certificate.pem\n")
tls = ssl.SSLContext(ssl.PROTOCOL_TLS_SERVER)
tls.load_cert_chain("certificate.pem", "key.pem")
server = http.server.ThreadingHTTPServer(("127.0.0.1", 0), Site)
server.socket = tls.wrap_socket(server.socket, server_side=True)
Path("port").write_text(f"{server.server_port}\n")
server.serve_forever()
