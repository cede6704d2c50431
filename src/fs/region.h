// How the readers of this folder look at an image: a slice of it that knows where it lies, so that an error
// can name the field that did not fit.
#pragma once

#include <limits>
#include <optional>
#include <span>
#include <string>

#include "base/bytes.h"
#include "fs/error.h"

namespace fs {

/// A read that does not fit gives zeros, and the first such read is what `status()` reports. A parser
/// therefore reads its fields in the order in which they are to be blamed, and asks once.
class Region {
public:
    /// `origin` is the offset that errors give to the first byte.
    explicit Region(std::span<const u8> contents, u64 origin = 0) : source(contents), start(origin) {}

    std::span<const u8> bytes() const { return source; }
    FsResult<void> status() const;

    /// Everything from `offset` on, which may be nothing.
    FsResult<Region> from(u64 offset) const;

    std::span<const u8> bytes_at(u64 offset, u64 size);
    template <class T> T at(u64 offset) {
        const auto field = bytes_at(offset, sizeof(T));
        return field.empty() ? T{} : base::load<T>(field.data());
    }
    template <class T> T big_endian_at(u64 offset) { return base::byte_swap(at<T>(offset)); }

    /// Up to the first NUL, with malformed UTF-8 replaced.
    std::string read_fixed_cstr(u64 offset, u64 width);

    /// `BadMagic` unless the region begins with these four characters.
    FsResult<void> expect_magic(std::string_view magic);

private:
    FsError out_of_range(u64 offset) const;

    std::span<const u8> source;
    u64 start;
    std::optional<u64> first_miss;
};

bool has_magic(std::span<const u8> bytes, u64 offset, std::string_view magic);

/// For offsets that a file states: a sum too large for 64 bits stays past the end of any image.
constexpr u64 saturating_add(u64 a, u64 b) {
    return a + std::min(b, std::numeric_limits<u64>::max() - a);
}

} // namespace fs
