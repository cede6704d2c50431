"""embed.py HEADER FILE...: writes the files' bytes, joined, as a C++ constant named after the header."""

import sys
from pathlib import Path


def literal(line: bytes) -> str:
    plain = lambda byte: 32 <= byte < 127 and chr(byte) not in '"\\?'
    return '"' + "".join(chr(byte) if plain(byte) else f"\\{byte:03o}" for byte in line) + '"'


header, *files = map(Path, sys.argv[1:])
content = b"".join(file.read_bytes() for file in files)
lines = "\n".join(literal(line) for line in content.splitlines(keepends=True) or [b""])
header.parent.mkdir(parents=True, exist_ok=True)
header.write_text(f"""#pragma once
#include <string_view>
namespace embedded {{
inline constexpr std::string_view {header.stem}{{
{lines}, {len(content)}}};
}}
""")
