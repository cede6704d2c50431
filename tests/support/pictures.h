// What tests keep for people to look at, in the folder that MORVEK_TEST_PICTURES names. Without that variable
// nothing is made or written.
#pragma once

#include <functional>
#include <span>
#include <string_view>
#include <vector>

#include "base/types.h"

void keep_file(std::string_view name, const std::function<std::vector<u8>()>& make);

/// Keeps RGBA8 rows, the top one first, as "<name>.png".
void keep_picture(std::string_view name, std::span<const u8> rgba, u32 width, u32 height);
