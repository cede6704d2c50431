// A title's names and icon (SMDH): the ExeFS file "icon", or what a Download Play host sends with its offer.
#pragma once

#include <array>
#include <optional>
#include <span>
#include <string>

#include "base/types.h"

namespace fs {

inline constexpr u64 smdh_size = 0x36C0;
inline constexpr u32 smdh_icon_side = 48;

struct SmdhInfo {
    std::string title; ///< In English when there is one, else in the first language that has one, else empty.
    std::string publisher;
    std::array<u8, smdh_icon_side * smdh_icon_side * 4> icon{}; ///< RGBA, top row first.
};

struct SmdhNames {
    std::string title;
    std::string publisher;
};

/// Whether the bytes begin with a whole SMDH.
bool is_smdh(std::span<const u8> bytes);

std::optional<SmdhInfo> parse_smdh(std::span<const u8> bytes);

/// The regions whose consoles run the title: bit 0 is Japan, 1 America, 2 Europe and so on.
u32 smdh_regions(std::span<const u8> smdh);

/// The names in one of the sixteen languages; nothing when there is no title in it.
std::optional<SmdhNames> smdh_names(std::span<const u8> smdh, u32 language);

/// A name of up to 64 UTF-16 units, on one line and trimmed.
std::string smdh_utf16_field(std::span<const u8> smdh, u64 offset);

} // namespace fs
