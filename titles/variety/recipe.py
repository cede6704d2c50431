"""One title in every container, with a module that it never loads, and a twin for qemu-arm."""

import titlekit


def build(title):
    objects = title.compile()
    title.link(objects, system="linux")
    elf = title.link(objects)
    (plugin,) = title.compile([title.folder / "plugin" / "plugin.c"])
    romfs = {
        "Static.CRS": titlekit.make_crs(elf.read_bytes(), exports=["thumb_mix"], indexed_exports=["by_case"]),
        "code/Plugin.CRO": titlekit.make_cro(plugin.read_bytes(), name="plugin"),
        "notes.cro": b"not a module",
    }
    image = title.pack(elf, romfs=romfs, compress=True)
    image.with_suffix(".cci").write_bytes(titlekit.make_cci(image.read_bytes()))
    image.with_suffix(".cia").write_bytes(titlekit.make_cia([image.read_bytes()]))
