// A value decoded from registers, kept with the words it came from so that the next draw can skip the
// decoding.
#pragma once

#include <algorithm>
#include <array>
#include <initializer_list>
#include <optional>

#include "gpu/registers.h"

namespace gpu {

struct RegisterRange {
    u32 first = 0;
    u32 count = 1;
};

template <class Value, size_t Words> class RegisterCache {
public:
    /// `ranges` names the `Words` registers that `decode` reads.
    template <class Decode>
    const Value& get(const Registers& registers, std::initializer_list<RegisterRange> ranges, Decode decode) {
        std::array<u32, Words> key{};
        auto next = key.begin();
        for (const RegisterRange range : ranges)
            next = std::copy_n(registers.begin() + range.first, range.count, next);
        if (!value || key != decoded_from) {
            value = decode(registers);
            decoded_from = key;
        }
        return *value;
    }

private:
    std::array<u32, Words> decoded_from{};
    std::optional<Value> value;
};

} // namespace gpu
