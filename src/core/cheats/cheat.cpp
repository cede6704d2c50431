/*
 * Turns cheat text into numbers once, when a cheat is made, so that running it needs no parsing. A
 * line that is no code still gets an entry, which keeps `parsed[i]` matched to `lines[i]`.
 */
#include "core/cheats/cheat.h"

#include "base/text.h"

#include "core/system.h"

namespace core {

Cheat Cheat::create(std::string name, std::vector<std::string> lines, std::vector<std::string> notes) {
    Cheat cheat{.name = std::move(name), .notes = std::move(notes), .lines = std::move(lines)};
    for (const std::string& line : cheat.lines) cheat.parsed.push_back(parse_cheat_line(line));
    return cheat;
}

CheatLine parse_cheat_line(std::string_view text) {
    constexpr size_t digits = 8;
    if (text.size() != 2 * digits + 1 || static_cast<u8>(text[digits]) >= 0x80) return {};
    const auto word = base::parse_integer<u32>(text.substr(0, digits), 16);
    const auto value = base::parse_integer<u32>(text.substr(digits + 1), 16);
    if (!word || !value) return {};

    // The word D3000000 gives kind 0xD3 and address 0x03000000, while 00200004 gives kind 0 and
    // address 0x00200004.
    const u32 top_digit = bits(*word, 28, 4);
    return {.ok = true,
            .word = *word,
            .address = bits(*word, 0, 28),
            .value = *value,
            .kind = static_cast<u8>(top_digit == 0xD ? bits(*word, 24, 8) : top_digit)};
}

std::vector<Cheat>& cheats_of(System& system) {
    return system.cheats;
}

} // namespace core
