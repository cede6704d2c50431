// The system font that titles draw text with, as the memory block that the applet service hands them: a
// header of 128 bytes and a CFNT font. Where the user has no dump of a console's, one is made from the
// computer's fonts.
#pragma once

#include <span>
#include <vector>

#include "base/types.h"

namespace memory {
struct Memory;
}

namespace core {

/// The stand-in, with its pointers set for a block at `base`. The glyphs are drawn once for the process.
std::vector<u8> shared_font_image(u32 base);

/// Whether the bytes look like a font block.
bool holds_shared_font(std::span<const u8> block);

/// Moves the pointers of the font in a block of `size` bytes to where the title has just mapped it. Whatever
/// the font's own fields say, nothing outside the block is written.
void relocate_shared_font(memory::Memory& memory, u32 address, u32 physical_address, u32 size);

} // namespace core
