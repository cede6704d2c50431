"""Every workload twice, as ARM and as Thumb code; for the console and for qemu-arm."""


def build(title):
    main = title.folder / "main.c"
    workloads = sorted(set(title.folder.glob("*.c")) - {main})
    objects = [
        *title.compile([main]),
        *title.compile(workloads, "-DVARIANT=arm", "-DOTHER_VARIANT=thumb"),
        *title.compile(workloads, "-DVARIANT=thumb", "-DOTHER_VARIANT=arm", "-mthumb", "-mfloat-abi=soft"),
    ]
    title.pack(title.link(objects))
    title.link(objects, system="linux")
