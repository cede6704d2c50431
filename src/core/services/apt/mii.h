// The Mii selector, which always picks the console's one Mii.
#pragma once

#include <array>
#include <vector>

#include "base/types.h"

namespace core {

std::array<u8, 96> console_mii();

/// The 132 bytes that the applet hands back.
std::vector<u8> mii_selector_result();

} // namespace core
