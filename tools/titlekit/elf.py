"""Reads the sections, symbols and relocations of 32-bit ARM ELF files."""

import struct
from dataclasses import dataclass

from .binary import cut, get, require, text_at

RELOCATABLE, EXECUTABLE = 1, 2
UNDEFINED = 0  # the section of a symbol that another file defines

_MACHINE_ARM = 40
_SYMBOL_TABLE, _NO_BITS, _RELOCATIONS, _UNWIND_INDEX = 2, 8, 9, 0x70000001
_WRITE, _ALLOC, _EXECUTE = 1, 2, 4
_FUNCTION = 2


@dataclass(frozen=True)
class Section:
    index: int
    kind: int
    flags: int
    address: int
    size: int
    link: int
    info: int
    alignment: int
    data: bytes

    @property
    def is_loaded(self) -> bool:
        return bool(self.flags & _ALLOC)

    @property
    def is_code(self) -> bool:
        return bool(self.flags & _EXECUTE)

    @property
    def is_writable(self) -> bool:
        return bool(self.flags & _WRITE)

    @property
    def is_zeroed(self) -> bool:
        return self.kind == _NO_BITS

    @property
    def is_unwind_index(self) -> bool:
        return self.kind == _UNWIND_INDEX


@dataclass(frozen=True)
class Symbol:
    name: str
    value: int  # bit 0 is set for a Thumb function
    section: int
    is_function: bool
    is_public: bool


@dataclass(frozen=True)
class Relocation:
    section: int
    offset: int
    kind: int
    symbol: Symbol


class Elf:
    def __init__(self, data: bytes):
        require(data[:6] == b"\x7fELF\x01\x01", "not a little-endian 32-bit ELF file")
        self.kind, machine = get(data, 0x10, "HH")
        require(machine == _MACHINE_ARM, "not an ARM ELF file")
        self.entry = get(data, 0x18, "I")
        table = get(data, 0x20, "I")
        entry_size, count = get(data, 0x2E, "HH")
        self.sections = [_read_section(data, table + index * entry_size, index) for index in range(count)]
        self.symbols = self._read_symbols()

    def symbol(self, name: str) -> Symbol:
        found = [each for each in self.symbols if each.name == name and each.section != UNDEFINED]
        require(found, f"the ELF file does not define {name}")
        return found[-1]  # global symbols follow the local ones

    def relocations(self) -> list[Relocation]:
        return [
            Relocation(table.info, offset, info & 0xFF, self.symbols[info >> 8])
            for table in self.sections
            if table.kind == _RELOCATIONS
            for offset, info in struct.iter_unpack("<II", table.data)
        ]

    def _read_symbols(self) -> list[Symbol]:
        return [
            Symbol(
                name=text_at(self.sections[table.link].data, name),
                value=value,
                section=section,
                is_function=info & 0xF == _FUNCTION,
                is_public=info >> 4 != 0 and visibility & 3 == 0,
            )
            for table in self.sections
            if table.kind == _SYMBOL_TABLE
            for name, value, _size, info, visibility, section in struct.iter_unpack("<IIIBBH", table.data)
        ]


def _read_section(data: bytes, header: int, index: int) -> Section:
    kind, flags, address, offset, size, link, info, alignment = get(data, header + 4, "8I")
    contents = b"" if kind == _NO_BITS else cut(data, offset, size)
    return Section(index, kind, flags, address, size, link, info, max(alignment, 1), contents)
