"""The ways in which a run can end, as endings/exits.cxi, breaks.cxi, strays.cxi and runs_on.cxi."""


def build(title):
    (title.out / title.name).mkdir(exist_ok=True)
    for ending in ("exits", "breaks", "strays", "runs_on"):
        objects = title.compile(None, f"-DENDING={ending.upper()}")
        title.pack(title.link(objects, name=f"{title.name}/{ending}"))
