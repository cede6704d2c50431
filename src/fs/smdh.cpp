#include "fs/smdh.h"

#include "base/text.h"
#include "fs/region.h"

namespace fs {

namespace {

constexpr u64 first_names_offset = 0x8;
constexpr u64 names_size = 0x200;
constexpr u64 publisher_offset = 0x180;
constexpr u64 regions_offset = 0x2018;
constexpr size_t max_name_length = 64;
constexpr u64 large_icon_offset = 0x24C0;

constexpr std::array<u32, 16> english_first{1, 0, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15};

/// The icon is stored in tiles of 8 x 8 pixels, each in Z order.
u32 stored_place(u32 x, u32 y) {
    const auto spread = [](u32 value) { return (value & 1) | (value & 2) << 1 | (value & 4) << 2; };
    const u32 tile = y / 8 * (smdh_icon_side / 8) + x / 8;
    return tile * 64 + (spread(x) | spread(y) << 1);
}

std::array<u8, 4> rgba_of(u16 rgb565) {
    const auto channel = [&](u32 low, u32 width) -> u8 {
        return bits(rgb565, low, width) * 255 / ((1u << width) - 1);
    };
    return {channel(11, 5), channel(5, 6), channel(0, 5), 255};
}

} // namespace

bool is_smdh(std::span<const u8> bytes) {
    return bytes.size() >= smdh_size && has_magic(bytes, 0, "SMDH");
}

std::optional<SmdhInfo> parse_smdh(std::span<const u8> bytes) {
    if (!is_smdh(bytes)) return std::nullopt;
    SmdhInfo info;
    for (const u32 language : english_first) {
        if (auto names = smdh_names(bytes, language)) {
            info.title = std::move(names->title);
            info.publisher = std::move(names->publisher);
            break;
        }
    }
    for (u32 y = 0; y < smdh_icon_side; ++y) {
        for (u32 x = 0; x < smdh_icon_side; ++x) {
            const auto pixel = base::load<u16>(&bytes[large_icon_offset + 2 * stored_place(x, y)]);
            base::store(&info.icon[4 * (y * smdh_icon_side + x)], rgba_of(pixel));
        }
    }
    return info;
}

std::optional<SmdhNames> smdh_names(std::span<const u8> smdh, u32 language) {
    const u64 record = first_names_offset + language * names_size;
    std::string title = smdh_utf16_field(smdh, record);
    if (title.empty()) return std::nullopt;
    return SmdhNames{std::move(title), smdh_utf16_field(smdh, record + publisher_offset)};
}

u32 smdh_regions(std::span<const u8> smdh) {
    return is_smdh(smdh) ? base::load<u32>(&smdh[regions_offset]) : 0;
}

std::string smdh_utf16_field(std::span<const u8> smdh, u64 offset) {
    base::ByteReader reader(smdh);
    reader.seek(offset);
    std::u16string units;
    while (units.size() < max_name_length) {
        const auto unit = reader.read<char16_t>();
        if (unit == 0) break;
        units += unit == u'\n' ? u' ' : unit;
    }
    return std::string(base::trim(base::to_utf8(units)));
}

} // namespace fs
