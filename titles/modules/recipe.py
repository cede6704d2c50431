"""An executable and three modules. For two of them the RomFS also has what the GNU linker makes of them."""

import struct
import subprocess

import titlekit

# A Thumb call reaches 4 MiB.
ADDRESSES = {"STATIC_AT": 0x200000, "TALLY_AT": 0x300000, "SHAPES_FIRST_AT": 0x310000, "SHAPES_AGAIN_AT": 0x3A3000,
             "DOORS_AT": 0x3B0000}
BSS_IN_VARIABLES = 0x100

# One section a segment: the kit and the linker then lay a module out alike.
MODULE_FLAGS = ("-fno-function-sections", "-fno-data-sections")


def make_modules(objects, executable: bytes) -> dict[str, bytes]:
    shapes, tally = objects["shapes"].read_bytes(), objects["tally"].read_bytes()
    places = titlekit.read_module(titlekit.make_cro(shapes, name="shapes")).links.named_exports
    imports = {
        "shape_corners": titlekit.ByIndex("shapes", 0),
        "shape_count": titlekit.ByTag("shapes", places["shape_count"]),
    }
    return {
        "shapes": titlekit.make_cro(
            shapes, name="shapes", exports=["shape_area", "shape_mark"], indexed_exports=["shape_corners"]
        ),
        "tally": titlekit.make_cro(tally, name="tally", imports=imports, unresolved_handler="tally_missing"),
        "doors": titlekit.make_cro(
            objects["doors"].read_bytes(), name="doors", exports=[], executable=executable,
            gifts={"construct_doors": "_GLOBAL__sub_I_open_doors", "given_open_doors": "open_doors"},
        ),
    }


def linked_segments(executable, objects, modules, bases: dict[str, int]) -> bytes:
    """Both modules in one run of the linker: each segment's address, size and bytes."""
    program = titlekit.Elf(executable.read_bytes())
    addresses = {}
    for name, base in bases.items():
        code, rodata = (base + offset for offset, _size, _kind in titlekit.read_module(modules[name]).segments[:2])
        data = program.symbol(f"{name}_variables").value
        places = {"text": code, "rodata": rodata, "data": data, "bss": data + BSS_IN_VARIABLES}
        addresses |= {(name, section): address for section, address in places.items()}

    linked = objects["shapes"].with_name("linked")
    script = [f'.{name}.{part} {at:#x} : {{ "{objects[name]}"(.{part}) }}' for (name, part), at in addresses.items()]
    linked.with_suffix(".ld").write_text("SECTIONS {\n" + "\n".join(script) + "\n}")
    subprocess.run(["arm-none-eabi-ld", "-N", "--no-warn-rwx-segments", "--use-blx", "--no-fix-arm1176", "-e", "mix",
                    "-T", linked.with_suffix(".ld"), "--just-symbols", executable, "-o", linked], check=True)

    # The variables of "tally" live on while "shapes" is away, so they are not compared.
    compared = [("shapes", "text"), ("shapes", "rodata"), ("shapes", "data"), ("tally", "text")]
    sections = {each.address: each.data for each in titlekit.Elf(linked.read_bytes()).sections if each.size}
    whole_words = [(at, len(sections[at]) // 4 * 4) for at in map(addresses.get, compared)]
    return b"".join(struct.pack("<II", at, size) + sections[at][:size] for at, size in whole_words)


def build(title):
    defines = [f"-D{name}={address:#x}" for name, address in ADDRESSES.items()]
    for_modules = [f"-Wl,--undefined={name}" for name in ("mix", "not_loaded", "nnroAeabiAtexit_")]
    elf = title.link(title.compile(None, *defines), *for_modules)
    sources = [title.folder / each for each in ("shapes/shapes.c", "tally/tally.thumb.c", "doors/doors.cpp")]
    objects = dict(zip(("shapes", "tally", "doors"), title.compile(sources, *MODULE_FLAGS)))
    modules = make_modules(objects, elf.read_bytes())

    imports = {f"imported_{name}": name for name in ("tally_shapes", "tally_corners", "shape_area", "shape_mark")}
    romfs = {f"cro/{name}.cro": image for name, image in modules.items()}
    romfs["static.crs"] = titlekit.make_crs(
        elf.read_bytes(), exports=["mix", "nnroAeabiAtexit_"], imports=imports, unresolved_handler="not_loaded"
    )
    for time in ("first", "again"):
        bases = {"tally": ADDRESSES["TALLY_AT"], "shapes": ADDRESSES[f"SHAPES_{time.upper()}_AT"]}
        romfs[f"linked/{time}"] = linked_segments(elf, objects, modules, bases)
    title.pack(elf, romfs=romfs)

    # For the tests that damage them.
    for name, image in {**modules, "static": romfs["static.crs"]}.items():
        (title.out / f"modules.{name}.cro").write_bytes(image)
