"""embed.py HEADER FILE...: writes the files' bytes, joined, as a C++ constant named after the header.
A compiled shader (.spv) becomes an array of its words, anything else a text."""

import sys
from array import array
from pathlib import Path


def literal(line: bytes) -> str:
    plain = lambda byte: 32 <= byte < 127 and chr(byte) not in '"\\?'
    return '"' + "".join(chr(byte) if plain(byte) else f"\\{byte:03o}" for byte in line) + '"'


def text(name: str, content: bytes) -> str:
    lines = "\n".join(literal(line) for line in content.splitlines(keepends=True) or [b""])
    return f"std::string_view {name}{{\n{lines}, {len(content)}}}"


def words(name: str, content: bytes) -> str:
    return f"std::uint32_t {name}[]{{{', '.join(map(hex, array('I', content)))}}}"


header, *files = map(Path, sys.argv[1:])
content = b"".join(file.read_bytes() for file in files)
constant = (words if files[0].suffix == ".spv" else text)(header.stem, content)
header.parent.mkdir(parents=True, exist_ok=True)
header.write_text(f"""#pragma once
#include <cstdint>
#include <string_view>
namespace embedded {{
inline constexpr {constant};
}}
""")
