// Enhancements are cheats that come with the program, each for one build of one title. They stand in
// enhancements.txt, whose opening comment gives the format. The settings say which of them are on.
#pragma once

#include <span>

#include "core/cheats/cheat.h"

namespace core {

struct EnhancementEntry {
    std::string name;
    std::string author;
    std::string note;
    std::vector<std::string> lines;

    bool operator==(const EnhancementEntry&) const = default;
};

std::string_view builtin_enhancements();

/// `build` is "rev0" for a cartridge by itself, and "update 1.4" for one with that update.
std::vector<EnhancementEntry> parse_enhancements(u64 program_id, std::string_view build,
                                                 std::string_view text = builtin_enhancements());

std::vector<Cheat> load_enhancements(u64 program_id, std::string_view build,
                                     std::span<const std::string> switched_on);

} // namespace core
