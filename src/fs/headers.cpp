/*
 * Parses the fixed headers of a cartridge image, a partition and an ExeFS into structs whose
 * offsets and sizes are in bytes. The first two go through `after_signature`, which checks the
 * magic and returns the region that their field offsets count from. The field reads do not stop at
 * a failure; each parser asks for `status()` at the end, before it returns a result.
 */
#include "fs/headers.h"

#include "fs/region.h"

namespace fs {

namespace {

constexpr u64 signature_size = 0x100;
constexpr u64 media_unit = 0x200;
constexpr u64 exefs_slots = 10;

/// The header proper. Offsets into it are 0x100 lower than in the image.
FsResult<Region> after_signature(std::span<const u8> bytes, std::string_view magic) {
    auto header = Region(bytes).from(signature_size);
    TRY(header);
    TRY(header->expect_magic(magic));
    return header;
}

// The product is 64 bits wide, as `media_unit` is: 0x800000 units are 0x100000000 bytes, which a
// `u32` could not hold.
u64 units_at(Region& header, u64 offset) {
    return header.at<u32>(offset) * media_unit;
}

NcchArea area_at(Region& header, u64 offset) {
    return {units_at(header, offset), units_at(header, offset + 4)};
}

NcchArea hashed_area_at(Region& header, u64 offset) {
    return {units_at(header, offset), units_at(header, offset + 4), units_at(header, offset + 8)};
}

} // namespace

bool is_ncsd(std::span<const u8> image) {
    return has_magic(image, signature_size, "NCSD");
}

bool is_ncch(std::span<const u8> partition) {
    return has_magic(partition, signature_size, "NCCH");
}

FsResult<NcsdHeader> parse_ncsd_header(std::span<const u8> image) {
    auto fields = after_signature(image, "NCSD");
    TRY(fields);
    NcsdHeader header;
    header.image_size = units_at(*fields, 0x04);
    header.media_id = fields->at<u64>(0x08);
    // A partition's fields lie in three separate tables. Partition 2 has its offset at 0x30, its
    // size at 0x34 and its flags at 0x8A and 0x92.
    for (u64 i = 0; i < header.partitions.size(); ++i) {
        header.partitions[i] = {
            .offset = units_at(*fields, 0x20 + 8 * i),
            .size = units_at(*fields, 0x24 + 8 * i),
            .flag_a = fields->at<u8>(0x88 + i),
            .flag_b = fields->at<u8>(0x90 + i),
        };
    }
    TRY(fields->status());
    return header;
}

FsResult<NcchHeader> parse_ncch_header(std::span<const u8> partition) {
    auto fields = after_signature(partition, "NCCH");
    TRY(fields);
    NcchHeader header;
    header.flags = fields->at<std::array<u8, 8>>(0x88); // First, so that errors name it.
    header.content_size = units_at(*fields, 0x04);
    header.partition_id = fields->at<u64>(0x08);
    header.maker_code = fields->read_fixed_cstr(0x10, 2);
    header.version = fields->at<u16>(0x12);
    header.program_id = fields->at<u64>(0x18);
    header.product_code = fields->read_fixed_cstr(0x50, 16);
    header.exheader_size = fields->at<u32>(0x80);
    header.plain = area_at(*fields, 0x90);
    header.logo = area_at(*fields, 0x98);
    header.exefs = hashed_area_at(*fields, 0xA0);
    header.romfs = hashed_area_at(*fields, 0xB0);
    TRY(fields->status());
    return header;
}

FsResult<std::vector<ExeFsEntry>> parse_exefs_header(std::span<const u8> exefs, u64 exefs_offset) {
    Region header(exefs, exefs_offset);
    std::vector<ExeFsEntry> entries;
    for (u64 slot = 0; slot < exefs_slots; ++slot) {
        ExeFsEntry entry{
            .name = header.read_fixed_cstr(16 * slot, 8),
            .offset = header.at<u32>(16 * slot + 8),
            .size = header.at<u32>(16 * slot + 12),
        };
        // A slot with only a name or only a size still counts as used. The hash goes by the slot
        // and not by the place in `entries`, so a skipped slot does not shift the later ones: slot
        // 0 has its hash at 0x1E0, slot 1 at 0x1C0 and slot 9 at 0xC0.
        if (entry.name.empty() && entry.size == 0) continue;
        // The hashes run backwards from the header's end.
        entry.hash = header.at<std::array<u8, 32>>(exefs_header_size - 32 * (slot + 1));
        entries.push_back(std::move(entry));
    }
    // The loop runs on after a failed read, so this check keeps half-read entries from the caller.
    TRY(header.status());
    return entries;
}

} // namespace fs
