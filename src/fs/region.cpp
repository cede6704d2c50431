/*
 * Reads a byte slice within its bounds: field reads go through `bytes_at`, which notes the first
 * miss, and `status` makes that an error.
 */
#include "fs/region.h"

#include "base/text.h"

namespace fs {

FsResult<void> Region::status() const {
    if (first_miss) return out_of_range(*first_miss);
    return {};
}

FsResult<Region> Region::from(u64 offset) const {
    // An offset equal to the size is fine and gives an empty region.
    if (offset > source.size()) return out_of_range(offset);
    // The starts add up, so errors from nested regions still count from the outermost origin.
    return Region(source.subspan(offset), start + offset);
}

std::span<const u8> Region::bytes_at(u64 offset, u64 size) {
    if (const auto field = base::slice(source, offset, size)) return *field;
    if (!first_miss) first_miss = offset;
    return {};
}

std::string Region::read_fixed_cstr(u64 offset, u64 width) {
    const std::string_view field = base::text_of(bytes_at(offset, width));
    return base::lossy_utf8(field.substr(0, field.find('\0')));
}

FsResult<void> Region::expect_magic(std::string_view magic) {
    using Magic = std::array<u8, 4>;
    // Loads four bytes, so `magic` must have at least that many.
    const auto expected = base::load<Magic>(base::bytes_of(magic).data());
    const auto got = at<Magic>(0);
    // Comes before the comparison, because a region that is too short reads as zeros and would
    // pass for a wrong magic.
    TRY(status());
    if (got != expected) return FsError{fs_error::BadMagic{start, expected, got}};
    return {};
}

FsError Region::out_of_range(u64 offset) const {
    return {fs_error::OutOfRange{saturating_add(start, offset), source.size()}};
}

bool has_magic(std::span<const u8> bytes, u64 offset, std::string_view magic) {
    const auto field = base::slice(bytes, offset, magic.size());
    return field && base::text_of(*field) == magic;
}

} // namespace fs
