/*
 * Finds out what an installable archive holds and where, without copying any content. The header's
 * sizes give the place of each section in turn, the title metadata lists the contents, and
 * `parse_cia` adds up their offsets. The other functions build on that to reach into a content's
 * partition for its RomFS, its encryption state or a nested archive. Numbers are read through a
 * `Region`, whose status is checked after a group of reads and not after each one.
 */
#include "fs/cia.h"

#include "base/text.h"
#include "fs/encryption.h"
#include "fs/headers.h"
#include "fs/region.h"
#include "fs/romfs.h"
#include "fs/smdh.h"

namespace fs {

namespace {

constexpr u64 header_size = 0x2020;
constexpr u64 present_bits_offset = 0x20;
constexpr u64 first_chunk_offset = 0x9C4;
constexpr u64 chunk_size = 0x30;
constexpr u64 smdh_offset_in_meta = 0x400;

/// Where the section after this one begins.
u64 next_section(u64 offset, u64 size) {
    constexpr u64 alignment = 64;
    // Rounds up to a multiple of 64: a header of 0x2020 bytes at 0 puts the next section at
    // 0x2040. The sizes come from the file, so the sums saturate; a wrapped one could point back
    // into the archive.
    return align_down(saturating_add(saturating_add(offset, size), alignment - 1), alignment);
}

struct Sections {
    u64 tmd;
    u64 contents;
};

// Each section's place depends on all the sizes before it, so the order is fixed: certificates,
// ticket, metadata, contents. The caller must check the region's status before relying on the
// result.
Sections locate_sections(Region& header, u64 own_size) {
    const u64 certificates = next_section(0, own_size);
    const u64 ticket = next_section(certificates, header.at<u32>(0x08));
    const u64 tmd = next_section(ticket, header.at<u32>(0x0C));
    return {tmd, next_section(tmd, header.at<u32>(0x10))};
}

/// The title metadata after its signature, whose length depends on its type.
FsResult<Region> tmd_header(const Region& archive, u64 tmd_offset) {
    constexpr std::array<u64, 6> signature_sizes{0x240, 0x140, 0x80, 0x240, 0x140, 0x80};
    auto tmd = archive.from(tmd_offset);
    TRY(tmd);
    const u32 type = bits(tmd->big_endian_at<u32>(0), 0, 16);
    // Checked before `type` is used, so that a failed read cannot pick a signature size.
    TRY(tmd->status());
    if (type >= signature_sizes.size()) return FsError{fs_error::MalformedCia{"unknown TMD signature type"}};
    return tmd->from(signature_sizes[type]);
}

FsResult<ContentChunk> read_chunk(const Region& tmd, u64 number) {
    // Record 2, for example, begins at 0x9C4 + 2 * 0x30 = 0xA24. The record states neither
    // `offset` nor `present`; `parse_cia` fills these in.
    auto record = tmd.from(first_chunk_offset + number * chunk_size);
    TRY(record);
    ContentChunk chunk;
    chunk.index = record->big_endian_at<u16>(4);
    chunk.size = record->big_endian_at<u64>(8);
    chunk.id = record->big_endian_at<u32>(0);
    chunk.type = record->big_endian_at<u16>(6);
    TRY(record->status());
    return chunk;
}

std::span<const u8> as_far_as_there(std::span<const u8> archive, const ContentChunk& content) {
    // The offset is limited first and the size then to what remains, so a content that begins past
    // the end gives an empty span.
    const auto rest = archive.subspan(std::min<u64>(content.offset, archive.size()));
    return rest.first(std::min<u64>(content.size, rest.size()));
}

std::optional<NcchHeader> partition_at(std::span<const u8> image, u64 offset) {
    if (offset > image.size()) return std::nullopt;
    auto header = parse_ncch_header(image.subspan(offset));
    if (!header) return std::nullopt;
    return std::move(*header);
}

/// Where a partition begins. A card and an archive number theirs alike; a bare partition is number 0.
std::optional<u64> partition_offset(std::span<const u8> image, u16 number) {
    if (const auto card = parse_ncsd_header(image)) {
        // `number` is not checked against the table, so callers must pass a valid partition
        // number.
        const NcsdPartition& partition = card->partitions[number];
        return partition.size != 0 ? std::optional(partition.offset) : std::nullopt;
    }
    if (is_cia(image)) {
        // An archive that cannot be parsed gives nothing here; it is not tried as a bare
        // partition.
        const auto cia = parse_cia(image);
        const ContentChunk* content = cia ? cia->find_content(number) : nullptr;
        return content && content->present ? std::optional(content->offset) : std::nullopt;
    }
    return number == 0 ? std::optional(u64{0}) : std::nullopt;
}

/// Searches a directory's files before its subdirectories, and of those the last one first.
std::optional<RomFsFileEntry> first_archive(const RomFsView& romfs) {
    const auto root = romfs_root_dir(romfs);
    if (!root) return std::nullopt;
    RomFsWalk walk(romfs);
    for (std::vector<RomFsDirEntry> pending{*root}; !pending.empty();) {
        const RomFsDirEntry directory = std::move(pending.back());
        pending.pop_back();
        for (RomFsFileEntry& file : walk.files(directory))
            if (base::ascii_lower(file.name).ends_with(".cia")) return std::move(file);
        for (RomFsDirEntry& child : walk.subdirs(directory)) pending.push_back(std::move(child));
    }
    return std::nullopt;
}

std::optional<ImageRange> first_archive_in(std::span<const u8> image, u64 partition) {
    const auto header = partition_at(image, partition);
    if (!header || header->romfs.size == 0) return std::nullopt;
    const auto romfs = locate_romfs(image, partition + header->romfs.offset);
    const auto file = romfs ? first_archive(*romfs) : std::nullopt;
    if (!file || !romfs_file_bytes(*romfs, image, *file)) return std::nullopt;
    return ImageRange{romfs->data_start() + file->data_offset, file->data_size};
}

} // namespace

const ContentChunk* Cia::find_content(u16 index) const {
    const auto found = std::ranges::find(contents, index, &ContentChunk::index);
    return found == contents.end() ? nullptr : &*found;
}

bool is_cia(std::span<const u8> bytes) {
    // The size test has to come first, as the load reads four bytes.
    return bytes.size() >= header_size && base::load<u32>(bytes.data()) == header_size;
}

FsResult<Cia> parse_cia(std::span<const u8> bytes) {
    Region archive(bytes);
    const Sections sections = locate_sections(archive, header_size);
    TRY(archive.status());
    auto tmd = tmd_header(archive, sections.tmd);
    TRY(tmd);
    // These offsets count from the end of the signature, where `tmd_header` makes its region
    // begin.
    Cia cia{.title_id = tmd->big_endian_at<u64>(0x4C), .title_version = tmd->big_endian_at<u16>(0x9C)};
    const u16 content_count = tmd->big_endian_at<u16>(0x9E);
    TRY(tmd->status());

    u64 offset = sections.contents;
    for (u64 number = 0; number < content_count; ++number) {
        auto chunk = read_chunk(*tmd, number);
        TRY(chunk);
        chunk->offset = offset;
        // One bit per content index, highest bit first: index 10 is bit 5 of byte 0x21. The
        // largest index, 65535, reads byte 0x201F, the last one of the header.
        chunk->present = bit(archive.at<u8>(present_bits_offset + chunk->index / 8), 7 - chunk->index % 8);
        // Contents that are listed but absent take no space. With contents from 0x3000, a present
        // one of 0x210 bytes puts the next present one at 0x3240, however many absent ones are
        // listed between them.
        if (chunk->present) offset = next_section(offset, chunk->size);
        cia.contents.push_back(*chunk);
    }
    return cia;
}

bool is_encrypted(const Cia& cia, std::span<const u8> bytes) {
    return std::ranges::any_of(cia.contents, [&](const ContentChunk& content) {
        // Settles two cases at once: an absent content does not count, and a present one that the
        // archive encrypts does, whatever its index.
        if (!content.present || content.is_encrypted()) return content.present;
        // A program runs without its manual.
        if (!cia.is_dlc() && content.index != 0) return false;
        const auto partition = as_far_as_there(bytes, content);
        const auto header = parse_ncch_header(partition);
        // A partition whose header cannot be parsed counts as not encrypted.
        return header && is_encrypted(partition, *header);
    });
}

std::optional<ImageRange> cia_content_romfs(const Cia& cia, const RomImage& image, u16 content_index) {
    const ContentChunk* content = cia.find_content(content_index);
    if (!content || !content->present) return std::nullopt;
    const auto header = partition_at(image.bytes(), content->offset);
    if (!header || !header->has_romfs()) return std::nullopt;
    const u64 start = content->offset + header->romfs.offset;
    const auto romfs = locate_romfs(image.bytes(), start);
    if (!romfs) return std::nullopt;
    // If level 3 were to begin past the stated end, the subtraction below would wrap; this makes
    // the size 0 instead.
    const u64 end = std::max(start + header->romfs.size, romfs->level3_offset);
    return ImageRange{romfs->level3_offset, end - romfs->level3_offset};
}

std::optional<std::span<const u8>> cia_smdh(std::span<const u8> bytes) {
    Region archive(bytes);
    // Uses the header size that the file states, while `parse_cia` uses the fixed one.
    const Sections sections = locate_sections(archive, archive.at<u32>(0x00));
    const u64 meta_size = archive.at<u32>(0x14);
    const u64 meta = next_section(sections.contents, archive.at<u64>(0x18));
    const auto smdh = archive.bytes_at(saturating_add(meta, smdh_offset_in_meta), smdh_size);
    // The failures of all the reads above are caught here, before the bytes are handed out.
    if (!archive.status() || meta_size < smdh_offset_in_meta + smdh_size || !is_smdh(smdh))
        return std::nullopt;
    return smdh;
}

std::string title_version_text(u16 version) {
    // Version 1040 is 1 * 1024 + 1 * 16 + 0, which gives "1.1.0".
    return fmt::format("{}.{}.{}", bits(version, 10, 6), bits(version, 4, 6), bits(version, 0, 4));
}

std::optional<ImageRange> find_dlp_child(std::span<const u8> image) {
    // Partitions 6 and 7 hold archives too, which are system updates.
    for (const u16 number : {2, 0})
        if (const auto partition = partition_offset(image, number))
            if (const auto child = first_archive_in(image, *partition)) return child;
    return std::nullopt;
}

} // namespace fs
