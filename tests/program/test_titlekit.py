"""The title kit against the GNU tools, and its writers against its readers."""

import os
import random
import struct
import subprocess
import tempfile
import unittest
from pathlib import Path

import titlekit
from titlekit import cro
from titlekit.branches import link_arm_branch, link_thumb_call

TITLES = Path(os.environ["BUILD_DIR"]) / "titles"
PROGRAM_ID = 0x000400000FACE100

R_ARM_REL32, R_ARM_THM_CALL, R_ARM_CALL, R_ARM_JUMP24, R_ARM_TARGET2, R_ARM_PREL31 = 3, 10, 28, 29, 41, 42

# Every kind of reference that a module can hold, within itself and to others.
MODULE = """
    .syntax unified
    .arch armv6k
    .text
    .global entry, thumb_entry, counter
    .type entry, %function
entry:
    bl arm_helper
    bl thumb_entry
    bl thumb_helper
    bne arm_helper
    .word thumb_helper, table + 4, counter, zeroed + 8, by_name + 12, by_index, by_tag
    .word counter - ., by_name - .

    .section .text.arm, "ax"
    .type arm_helper, %function
arm_helper:
    bx lr

    .section .text.thumb, "ax"
    .thumb
    .balign 4
    .thumb_func
thumb_entry:
    bl entry
    nop
    .thumb_func
thumb_helper:
    bl arm_helper
    bl thumb_entry

    bl by_name
    .balign 4
    bl by_name
    bl thumb_name

    .section .text.leaving, "ax"
    .arm
    bl by_name
    bl thumb_name
    blne by_name
    b by_tag
    .word by_name(TARGET1), by_name(TARGET2)

    .section .rodata
table:
    .word entry, thumb_entry, table - 4
    .reloc ., R_ARM_PREL31, by_name
    .word 0x80000000
    .reloc ., R_ARM_PREL31, entry
    .word 0
    .data
counter:
    .word 7, arm_helper, table - ., by_name
    .bss
zeroed:
    .space 64
"""

OTHER_MODULE = """
    .global thumb_name
    .section .other, "ax"
    .thumb_func
thumb_name:
    .short 0
"""

JUMP_TO_THUMB = """
    .syntax unified
    .arch armv6k
    b in_thumb
    .thumb
    .thumb_func
in_thumb:
    bx lr
"""


class GnuTools(unittest.TestCase):
    def setUp(self):
        self.folder = Path(self.enterContext(tempfile.TemporaryDirectory()))

    def tool(self, name, *arguments) -> str:
        command = [f"arm-none-eabi-{name}", *map(str, arguments)]
        return subprocess.run(command, cwd=self.folder, check=True, stdout=subprocess.PIPE, text=True).stdout

    def section(self, elf, name) -> bytes:
        self.tool("objcopy", "-O", "binary", "-j", name, elf, "section.bin")
        return (self.folder / "section.bin").read_bytes()

    def assemble(self, source, name="module") -> bytes:
        (self.folder / f"{name}.s").write_text(source)
        self.tool("as", f"{name}.s", "-o", f"{name}.o")
        return (self.folder / f"{name}.o").read_bytes()


class Containers(GnuTools):
    def test_hello_reads_back_equal_to_its_elf(self):
        elf = TITLES / "hello.elf"
        rows = [line.split() for line in self.tool("size", "-A", elf).splitlines() if line.startswith(".")]
        places = {name: (int(address), int(size)) for name, size, address in rows}
        packed = titlekit.make_cxi(elf.read_bytes(), program_id=PROGRAM_ID, name="hello", compress=True)
        images = [
            (TITLES / "hello.cxi").read_bytes(),
            titlekit.read_cci(titlekit.make_cci(packed))[0],
            titlekit.read_cia(titlekit.make_cia([packed])).contents[0],
        ]
        for image in images:
            program = titlekit.read_partition(image).program
            for name in ("text", "rodata", "data"):
                expected = titlekit.Segment(places["." + name][0], self.section(elf, "." + name))
                self.assertEqual(getattr(program, name), expected)
            self.assertEqual(program.data.end + program.bss_size, sum(places.get(".bss", places[".data"])))

    def test_the_readers_notice_damage(self):
        image = bytearray((TITLES / "hello.cxi").read_bytes())
        image[0x800] ^= 1
        self.assertRaisesRegex(titlekit.KitError, "hash of .code", titlekit.read_partition, image)

        level3 = bytearray(titlekit.make_level3({"a": b"1"}))
        buckets, size = struct.unpack_from("<II", level3, 0x14)
        level3[buckets : buckets + size] = b"\xff" * size
        self.assertRaisesRegex(titlekit.KitError, "not in its hash bucket", titlekit.read_level3, level3)

    def test_compression_leaves_what_does_not_shrink(self):
        noise = random.Random(1).randbytes(5000)
        plain = noise + noise[-4098:] + bytes(999)
        packed = titlekit.blz_compress(plain)
        self.assertEqual(packed[:900], noise[:900])
        self.assertLess(len(packed), 6500)
        self.assertEqual(titlekit.blz_decompress(packed), plain)
        self.assertRaises(titlekit.KitError, titlekit.blz_compress, noise)


def apply_fixup(segment: bytearray, fixup: cro.Fixup, symbol: int, base: int) -> None:
    offset = fixup.target >> 4
    if fixup.kind == R_ARM_THM_CALL:
        return link_thumb_call(segment, offset, symbol - base)
    if fixup.kind in (R_ARM_CALL, R_ARM_JUMP24):
        return link_arm_branch(segment, offset, symbol - base, is_call=fixup.kind == R_ARM_CALL)
    (word,) = struct.unpack_from("<I", segment, offset)
    value = symbol + fixup.addend
    if fixup.kind in (R_ARM_REL32, R_ARM_TARGET2, R_ARM_PREL31):
        value -= base + offset
    if fixup.kind == R_ARM_PREL31:
        value = value & 0x7FFFFFFF | word
    struct.pack_into("<I", segment, offset, value & 0xFFFFFFFF)


def load(image: bytes, addresses: list[int], imports: dict) -> list[bytearray]:
    """A module's segments as a loader leaves them at these addresses."""
    module = titlekit.read_module(image)
    segments = [bytearray(image[offset : offset + size]) for offset, size, _kind in module.segments]
    fixups = [(fixup, addresses[segment]) for fixup, segment in module.links.internal]
    fixups += [(fixup, imports[wanted]) for wanted, batch in module.links.imports.items() for fixup in batch]
    for fixup, symbol in fixups:
        apply_fixup(segments[fixup.target & 0xF], fixup, symbol, addresses[fixup.target & 0xF])
    return segments


class Modules(GnuTools):
    def test_a_loaded_module_is_what_the_gnu_linker_makes(self):
        imports = {"by_index": titlekit.ByIndex("other", 2), "by_tag": titlekit.ByTag("other", 0x41)}
        image = titlekit.make_cro(self.assemble(MODULE), name="one", imports=imports, indexed_exports=["table"])
        outside = {"by_name": 0x500100, "by_index": 0x500200, "by_tag": 0x500300}
        self.assemble(OTHER_MODULE, "other")
        places = {".text": 0x210000, ".rodata": 0x220000, ".data": 0x8001000, ".bss": 0x8004000, ".other": 0x500400}
        starts = [f"--section-start={name}={address:x}" for name, address in places.items()]
        symbols = [f"--defsym={name}={address}" for name, address in outside.items()]
        self.tool("ld", "module.o", "other.o", "-e", "entry", "--use-blx", "--no-fix-arm1176", *starts, *symbols, "-o", "linked")

        outside["thumb_name"] = places[".other"] | 1
        resolved = {imports.get(name, titlekit.ByName(name)): address for name, address in outside.items()}
        for name, segment in zip((".text", ".rodata", ".data"), load(image, list(places.values()), resolved)):
            self.assertEqual(segment.hex(" ", -4), self.section("linked", name).hex(" ", -4), name)
        links = titlekit.read_module(image).links
        self.assertEqual(links.name, "one")
        self.assertEqual(links.named_exports, {"entry": 0x000, "thumb_entry": 0x390, "counter": 0x002})
        self.assertEqual(links.indexed_exports, [0x001])

    def test_a_jump_that_changes_the_state_goes_through_a_veneer(self):
        image = titlekit.make_cro(self.assemble(JUMP_TO_THUMB), name="two")
        code = load(image, [0x210000], {})[cro.CODE]
        b, nop_and_bx_lr, ldr_pc = 0xEA000000, 0x46C04770, 0xE51FF004
        self.assertEqual(struct.unpack("<4I", code), (b, nop_and_bx_lr, ldr_pc, 0x210005))

    def test_the_static_module_holds_the_executables_addresses(self):
        elf = TITLES / "packaged" / "game.elf"
        addresses = {line.split()[2]: int(line.split()[0], 16) for line in self.tool("nm", elf).splitlines()}
        image = titlekit.make_crs(elf.read_bytes(), exports=["print", "in_bss"], imports={"in_data": "entry"})
        module = titlekit.read_module(image)
        places = {**module.links.named_exports, "in_data": module.links.imports[titlekit.ByName("entry")][0].target}
        self.assertEqual(len(places), 3)
        for name, place in places.items():
            self.assertEqual(module.offset_of(place), addresses[name])
