"""Installable archives (.cia) of a game, of its updates and of its add-on content."""

from collections.abc import Collection, Mapping, Sequence
from dataclasses import dataclass
from hashlib import sha256

from .binary import align, cut, get, padded, put, require
from .ncch import locked, make_cxi, make_data_partition

_HEADER_SIZE = 0x2020
_PRESENT_BITS = 0x20
_SECTION_ALIGNMENT = 64
_SIGNATURE_BLOCKS = (0x240, 0x140, 0x80, 0x240, 0x140, 0x80)
_CHUNKS, _CHUNK_SIZE = 0x9C4, 0x30
_ICON_IN_META = 0x400
# Nothing reads these two sections. Their sizes are no multiples of 64, so that a reader that
# forgets to align is found out.
_CERTIFICATES_SIZE, _TICKET_SIZE = 0xA10, 0x350


@dataclass(frozen=True)
class Archive:
    title_id: int
    version: int
    contents: dict[int, bytes | None]  # by content index; None for one that is listed but absent
    icon: bytes | None


def update_id(program_id: int) -> int:
    return 0x0004000E << 32 | program_id & 0xFFFFFFFF


def dlc_id(program_id: int) -> int:
    return 0x0004008C << 32 | program_id & 0xFFFFFFFF


def title_version(major: int, minor: int = 0, micro: int = 0) -> int:
    return major << 10 | minor << 4 | micro


def make_cia(
    contents: Sequence[bytes],
    *,
    title_id: int | None = None,
    version: int = 0,
    icon: bytes | None = None,
    absent: Collection[int] = (),
    encrypted: Collection[int] = (),
    signature_type: int = 0x00010004,
) -> bytes:
    """Archives partitions under the content indices 0, 1, ...

    The title id is the first partition's program id unless given. `absent` contents are listed
    but left out.
    """
    if title_id is None:
        title_id = get(contents[0], 0x118, "Q")
    metadata = _make_metadata(contents, title_id, version, encrypted, signature_type)
    present = [index for index in range(len(contents)) if index not in absent]
    stored = [locked(content) if index in encrypted else content for index, content in enumerate(contents)]
    body = b"".join(padded(stored[index], _SECTION_ALIGNMENT) for index in present)
    meta = bytes(_ICON_IN_META) + icon if icon else b""

    header = bytearray(_HEADER_SIZE)
    put(header, 0x00, "I", _HEADER_SIZE)
    put(header, 0x08, "IIIIQ", _CERTIFICATES_SIZE, _TICKET_SIZE, len(metadata), len(meta), len(body))
    for index in present:
        header[_PRESENT_BITS + index // 8] |= 0x80 >> index % 8
    sections = (header, bytes(_CERTIFICATES_SIZE), bytes(_TICKET_SIZE), metadata, body, meta)
    return b"".join(padded(section, _SECTION_ALIGNMENT) for section in sections)


def make_update(elf, *, program_id: int, version: int, **options) -> bytes:
    """The update of the game `program_id`. Further keywords go to `make_cxi`."""
    return make_cia([make_cxi(elf, program_id=update_id(program_id), **options)], version=version)


def make_dlc(contents: Sequence[Mapping[str, bytes]], *, program_id: int, dumped=bytes, **options) -> bytes:
    """Add-on content of the game `program_id`, one RomFS a content. Further keywords go to `make_cia`.

    `dumped` is what became of each partition in the dump, such as `lock_partition`.
    """
    title_id = dlc_id(program_id)
    partitions = [dumped(make_data_partition(files, program_id=title_id)) for files in contents]
    return make_cia(partitions, title_id=title_id, **options)


def read_cia(image: bytes) -> Archive:
    require(get(image, 0, "I") == _HEADER_SIZE, "not an installable archive")
    certificates_size, ticket_size, metadata_size, meta_size = get(image, 0x08, "4I")
    position = sum(align(size, _SECTION_ALIGNMENT) for size in (_HEADER_SIZE, certificates_size, ticket_size))
    signed = cut(image, position, metadata_size)
    metadata = signed[_SIGNATURE_BLOCKS[get(signed, 2, ">H")] :]
    position += align(metadata_size, _SECTION_ALIGNMENT)

    version, count = get(metadata, 0x9C, ">HH")
    contents = {}
    for chunk in range(count):
        _id, index, _type, size, digest = get(metadata, _CHUNKS + chunk * _CHUNK_SIZE, ">IHHQ32s")
        contents[index] = None
        if image[_PRESENT_BITS + index // 8] & 0x80 >> index % 8:
            contents[index] = cut(image, position, size)
            require(sha256(contents[index]).digest() == digest, f"the hash of content {index} is wrong")
            position += align(size, _SECTION_ALIGNMENT)
    icon = cut(image, position, meta_size)[_ICON_IN_META:] if meta_size else None
    return Archive(get(metadata, 0x4C, ">Q"), version, contents, icon)


def _make_metadata(contents, title_id, version, encrypted, signature_type) -> bytes:
    signature = bytearray(_SIGNATURE_BLOCKS[signature_type & 0xFFFF])
    put(signature, 0, ">I", signature_type)
    metadata = bytearray(_CHUNKS + len(contents) * _CHUNK_SIZE)
    put(metadata, 0x4C, ">Q", title_id)
    put(metadata, 0x9C, ">HH", version, len(contents))
    for index, content in enumerate(contents):
        fields = (index, index, index in encrypted, len(content), sha256(content).digest())
        put(metadata, _CHUNKS + index * _CHUNK_SIZE, ">IHHQ32s", *fields)
    return bytes(signature + metadata)
