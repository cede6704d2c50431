// A quick digest that tells whether bytes have changed. No defence against somebody who wants a match.
#pragma once

#include <span>

#include "base/types.h"

namespace base {

/// FNV-1a, 64 bits.
constexpr u64 fnv1a(std::span<const u8> bytes) {
    u64 hash = 0xCBF29CE484222325;
    for (const u8 byte : bytes) hash = (hash ^ byte) * 0x100000001B3;
    return hash;
}

} // namespace base
