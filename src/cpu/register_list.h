// The registers that a block transfer names, one bit each, as a range in ascending order.
#pragma once

#include <array>
#include <bit>

#include "base/types.h"

namespace cpu {

class RegisterList {
public:
    struct Iterator {
        u32 remaining;

        u32 operator*() const { return static_cast<u32>(std::countr_zero(remaining)); }
        void operator++() { remaining &= remaining - 1; }
        bool operator==(const Iterator&) const = default;
    };

    /// Takes the low sixteen bits.
    explicit RegisterList(u32 mask) : mask_(bits(mask, 0, 16)) {}

    Iterator begin() const { return {mask_}; }
    Iterator end() const { return {0}; }

    bool empty() const { return mask_ == 0; }
    bool contains(u32 index) const { return bit(mask_, index); }
    u32 size_in_bytes() const { return 4u * (ones[mask_ & 0xFF] + ones[mask_ >> 8]); }

    /// How far a transfer with an empty list moves its base.
    static constexpr u32 empty_list_size = 64;

private:
    /// The oldest hosts that we build for have no instruction that counts bits, and `std::popcount` is a call
    /// there.
    static constexpr std::array<u8, 256> ones = [] {
        std::array<u8, 256> table{};
        for (u32 byte = 0; byte < table.size(); ++byte) {
            table[byte] = static_cast<u8>(std::popcount(byte));
        }
        return table;
    }();

    u32 mask_;
};

} // namespace cpu
