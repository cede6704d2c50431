"""The files that are built for wider vectors keep their instructions to themselves, and round like the others."""

import os
import re
import subprocess
import unittest
from pathlib import Path

BUILD = Path(os.environ["BUILD_DIR"])
SOURCES = Path(__file__).resolve().parents[2] / "src"


class WideVectors(unittest.TestCase):
    def listings(self, *tool: str):
        sources = sorted(SOURCES.rglob("*_avx*.cpp"))
        self.assertTrue(sources)
        for source in sources:
            name = source.relative_to(SOURCES)
            built = BUILD / "CMakeFiles" / f"{name.parts[0]}.dir" / "src" / f"{name}.o"
            yield name, subprocess.check_output([*tool, built], text=True)

    def test_no_product_is_fused_with_a_sum(self):
        for name, code in self.listings("objdump", "--disassemble"):
            self.assertEqual(re.findall(r"\bvfn?m(?:add|sub)\w+", code), [], name)

    def test_no_inline_function_is_offered_to_other_files(self):
        # The linker keeps any one copy of such a function, and this copy would crash an older processor.
        for name, symbols in self.listings("nm", "--demangle"):
            self.assertEqual(re.findall(r"^\w+ W (.*)", symbols, re.MULTILINE), [], name)
