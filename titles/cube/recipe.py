"""The sample title has an icon of its own: its cube, seen from a corner, before its sky."""

import titlekit

SIDE, SAMPLES = 48, 3
TOP, LEFT, RIGHT = (0xF5, 0xA6, 0x23), (0xF0, 0x54, 0x4F), (0x1F, 0xA9, 0xB8)
GLOW, NIGHT = (0x4A, 0x55, 0xB0), (0x1B, 0x1F, 0x42)


def color_at(x: float, y: float) -> tuple[float, ...]:
    """The icon's middle is (0, 0) and its edges are 1 away."""
    half_width, edge = 0.6, 0.7
    slope = abs(x) / half_width * edge / 2
    if abs(x) < half_width and abs(y) < edge - slope:
        return TOP if y < -slope else LEFT if x < 0 else RIGHT
    dark = min((x * x + y * y) / 1.6, 1)
    return tuple(glow + (night - glow) * dark for glow, night in zip(GLOW, NIGHT))


def pixel(column: int, row: int) -> bytes:
    def spread(place: int) -> list[float]:
        return [(place + (step + 0.5) / SAMPLES) / SIDE * 2 - 1 for step in range(SAMPLES)]

    colors = [color_at(x, y) for x in spread(column) for y in spread(row)]
    return bytes(round(sum(channel) / len(colors)) for channel in zip(*colors))


def build(title):
    icon = b"".join(pixel(column, row) for row in range(SIDE) for column in range(SIDE))
    title.pack(title.link(title.compile()), icon=titlekit.make_smdh("Cube", icon=icon))
