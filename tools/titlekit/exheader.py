"""The extended header: where a title's segments go and what it asks of the system."""

from dataclasses import dataclass

from .binary import PAGE, cut, get, put, require, text_at
from .program import Program, Segment

SIZE = 0x400

_SEGMENTS = (0x10, 0x20, 0x30)
_DEPENDENCIES, _DEPENDENCY_SLOTS = 0x40, 48
_SERVICES, _SERVICE_SLOTS = 0x250, 34
_DESCRIPTORS, _DESCRIPTOR_SLOTS = 0x370, 28
_CALLS_PER_DESCRIPTOR = 24
_MEMORY_TYPES = {"application": 1, "system": 2, "base": 3}


@dataclass(frozen=True)
class Needs:
    """What a title asks of the system. `make_cxi` takes each field as a keyword."""

    stack_size: int = 0x10000
    priority: int = 0x30
    system_mode: int = 0  # as stored: 0 is 64 MiB; 2, 3, 4 and 5 are 96, 80, 72 and 32 MiB
    new_model_mode: int = 0  # on the new model, 1 and 3 are 124 MiB and 2 is 178 MiB; 0 is the `system_mode`
    memory_type: str = "application"
    kernel_version: int = 0x0221  # from 0x022C on, the linear heap lies at 0x30000000
    handle_table_size: int = 512
    save_data_size: int = 0x80000
    services: tuple[str, ...] = ()
    dependencies: tuple[int, ...] = ()
    system_calls: tuple[int, ...] = tuple(range(1, 0x7E))


def make_exheader(program: Program, *, program_id: int, name: str, compressed: bool = False, **needs) -> bytes:
    wanted = Needs(**needs)
    require(len(wanted.dependencies) <= _DEPENDENCY_SLOTS, "too many dependencies")
    require(len(wanted.services) <= _SERVICE_SLOTS, "too many services")

    header = bytearray(SIZE)
    put(header, 0x00, "8s", name.encode()[:8].decode(errors="ignore").encode())
    put(header, 0x0D, "B", compressed)
    for offset, segment in zip(_SEGMENTS, (program.text, program.rodata, program.data)):
        put(header, offset, "III", segment.address, segment.pages, len(segment.data))
    put(header, 0x1C, "I", wanted.stack_size)
    put(header, 0x3C, "I", program.bss_size)
    put(header, _DEPENDENCIES, f"{len(wanted.dependencies)}Q", *wanted.dependencies)
    put(header, 0x1C0, "QQ", wanted.save_data_size, program_id)
    put(header, 0x200, "QI", program_id, 2)
    runs_on_core_0 = 1 << 2
    put(header, 0x20D, "B", wanted.new_model_mode)
    put(header, 0x20E, "BB", wanted.system_mode << 4 | runs_on_core_0, wanted.priority)
    for slot, service in enumerate(wanted.services):
        put(header, _SERVICES + 8 * slot, "8s", service.encode())
    put(header, _DESCRIPTORS, f"{_DESCRIPTOR_SLOTS}I", *_kernel_descriptors(wanted))
    return bytes(header)


def _kernel_descriptors(wanted: Needs) -> list[int]:
    masks: dict[int, int] = {}
    for call in wanted.system_calls:
        group, bit = divmod(call, _CALLS_PER_DESCRIPTOR)
        masks[group] = masks.get(group, 0) | 1 << bit
    words = [0xF0000000 | group << 24 | mask for group, mask in sorted(masks.items())]
    words.append(0xFC000000 | wanted.kernel_version)
    words.append(0xFE000000 | wanted.handle_table_size)
    words.append(0xFF000000 | _MEMORY_TYPES[wanted.memory_type] << 8)
    return words + [0xFFFFFFFF] * (_DESCRIPTOR_SLOTS - len(words))


def read_name(header: bytes) -> str:
    return text_at(header, 0, 8)


def is_compressed(header: bytes) -> bool:
    return bool(header[0x0D] & 1)


def read_program(header: bytes, code_image: bytes) -> Program:
    """Cuts a plain code image into the segments that the header describes."""
    segments = []
    position = 0
    for offset in _SEGMENTS:
        address, pages, size = get(header, offset, "III")
        require(size <= pages * PAGE, "a segment is larger than its pages")
        segments.append(Segment(address, cut(code_image, position, size)))
        position += pages * PAGE
    return Program(*segments, bss_size=get(header, 0x3C, "I"))
