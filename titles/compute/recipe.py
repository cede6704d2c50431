"""compute, and for the benchmarks one long title a workload; each has a twin for qemu-arm."""

TIMED = {
    "integer": ("arm_workloads.integer", 6000),
    "thumb": ("thumb_workloads.integer", 6000),
    "wide": ("arm_workloads.wide", 6000),
    "float": ("arm_workloads.floating", 20000),
}


def build(title):
    main = title.folder / "main.c"
    workloads = title.compile([source for source in sorted(title.folder.glob("*.c")) if source != main])

    def build_pair(name, *flags):
        objects = [*title.compile([main], *flags), *workloads]
        title.pack(title.link(objects, name=name))
        title.link(objects, name=name, system="linux")

    build_pair("compute")
    for name, (workload, rounds) in TIMED.items():
        build_pair(f"compute_{name}", f"-DTIMED_WORKLOAD={workload}", f"-DTIMED_ROUNDS={rounds}")
