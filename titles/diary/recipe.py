"""The title comes as diary/commits.cxi, and as diary/rests.cxi, which never commits."""


def build(title):
    (title.out / title.name).mkdir(exist_ok=True)
    for habit in ("commits", "rests"):
        title.pack(title.link(title.compile(None, f"-DHABIT={habit.upper()}"), name=f"{title.name}/{habit}"))
