"""Packs our own guest programs into title images, and takes such images apart again.

The kit shares no code with the emulator, so that each is a check on the other. Everything
works on bytes, and what cannot be done raises `KitError`.

    cxi = titlekit.make_cxi(elf, program_id=0x000400000FF00100, name="hello", romfs={"a/b.bin": b"..."})
    cci = titlekit.make_cci(cxi)
    cia = titlekit.make_cia([cxi])
"""

from .binary import KitError
from .blz import blz_compress, blz_decompress
from .cia import dlc_id, make_cia, make_dlc, make_update, read_cia, title_version, update_id
from .cro import ByIndex, ByName, ByTag, read_module
from .elf import Elf
from .exheader import Needs, make_exheader
from .modules import make_cro, make_crs
from .ncch import lock_partition, make_cxi, make_data_partition, read_partition
from .ncsd import make_cci, read_cci
from .patches import make_bps, make_ips
from .program import Program, Segment, program_from_elf
from .romfs import make_level3, make_romfs, read_level3, read_romfs, read_tree
from .smdh import make_smdh, pattern_icon
