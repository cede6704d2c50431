"""A title's executable as the console sees it: three page-aligned segments and a BSS."""

from dataclasses import dataclass

from .binary import PAGE, align, padded, require
from .elf import EXECUTABLE, Elf, Section


@dataclass(frozen=True)
class Segment:
    address: int
    data: bytes

    @property
    def pages(self) -> int:
        return align(len(self.data), PAGE) // PAGE

    @property
    def end(self) -> int:
        return self.address + len(self.data)


@dataclass(frozen=True)
class Program:
    text: Segment
    rodata: Segment
    data: Segment
    bss_size: int  # counted from the last byte of data

    def code_image(self) -> bytes:
        """The segments in whole pages, one after the other: what code patches apply to."""
        return b"".join(padded(segment.data, PAGE) for segment in (self.text, self.rodata, self.data))


def program_from_elf(elf_bytes: bytes) -> Program:
    elf = Elf(elf_bytes)
    require(elf.kind == EXECUTABLE, "not a linked executable")
    loaded = [section for section in elf.sections if section.is_loaded and section.size]
    code = [section for section in loaded if section.is_code]
    require(code, "the executable has no code")

    # Constants that the linker put on the code's own pages can only be mapped with it.
    code_pages_end = align(_end(code), PAGE)
    read_only = [section for section in loaded if not section.is_writable]
    writable = [section for section in loaded if section.is_writable]
    text = _join("text", [each for each in read_only if each.address < code_pages_end], 0)
    rodata = _join("rodata", [each for each in read_only if each.address >= code_pages_end], text.end)
    data = _join("data", writable, rodata.end)

    require(elf.entry == text.address, "a title starts in ARM state at the first byte of its text")
    return Program(text, rodata, data, _end(writable) - data.end if writable else 0)


def _end(sections: list[Section]) -> int:
    return max(section.address + section.size for section in sections)


def _join(name: str, sections: list[Section], previous_end: int) -> Segment:
    if not sections:
        return Segment(align(previous_end, PAGE), b"")
    start = min(section.address for section in sections)
    require(start % PAGE == 0, f"the {name} segment begins at {start:#x}, inside a page")
    require(start >= previous_end, f"the {name} segment begins before the segment that it must follow")
    stored = [section for section in sections if not section.is_zeroed]
    contents = bytearray(_end(stored) - start if stored else 0)
    for section in stored:
        offset = section.address - start
        contents[offset : offset + section.size] = section.data
    return Segment(start, bytes(contents))
