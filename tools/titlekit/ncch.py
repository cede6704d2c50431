"""Partitions (NCCH): an executable one is a .cxi, one with only a RomFS is add-on content."""

import random
from collections.abc import Collection, Mapping
from dataclasses import dataclass
from hashlib import sha256

from . import exheader
from .binary import MEDIA_UNIT, cut, get, padded, put, require, text_at
from .blz import blz_compress, blz_decompress
from .program import Program, program_from_elf
from .romfs import make_romfs, read_romfs
from .smdh import make_smdh

_HEADER_SIZE = 0x200
_EXEFS_FIELDS, _ROMFS_FIELDS = 0x1A0, 0x1B0
_EXEFS_SLOTS = 10
_NO_ROMFS, _NOT_ENCRYPTED = 0x02, 0x04
_PLATFORMS = {"first": 1, "new": 2}


@dataclass(frozen=True)
class Partition:
    """What `read_partition` found. Add-on content has no name, header, program or ExeFS."""

    program_id: int
    product_code: str
    name: str | None
    exheader: bytes | None
    program: Program | None
    exefs: dict[str, bytes]
    romfs: dict[str, bytes] | None


def make_cxi(
    elf: bytes | Program,
    *,
    program_id: int,
    name: str,
    romfs: Mapping[str, bytes] | None = None,
    icon: bytes | None = None,
    compress: bool = False,
    product_code: str = "MVK-P-TEST",
    model: str = "first",
    **needs,
) -> bytes:
    """Packs a linked executable, and reads the image back before handing it out.

    `romfs` maps paths to contents (see `read_tree`). `icon` is an SMDH: by default one that
    shows `name`, and b"" for none. `model` is "new" for a title that only the new model runs.
    Further keywords are the fields of `Needs`.
    """
    program = elf if isinstance(elf, Program) else program_from_elf(elf)
    code = program.code_image()
    files = {".code": blz_compress(code) if compress else code}
    if icon != b"":
        files["icon"] = icon or make_smdh(name)
    header = exheader.make_exheader(program, program_id=program_id, name=name, compressed=compress, **needs)
    image = _assemble(program_id, product_code, model, header, files, romfs)

    found = read_partition(image)
    require(found.program == program, "the image does not hold the program that went into it")
    require(found.romfs == (None if romfs is None else dict(romfs)), "the RomFS does not read back")
    return image


def make_data_partition(romfs: Mapping[str, bytes], *, program_id: int, product_code: str = "MVK-M-TEST") -> bytes:
    return _assemble(program_id, product_code, "first", b"", {}, romfs)


def locked(contents: bytes) -> bytes:
    """What encryption leaves. The keys are nobody's here, so noise has to do."""
    return random.Random(len(contents)).randbytes(len(contents))


def lock_partition(
    partition: bytes, method: int = 0, parts: Collection[str] = ("exheader", "exefs", "romfs")
) -> bytes:
    """Locks these parts of a partition, or only its ".code", and names the encryption in the header.

    Without parts it is a decrypted dump whose header was left as it was.
    """
    image = bytearray(partition)
    put(image, 0x188 + 3, "B", method)
    image[0x188 + 7] &= ~_NOT_ENCRYPTED
    exefs, romfs = _place(partition, _EXEFS_FIELDS), _place(partition, _ROMFS_FIELDS)
    code_offset, code_size = get(partition, exefs[0] + 8, "II")
    places = {
        "exheader": (_HEADER_SIZE, get(partition, 0x180, "I")),
        "exefs": exefs,
        ".code": (exefs[0] + _HEADER_SIZE + code_offset, code_size),
        "romfs": romfs,
    }
    for offset, size in map(places.get, parts):
        image[offset : offset + size] = locked(cut(partition, offset, size))
    return bytes(image)


def read_partition(image: bytes) -> Partition:
    """Takes a partition apart, checking its size and every hash that the kit writes."""
    require(cut(image, 0x100, 4) == b"NCCH", "not an NCCH partition")
    require(get(image, 0x104, "I") * MEDIA_UNIT == len(image), "the partition's size field is wrong")
    exefs = _read_exefs(_region(image, _EXEFS_FIELDS))
    romfs = _region(image, _ROMFS_FIELDS)
    name = header = program = None
    if get(image, 0x180, "I"):
        header = cut(image, _HEADER_SIZE, exheader.SIZE)
        name = exheader.read_name(header)
        require(".code" in exefs, "the ExeFS has no .code")
        code = blz_decompress(exefs[".code"]) if exheader.is_compressed(header) else exefs[".code"]
        program = exheader.read_program(header, code)
    return Partition(
        program_id=get(image, 0x118, "Q"),
        product_code=text_at(image, 0x150, 16),
        name=name,
        exheader=header,
        program=program,
        exefs=exefs,
        romfs=read_romfs(romfs) if romfs else None,
    )


def _assemble(program_id, product_code, model, extended_header, exefs_files, romfs_files) -> bytes:
    image = bytearray(_HEADER_SIZE) + extended_header
    if exefs_files:
        _append_region(image, _EXEFS_FIELDS, _make_exefs(exefs_files))
    if romfs_files is not None:
        _append_region(image, _ROMFS_FIELDS, make_romfs(romfs_files))
    put(image, 0x100, "4sIQ2sH", b"NCCH", len(image) // MEDIA_UNIT, program_id, b"00", 2)
    put(image, 0x118, "Q", program_id)
    put(image, 0x150, "16s", product_code.encode())
    put(image, 0x180, "I", len(extended_header))
    put(image, 0x188 + 4, "B", _PLATFORMS[model])
    put(image, 0x188 + 7, "B", _NOT_ENCRYPTED | (_NO_ROMFS if romfs_files is None else 0))
    return bytes(image)


def _append_region(image: bytearray, fields: int, contents: bytes) -> None:
    contents = padded(contents, MEDIA_UNIT)
    hashed_units = 1
    put(image, fields, "III", len(image) // MEDIA_UNIT, len(contents) // MEDIA_UNIT, hashed_units)
    image += contents


def _place(image: bytes, fields: int) -> tuple[int, int]:
    offset, size = get(image, fields, "II")
    return offset * MEDIA_UNIT, size * MEDIA_UNIT


def _region(image: bytes, fields: int) -> bytes:
    return cut(image, *_place(image, fields))


def _exefs_hash_offset(slot: int) -> int:
    return 0x1E0 - 32 * slot


def _make_exefs(files: Mapping[str, bytes]) -> bytes:
    header = bytearray(_HEADER_SIZE)
    body = b""
    for slot, (name, contents) in enumerate(files.items()):
        put(header, 16 * slot, "8sII", name.encode(), len(body), len(contents))
        put(header, _exefs_hash_offset(slot), "32s", sha256(contents).digest())
        body += padded(contents, MEDIA_UNIT)
    return bytes(header) + body


def _read_exefs(region: bytes) -> dict[str, bytes]:
    files = {}
    for slot in range(_EXEFS_SLOTS if region else 0):
        name = text_at(region, 16 * slot, 8)
        if not name:
            continue
        offset, size = get(region, 16 * slot + 8, "II")
        files[name] = cut(region, _HEADER_SIZE + offset, size)
        stored_hash = cut(region, _exefs_hash_offset(slot), 32)
        require(sha256(files[name]).digest() == stored_hash, f"the hash of {name} is wrong")
    return files
