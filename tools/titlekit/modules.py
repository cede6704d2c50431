"""Turns ELF files into modules: an object into a .cro, an executable into its static.crs."""

import struct
from collections.abc import Mapping, Sequence

from . import cro
from .binary import get, put, require
from .branches import arm_addend, link_arm_branch, link_thumb_call, signed, thumb_addend
from .cro import ByName, Fixup, Import, Links
from .elf import RELOCATABLE, UNDEFINED, Elf, Relocation, Section, Symbol
from .program import program_from_elf

_R_NONE, _R_ABS32, _R_REL32, _R_THM_CALL, _R_CALL, _R_JUMP24 = 0, 2, 3, 10, 28, 29
_R_TARGET1, _R_V4BX, _R_TARGET2, _R_PREL31 = 38, 40, 41, 42
_JUMP_TO_NEXT_WORD = 0xE51FF004  # ldr pc, [pc, #-4]


def make_cro(
    elf_object: bytes,
    *,
    name: str,
    exports: Sequence[str] | None = None,
    indexed_exports: Sequence[str] = (),
    imports: Mapping[str, Import] | None = None,
    unresolved_handler: str | None = None,
    executable: bytes | None = None,
    gifts: Mapping[str, str] | None = None,
) -> bytes:
    """Makes a module of one object file (`ld -r` joins several, and libgcc).

    Unless `exports` lists them, all global symbols of default visibility are exported by name.
    Undefined symbols are imported by name, unless `imports` gives a `ByIndex` or `ByTag` for them.
    Imports that no module satisfies lead to the function `unresolved_handler`.
    `gifts` maps pointer variables of the `executable` to symbols of the module, local ones too, whose addresses
    the loader is to store in them.
    """
    elf = Elf(elf_object)
    require(elf.kind == RELOCATABLE, "a module is made from an object file")
    linker = _Linker(elf, name, imports or {})
    for relocation in elf.relocations():
        linker.relocate(relocation)
    if exports is None:
        exports = [each.name for each in elf.symbols if each.is_public and each.section in linker.places]
    _add_exports(linker.links, linker.tag_of, exports, indexed_exports, unresolved_handler)
    for pointer, symbol in (gifts or {}).items():
        word = Fixup(_Executable(executable).tag_of(pointer), cro.ABSOLUTE, 0)
        linker.links.gifts[word] = linker.tag_of(symbol)
    code, rodata, data, bss = linker.segments
    return cro.write_module(linker.links, code, rodata, data, len(bss), linker.alignment)


def make_crs(
    executable: bytes,
    *,
    name: str = "static",
    exports: Sequence[str] = (),
    indexed_exports: Sequence[str] = (),
    imports: Mapping[str, Import | str] | None = None,
    unresolved_handler: str | None = None,
    magic: bytes = b"CRO0",
) -> bytes:
    """Describes a linked executable to its modules.

    `imports` maps the executable's pointer variables to what the loader is to store in them. The
    loader and the recompiler also take the magic "CRS0".
    """
    program = _Executable(executable)
    links = Links(name)
    _add_exports(links, program.tag_of, exports, indexed_exports, unresolved_handler)
    for pointer, wanted in (imports or {}).items():
        wanted = ByName(wanted) if isinstance(wanted, str) else wanted
        links.imports.setdefault(wanted, []).append(Fixup(program.tag_of(pointer), cro.ABSOLUTE, 0))
    return cro.write_static_module(links, program.segments, magic)


class _Executable:
    def __init__(self, elf: bytes):
        self.elf = Elf(elf)
        program = program_from_elf(elf)
        self.segments = [(each.address, len(each.data)) for each in (program.text, program.rodata, program.data)]
        self.segments.append((program.data.end, program.bss_size))

    def tag_of(self, name: str) -> int:
        address = self.elf.symbol(name).value
        found = [index for index, (start, size) in enumerate(self.segments) if start <= address < start + size]
        require(found, f"{name} lies in no segment")
        return cro.tag(found[0], address - self.segments[found[0]][0])


def _add_exports(links: Links, tag_of, named, indexed, unresolved_handler) -> None:
    links.named_exports = {name: tag_of(name) for name in named}
    links.indexed_exports = [tag_of(name) for name in indexed]
    if unresolved_handler:
        links.unresolved_handler = tag_of(unresolved_handler)


def _segment_of(section: Section) -> int:
    if section.is_code:
        return cro.CODE
    if section.is_zeroed:
        return cro.BSS
    return cro.DATA if section.is_writable else cro.RODATA


class _Linker:
    """Lays sections into segments in the object's order and settles the branches within the code.

    A jump cannot change between ARM and Thumb code, so one that has to goes through a veneer.
    """

    def __init__(self, elf: Elf, name: str, imports: Mapping[str, Import]):
        self.elf = elf
        self.links = Links(name)
        self.imports = imports
        self.segments = [bytearray() for _ in (cro.CODE, cro.RODATA, cro.DATA, cro.BSS)]
        self.places: dict[int, tuple[int, int]] = {}  # segment and offset, by section
        self.veneers: dict[Symbol, int] = {}
        self.alignment = 16
        for section in elf.sections:
            if section.is_loaded and not section.is_unwind_index:
                segment = _segment_of(section)
                contents = section.data.ljust(section.size, b"\0")
                self.places[section.index] = segment, self._append(segment, contents, section.alignment)

    def tag_of(self, name: str) -> int:
        return cro.tag(*self._place_of(self.elf.symbol(name)))

    def relocate(self, relocation: Relocation) -> None:
        kind, symbol = relocation.kind, relocation.symbol
        if relocation.section not in self.places or kind in (_R_NONE, _R_V4BX):
            return
        segment, start = self.places[relocation.section]
        contents, at = self.segments[segment], start + relocation.offset
        is_branch = kind in (_R_CALL, _R_JUMP24, _R_THM_CALL) and segment == cro.CODE
        is_word = kind in (_R_ABS32, _R_REL32, _R_TARGET1, _R_TARGET2, _R_PREL31)
        require(is_branch or is_word, f"a module cannot hold a relocation of type {kind} (for '{symbol.name}')")
        if is_word or symbol.section == UNDEFINED:
            self._add_fixup(segment, at, kind, symbol)
        elif kind == _R_THM_CALL:
            link_thumb_call(contents, at, self._branch_target(symbol, from_thumb=True, can_switch=True))
        else:
            target = self._branch_target(symbol, from_thumb=False, can_switch=kind == _R_CALL)
            link_arm_branch(contents, at, target, is_call=kind == _R_CALL)

    def _append(self, segment: int, contents: bytes, alignment: int) -> int:
        self.alignment = max(self.alignment, alignment)
        self.segments[segment] += bytes(-len(self.segments[segment]) % alignment) + contents
        return len(self.segments[segment]) - len(contents)

    def _place_of(self, symbol: Symbol) -> tuple[int, int]:
        require(symbol.section in self.places, f"'{symbol.name}' lies in no section of the module")
        segment, start = self.places[symbol.section]
        return segment, start + symbol.value

    def _add_fixup(self, segment: int, at: int, kind: int, symbol: Symbol) -> None:
        target, addend = cro.tag(segment, at), _take_addend(self.segments[segment], at, kind)
        if symbol.section == UNDEFINED:
            wanted = self.imports.get(symbol.name, ByName(symbol.name))
            self.links.imports.setdefault(wanted, []).append(Fixup(target, kind, addend & 0xFFFFFFFF))
        else:
            source, offset = self._place_of(symbol)
            self.links.internal.append((Fixup(target, kind, offset + addend & 0xFFFFFFFF), source))

    def _branch_target(self, symbol: Symbol, *, from_thumb: bool, can_switch: bool) -> int:
        """The offset in the code, with bit 0 set for Thumb."""
        segment, offset = self._place_of(symbol)
        if not symbol.is_function:
            offset |= from_thumb  # a plain label is in the caller's state
        if segment == cro.CODE and (can_switch or offset & 1 == from_thumb):
            return offset
        if symbol not in self.veneers:
            self.veneers[symbol] = self._append(cro.CODE, struct.pack("<II", _JUMP_TO_NEXT_WORD, 0), 4)
            self._add_fixup(cro.CODE, self.veneers[symbol] + 4, cro.ABSOLUTE, symbol)
        return self.veneers[symbol]


def _take_addend(contents: bytearray, at: int, kind: int) -> int:
    """Gives the addend that the assembler left in the word, and leaves there only what the loader keeps."""
    if kind == _R_THM_CALL:
        return thumb_addend(contents, at)
    if kind in (_R_CALL, _R_JUMP24):
        return arm_addend(contents, at)
    word = get(contents, at, "I")
    put(contents, at, "I", word & 0x80000000 if kind == _R_PREL31 else 0)
    return signed(word, 31) if kind == _R_PREL31 else word
