// The system font that titles draw text with, as the memory block that the applet service hands them: a
// header of 128 bytes and a CFNT font. Where the user has no dump of a console's, one is made from the
// computer's fonts.
#pragma once

#include <filesystem>
#include <optional>
#include <span>
#include <vector>

#include "base/types.h"

namespace memory {
struct Memory;
}

namespace core {

/// The font's place in the block.
inline constexpr u32 font_start = 0x80;
/// Where the font says how large it is.
inline constexpr u32 font_size_field = 12;

/// The user's dump, from the working or the data folder. A file that is no font block is passed over.
std::optional<std::vector<u8>> read_font_dump(const std::optional<std::filesystem::path>& data_dir);

/// The font of the dump, or else the stand-in, as a file: its pointers count from its own start.
std::vector<u8> shared_font_file(const std::optional<std::filesystem::path>& data_dir);

/// The stand-in, with its pointers set for a block at `base`. The glyphs are drawn once for the process.
std::vector<u8> shared_font_image(u32 base);

/// Whether the bytes look like a font block.
bool holds_shared_font(std::span<const u8> block);

/// Sets the font's pointers for a block at `address`, and tells whether they were set for another one.
/// Whatever the font's own fields say, nothing outside the block is written.
bool move_font_pointers(std::span<u8> block, u32 address);

/// The same in a block of `size` bytes that the title has just mapped.
void relocate_shared_font(memory::Memory& memory, u32 address, u32 physical_address, u32 size);

} // namespace core
