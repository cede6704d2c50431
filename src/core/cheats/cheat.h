// A cheat is a short program of code lines that runs against guest memory before each frame. The `System`
// holds the title's list; the front end edits it between frames, on the same thread.
//
//   cheat_file.h    the text in which a player keeps cheats     engine.h        runs the list
//   enhancements.h  the cheats that come with the program       program.h       runs one cheat's lines
#pragma once

#include <map>
#include <string>
#include <string_view>
#include <vector>

#include "base/types.h"

namespace core {

struct System;

/// Two words of eight hexadecimal digits.
struct CheatLine {
    /// False when the text is no code; then the rest is zero.
    bool ok = false;
    u32 word = 0;
    /// The first word without its top digit.
    u32 address = 0;
    u32 value = 0;
    /// The first word's top digit, or its top two when they begin with D.
    u8 kind = 0;
};

/// A byte that an enhancement has changed.
struct SavedByte {
    u8 before = 0;
    u8 written = 0;

    bool operator==(const SavedByte&) const = default;
};
using SavedBytes = std::map<u32, SavedByte>;

struct Cheat {
    /// Makes a cheat that is switched off. Lines that are no codes stay in it, and do nothing.
    static Cheat create(std::string name, std::vector<std::string> lines,
                        std::vector<std::string> notes = {});

    std::string name;
    std::vector<std::string> notes;
    std::vector<std::string> lines;
    /// One for each of `lines`.
    std::vector<CheatLine> parsed;
    /// What it has changed, by guest address. Only an enhancement remembers this, to undo it when it is
    /// switched off.
    SavedBytes saved_bytes;
    bool enabled = false;
    bool is_enhancement = false;
};

/// The line must be trimmed. Any ASCII character may stand between the words.
CheatLine parse_cheat_line(std::string_view text);

/// The title's cheats, in the order in which they run. A change takes effect with the next frame.
std::vector<Cheat>& cheats_of(System& system);

} // namespace core
