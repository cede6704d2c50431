// Pictures for people to look at.
#pragma once

#include <span>
#include <string_view>

#include "base/types.h"

/// Writes RGBA8 rows, top one first, as "<name>.png" into the folder that MORVEK_TEST_PICTURES names. Without
/// that variable it does nothing.
void keep_picture(std::string_view name, std::span<const u8> rgba, u32 width, u32 height);
