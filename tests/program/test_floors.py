"""The floors of the house hold: a folder can include what is below it, and nothing else."""

import graphlib
import json
import os
import re
import shlex
import subprocess
import unittest
from pathlib import Path

BUILD = Path(os.environ["BUILD_DIR"])
SOURCES = Path(__file__).resolve().parents[2] / "src"


def can_include(floor: str, header: str) -> bool:
    commands = json.loads((BUILD / "compile_commands.json").read_text())
    words = shlex.split(next(c["command"] for c in commands if c["file"].startswith(f"{SOURCES / floor}/")))
    include_path = [word for word in words if word.startswith("-I")]
    question = f'#if !__has_include("{header}")\n#error\n#endif\n'
    return subprocess.run([words[0], *include_path, "-E", "-x", "c++", "-"], input=question, text=True,
                          capture_output=True, cwd=BUILD).returncode == 0


def files_with(pattern: str) -> list[str]:
    return [str(file.relative_to(SOURCES)) for file in sorted(SOURCES.rglob("*"))
            if file.suffix in (".h", ".cpp") and re.search(pattern, file.read_text(), re.MULTILINE)]


class Floors(unittest.TestCase):
    def test_only_lower_floors_can_be_included(self):
        self.assertTrue(can_include("cpu", "memory/memory.h"))
        for floor, header in [("base", "memory/memory.h"), ("memory", "gpu/gpu.h"), ("fs", "memory/memory.h"),
                              ("gpu", "cpu/cpu.h"), ("recompiler", "core/system.h"), ("core", "frontend/app.h"),
                              ("core", "display/screen_layout.h")]:
            self.assertTrue((SOURCES / header).exists())
            self.assertFalse(can_include(floor, header), f"{floor} sees {header}")

    def test_nobody_climbs_out_of_the_window(self):
        self.assertEqual(files_with(r'#include "\.\.'), [])

    def test_only_the_lowest_floors_know_the_system(self):
        # The contract header is compiled into module libraries too, where there is no floor below it.
        allowed = ("base/", "platform/", "recompiler/abi/recomp/")
        self.assertEqual([name for name in files_with(r"^#\s*if.*(_WIN32|__linux__)") if not name.startswith(allowed)], [])

    def test_the_front_end_uses_the_consoles_door(self):
        self.assertEqual([name for name in files_with('#include "core/system.h"') if not name.startswith("core/")], [])

    def test_no_include_runs_in_a_circle(self):
        includes = {str(file.relative_to(SOURCES)): re.findall(r'#include "(.*)"', file.read_text())
                    for file in SOURCES.rglob("*.h")}
        graphlib.TopologicalSorter(includes).prepare()
