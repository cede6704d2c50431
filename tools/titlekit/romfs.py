"""A title's read-only file tree (RomFS), as a mapping from paths like "a/b.bin" to contents.

The tree itself is "level 3"; inside a partition an IVFC header stands before it. The hash
levels 1 and 2, which nothing reads, are not written.
"""

import struct
from collections.abc import Iterator, Mapping
from dataclasses import dataclass, field
from pathlib import Path

from .binary import align, cut, get, padded, put, require

_NONE = 0xFFFFFFFF
_HEADER_SIZE = 0x28
_DIRECTORY_FIELDS = "<IIII"  # parent, next sibling, first child, first file
_FILE_FIELDS = "<IIQQ"  # parent, next sibling, data offset, data size
_DATA_ALIGNMENT = 16
_IVFC_SIZE, _IVFC_VERSION = 0x60, 0x10000
_MASTER_HASH_SIZE, _BLOCK_SIZE_LOG2 = 0x20, 12


def read_tree(folder: Path | str) -> dict[str, bytes]:
    """The files below a folder of the host, in the form that the writers take."""
    files = sorted(path for path in Path(folder).rglob("*") if path.is_file())
    return {path.relative_to(folder).as_posix(): path.read_bytes() for path in files}


def make_romfs(files: Mapping[str, bytes]) -> bytes:
    header = bytearray(align(_IVFC_SIZE + _MASTER_HASH_SIZE, 1 << _BLOCK_SIZE_LOG2))
    put(header, 0, "4sII", b"IVFC", _IVFC_VERSION, _MASTER_HASH_SIZE)
    put(header, 0x4C, "I", _BLOCK_SIZE_LOG2)
    return bytes(header) + make_level3(files)


def read_romfs(image: bytes) -> dict[str, bytes]:
    magic, version, master_hash_size = get(image, 0, "4sII")
    require((magic, version) == (b"IVFC", _IVFC_VERSION), "not a RomFS")
    return read_level3(image[align(_IVFC_SIZE + master_hash_size, 1 << get(image, 0x4C, "I")) :])


def make_level3(files: Mapping[str, bytes]) -> bytes:
    """An empty component is a directory without a name: "/a.bin" lies in one below the root."""
    directories, leaves = _grow_tree(files)
    _assign_offsets(directories, _DIRECTORY_FIELDS)
    _assign_offsets(leaves, _FILE_FIELDS)
    for directory in directories:
        directory.fields = (_first(directory.directories), _first(directory.files))
        for siblings in (directory.directories, directory.files):
            for node, following in zip(siblings, siblings[1:]):
                node.sibling = following.offset
    data = bytearray()
    for leaf, contents in zip(leaves, files.values()):
        data += bytes(-len(data) % _DATA_ALIGNMENT)
        leaf.fields = (len(data), len(contents))
        data += contents

    metadata = bytearray(_HEADER_SIZE)
    places = []
    for table in (*_write_tables(directories, _DIRECTORY_FIELDS), *_write_tables(leaves, _FILE_FIELDS)):
        places += [len(metadata), len(table)]
        metadata += table
    put(metadata, 0, "10I", _HEADER_SIZE, *places, align(len(metadata), _DATA_ALIGNMENT))
    return padded(metadata, _DATA_ALIGNMENT) + data


def read_level3(image: bytes) -> dict[str, bytes]:
    """Walks the tree, and checks that each entry is also found through its hash, as titles look."""
    header_size, *places, data_offset = get(image, 0, "10I")
    require(header_size == _HEADER_SIZE, "not a RomFS level 3")
    tables = [cut(image, offset, size) for offset, size in zip(places[::2], places[1::2])]
    directories = _Tables(tables[0], tables[1], _DIRECTORY_FIELDS)
    leaves = _Tables(tables[2], tables[3], _FILE_FIELDS)

    def walk(offset: int, prefix: str, first_child: int, first_file: int) -> Iterator[tuple[str, bytes]]:
        for _offset, name, (start, size) in leaves.children(offset, first_file):
            yield prefix + name, cut(image, data_offset + start, size)
        for child, name, fields in directories.children(offset, first_child):
            yield from walk(child, prefix + name + "/", *fields)

    return dict(walk(0, "", *get(tables[1], 8, "II")))


@dataclass
class _Node:
    name: str
    parent: "_Node | None"
    offset: int = 0
    sibling: int = _NONE
    fields: tuple[int, ...] = ()
    directories: list["_Node"] = field(default_factory=list)
    files: list["_Node"] = field(default_factory=list)


def _grow_tree(paths) -> tuple[list[_Node], list[_Node]]:
    directories = {(): _Node("", None)}
    leaves = []
    for path in paths:
        *folders, name = path.split("/")
        parent = directories[()]
        for depth, folder in enumerate(folders, start=1):
            key = tuple(folders[:depth])
            if key not in directories:
                directories[key] = _Node(folder, parent)
                parent.directories.append(directories[key])
            parent = directories[key]
        leaves.append(_Node(name, parent))
        parent.files.append(leaves[-1])
    return list(directories.values()), leaves


def _first(nodes: list[_Node]) -> int:
    return nodes[0].offset if nodes else _NONE


def _name_field(name: str) -> bytes:
    units = name.encode("utf-16-le")
    return struct.pack("<I", len(units)) + padded(units, 4)


def _assign_offsets(nodes: list[_Node], layout: str) -> None:
    offset = 0
    for node in nodes:
        node.offset = offset
        offset += struct.calcsize(layout + "I") + len(_name_field(node.name))


def _hash(parent: int, name: str) -> int:
    value = parent ^ 123456789
    for (unit,) in struct.iter_unpack("<H", name.encode("utf-16-le")):
        value = (value >> 5 | value << 27) & 0xFFFFFFFF ^ unit
    return value


def _bucket_count(entries: int) -> int:
    if entries < 19:
        return max(entries | 1, 3)
    while any(entries % prime == 0 for prime in (2, 3, 5, 7, 11, 13, 17)):
        entries += 1
    return entries


def _write_tables(nodes: list[_Node], layout: str) -> tuple[bytes, bytes]:
    buckets = [_NONE] * _bucket_count(len(nodes))
    records = bytearray()
    for node in nodes:
        parent = node.parent.offset if node.parent else 0
        bucket = _hash(parent, node.name) % len(buckets)
        records += struct.pack(layout + "I", parent, node.sibling, *node.fields, buckets[bucket])
        records += _name_field(node.name)
        buckets[bucket] = node.offset
    return struct.pack(f"<{len(buckets)}I", *buckets), bytes(records)


@dataclass(frozen=True)
class _Tables:
    """The hash table and the records of either the directories or the files."""

    buckets: bytes
    records: bytes
    layout: str

    def children(self, parent: int, offset: int) -> Iterator[tuple[int, str, list[int]]]:
        name_offset = struct.calcsize(self.layout + "II")
        while offset != _NONE:
            stored_parent, sibling, *fields, _next, length = get(self.records, offset, self.layout[1:] + "II")
            name = cut(self.records, offset + name_offset, length).decode("utf-16-le")
            require(stored_parent == parent, f"'{name}' names the wrong parent")
            require(offset in self._bucket(parent, name), f"'{name}' is not in its hash bucket")
            yield offset, name, fields
            offset = sibling

    def _bucket(self, parent: int, name: str) -> Iterator[int]:
        offset = get(self.buckets, 4 * (_hash(parent, name) % (len(self.buckets) // 4)), "I")
        while offset != _NONE:
            yield offset
            offset = get(self.records, offset + struct.calcsize(self.layout), "I")
