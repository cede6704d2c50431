"""The file format of relocatable modules (CRO) and of the executable's own description (CRS).

A place in a module is a tag: the index of a segment and an offset into it.
"""

import struct
from dataclasses import dataclass, field

from .binary import PAGE, align, cut, get, padded, put, require, text_at

CODE, RODATA, DATA, BSS = range(4)  # the kinds of segment; the kit also uses them as indices
ABSOLUTE = 2  # a kind of fixup
NO_TAG = 0xFFFFFFFF

_HEADER_SIZE = 0x138
_NAME, _SEGMENTS, _NAMED_EXPORTS, _INDEXED_EXPORTS, _EXPORT_NAMES, _UNUSED_1 = range(0xC0, 0xF0, 8)
_IMPORT_MODULES, _IMPORT_FIXUPS, _NAMED_IMPORTS, _INDEXED_IMPORTS, _TAG_IMPORTS, _IMPORT_NAMES = range(0xF0, 0x120, 8)
_GIFTS, _INTERNAL_FIXUPS, _GIFT_FIXUPS = range(0x120, 0x138, 8)
_ENTRY_SIZES = dict(zip(range(_NAME, _HEADER_SIZE, 8), (1, 12, 8, 4, 1, 8, 20, 12, 8, 8, 8, 1, 8, 12, 12)))
_FIXUP = "<IBBxxI"


def tag(segment: int, offset: int) -> int:
    return offset << 4 | segment


@dataclass(frozen=True)
class ByName:
    """An import that any module with an export of this name satisfies."""

    name: str


@dataclass(frozen=True)
class ByIndex:
    """An import of one of a module's indexed exports."""

    module: str
    index: int


@dataclass(frozen=True)
class ByTag:
    """An import of a place in a module, which need not export it."""

    module: str
    tag: int


Import = ByName | ByIndex | ByTag


@dataclass(frozen=True)
class Fixup:
    """A word that the loader writes. `kind` is the ARM ELF standard's number of the relocation."""

    target: int
    kind: int
    addend: int


@dataclass
class Links:
    """Everything in a module but its segments."""

    name: str
    named_exports: dict[str, int] = field(default_factory=dict)
    indexed_exports: list[int] = field(default_factory=list)
    imports: dict[Import, list[Fixup]] = field(default_factory=dict)
    internal: list[tuple[Fixup, int]] = field(default_factory=list)  # each with the segment it points into
    gifts: dict[Fixup, int] = field(default_factory=dict)  # words of the executable, and the places they get
    unresolved_handler: int = NO_TAG


@dataclass(frozen=True)
class Module:
    """What `read_module` found."""

    links: Links
    segments: list[tuple[int, int, int]]  # offset in the file (an address in a CRS), size, kind

    def offset_of(self, place: int) -> int:
        return self.segments[place & 0xF][0] + (place >> 4)


def write_module(links: Links, code: bytes, rodata: bytes, data: bytes, bss_size: int, alignment: int) -> bytes:
    """The data comes last and the tables in the header's order, so that trimming can free them."""
    image = bytearray(_HEADER_SIZE)
    code_offset = _append(image, code, alignment)
    rodata_offset = _append(image, rodata, alignment)
    put(image, 0xB0, "II", code_offset, len(image) - code_offset)
    tables = _Tables(links, image)
    data_offset = _append(image, data, alignment)
    put(image, 0xB8, "II", data_offset, len(data))
    tables.write([(code_offset, len(code)), (rodata_offset, len(rodata)), (data_offset, len(data)), (0, bss_size)])
    return _finish(image, b"CRO0")


def write_static_module(links: Links, segments: list[tuple[int, int]], magic: bytes) -> bytes:
    """`segments` are the address and size of the executable's text, rodata, data and BSS."""
    image = bytearray(_HEADER_SIZE)
    _Tables(links, image).write(segments)
    return _finish(image, magic)


def read_module(image: bytes) -> Module:
    require(cut(image, 0x80, 4) in (b"CRO0", b"CRS0"), "not a module")
    require(get(image, 0x90, "I") == len(image), "the module's size field is wrong")

    def entries(offset: int, count: int, layout: str):
        return struct.iter_unpack(layout, cut(image, offset, count * struct.calcsize(layout)))

    def table(header_field: int, layout: str):
        return entries(*get(image, header_field, "II"), layout)

    def batch(offset: int) -> list[Fixup]:
        fixups, is_last = [], False
        while not is_last:
            target, kind, is_last, addend = get(image, offset + len(fixups) * struct.calcsize(_FIXUP), _FIXUP[1:])
            fixups.append(Fixup(target, kind, addend))
        return fixups

    imports = {ByName(text_at(image, name)): batch(at) for name, at in table(_NAMED_IMPORTS, "<II")}
    for name, *lists in table(_IMPORT_MODULES, "<5I"):
        for kind, place in ((ByIndex, lists[:2]), (ByTag, lists[2:])):
            imports |= {kind(text_at(image, name), key): batch(at) for key, at in entries(*place, "<II")}
    gifts = {fixup: place for place, at in table(_GIFTS, "<II") for fixup in batch(at)}
    links = Links(
        name=text_at(image, get(image, _NAME, "I")),
        named_exports={text_at(image, name): place for name, place in table(_NAMED_EXPORTS, "<II")},
        indexed_exports=[place for (place,) in table(_INDEXED_EXPORTS, "<I")],
        imports=imports,
        internal=[(Fixup(at, kind, addend), source) for at, kind, source, addend in table(_INTERNAL_FIXUPS, _FIXUP)],
        gifts=gifts,
        unresolved_handler=get(image, 0xAC, "I"),
    )
    return Module(links, list(table(_SEGMENTS, "<III")))


def _append(image: bytearray, contents: bytes, alignment: int) -> int:
    image += bytes(-len(image) % alignment)
    offset = len(image)
    image += contents
    return offset


def _finish(image: bytearray, magic: bytes) -> bytes:
    put(image, 0x80, "4sI", magic, get(image, _NAME, "I"))
    put(image, 0x90, "I", align(len(image), PAGE))
    return padded(image, PAGE)


def _text_size(names) -> int:
    return sum(len(name.encode()) + 1 for name in names)


class _Tables:
    """Makes room for the tables at the end of the image; `write` then fills them."""

    def __init__(self, links: Links, image: bytearray):
        self.links = links
        self.image = image
        self.named = [each for each in links.imports if isinstance(each, ByName)]
        self.modules = sorted({each.module for each in links.imports if not isinstance(each, ByName)})
        counts = {
            _NAME: _text_size([links.name]),
            _SEGMENTS: 4,
            _NAMED_EXPORTS: len(links.named_exports),
            _INDEXED_EXPORTS: len(links.indexed_exports),
            _EXPORT_NAMES: _text_size(links.named_exports),
            _IMPORT_MODULES: len(self.modules),
            _IMPORT_FIXUPS: sum(len(fixups) for fixups in links.imports.values()),
            _NAMED_IMPORTS: len(self.named),
            _INDEXED_IMPORTS: sum(isinstance(each, ByIndex) for each in links.imports),
            _TAG_IMPORTS: sum(isinstance(each, ByTag) for each in links.imports),
            _IMPORT_NAMES: _text_size([each.name for each in self.named] + self.modules),
            _GIFTS: len(links.gifts),
            _INTERNAL_FIXUPS: len(links.internal),
            _GIFT_FIXUPS: len(links.gifts),
        }
        self.next_free = {}
        for table, entry_size in _ENTRY_SIZES.items():
            count = counts.get(table, 0)
            self.next_free[table] = _append(image, bytes(count * entry_size), 4)
            put(image, table, "II", self.next_free[table], count)

    def write(self, segments: list[tuple[int, int]]) -> None:
        put(self.image, 0xAC, "I", self.links.unresolved_handler)
        self._add_text(_NAME, self.links.name)
        for kind, (offset, size) in enumerate(segments):
            self._add(_SEGMENTS, "<III", offset, size, kind)
        for name, place in self.links.named_exports.items():
            self._add(_NAMED_EXPORTS, "<II", self._add_text(_EXPORT_NAMES, name), place)
        for place in self.links.indexed_exports:
            self._add(_INDEXED_EXPORTS, "<I", place)
        for each in self.named:
            self._add(_NAMED_IMPORTS, "<II", self._add_text(_IMPORT_NAMES, each.name), self._add_batch(each))
        for module in self.modules:
            self._add_import_module(module)
        for fixup, segment in self.links.internal:
            self._add(_INTERNAL_FIXUPS, _FIXUP, fixup.target, fixup.kind, segment, fixup.addend)
        for fixup, place in self.links.gifts.items():
            batch = self._add(_GIFT_FIXUPS, _FIXUP, fixup.target, fixup.kind, True, fixup.addend)
            self._add(_GIFTS, "<II", place, batch)

    def _add_import_module(self, module: str) -> None:
        fields = []
        for table, kind, key in ((_INDEXED_IMPORTS, ByIndex, "index"), (_TAG_IMPORTS, ByTag, "tag")):
            imports = [each for each in self.links.imports if isinstance(each, kind) and each.module == module]
            fields += [self.next_free[table], len(imports)]
            for each in imports:
                self._add(table, "<II", getattr(each, key), self._add_batch(each))
        self._add(_IMPORT_MODULES, "<5I", self._add_text(_IMPORT_NAMES, module), *fields)

    def _add_batch(self, wanted: Import) -> int:
        start = self.next_free[_IMPORT_FIXUPS]
        fixups = self.links.imports[wanted]
        for number, fixup in enumerate(fixups, start=1):
            self._add(_IMPORT_FIXUPS, _FIXUP, fixup.target, fixup.kind, number == len(fixups), fixup.addend)
        return start

    def _add_text(self, table: int, text: str) -> int:
        return self._add(table, f"{_text_size([text])}s", text.encode())

    def _add(self, table: int, layout: str, *values) -> int:
        offset = self.next_free[table]
        struct.pack_into(layout, self.image, offset, *values)
        self.next_free[table] += struct.calcsize(layout)
        return offset
