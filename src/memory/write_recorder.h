// Remembers the bytes that the guest writes, each with its value from before its first write, so that whoever
// watches a loop can tell what it changed. Its room is kept from one recording to the next.
#pragma once

#include <optional>
#include <span>
#include <vector>

#include "base/types.h"

namespace memory {

class WriteRecorder {
public:
    /// How many addresses a limited recording holds before it overflows. Up to here nothing is allocated.
    static constexpr size_t limit = 1024;

    struct OldByte {
        u32 address = 0;
        u8 value = 0;

        bool operator==(const OldByte&) const = default;
    };

    WriteRecorder();

    /// Both forget what was recorded.
    void start(bool limited);
    void stop();

    bool on() const { return on_; }
    bool overflowed() const { return overflowed_; }

    /// Only the first value of an address is kept.
    void note(u32 address, u8 old_value);
    /// In the order of their first writes.
    std::span<const OldByte> old_bytes() const { return old_bytes_; }
    std::optional<u8> old_value(u32 address) const;

private:
    /// The place in `index_` that belongs to the address, or the free place where it would go.
    size_t place_of(u32 address) const;
    void grow_index();

    bool on_ = false;
    bool limited_ = false;
    bool overflowed_ = false;
    std::vector<OldByte> old_bytes_;
    /// An open hash table, at most half full: 1 + a position in `old_bytes_`, or 0.
    std::vector<u32> index_;
};

} // namespace memory
