// CityHash64, version 1.1, without a seed. Other versions give other values, and texture packs have these in
// their files' names.
#pragma once

#include <span>

#include "base/types.h"

namespace base {

u64 city_hash64(std::span<const u8> bytes);

} // namespace base
