/*
 * Finds level 3 of a RomFS, copies its directory and file tables into a `RomFsView` and walks
 * their records. `locate_romfs` works out where level 3 lies behind the IVFC header and leaves the
 * rest to `parse_romfs_level3`. Records name their siblings and children by byte offsets into the
 * tables. `RomFsWalk` follows these links and hands out a record at most once, so damaged tables
 * cut a list short instead of looping. File data stays in the image and is sliced on demand.
 */
#include "fs/romfs.h"

#include "base/text.h"
#include "fs/region.h"

namespace fs {

namespace {

constexpr u64 ivfc_header_size = 0x60;
constexpr u32 ivfc_version = 0x10000;

FsError malformed(std::string_view reason) {
    return {fs_error::MalformedRomFs{reason}};
}

/// How far level 3 lies behind the IVFC header. Errors count from the header.
FsResult<u64> level3_distance(Region ivfc) {
    TRY(ivfc.expect_magic("IVFC"));
    const u32 version = ivfc.at<u32>(0x04);
    // A version that lies past the end reads as zero, so the miss must be reported before the
    // value is judged.
    TRY(ivfc.status());
    if (version != ivfc_version) return malformed("unexpected IVFC version");
    const u32 master_hash_size = ivfc.at<u32>(0x08);
    const u32 block_size_log2 = ivfc.at<u32>(0x4C);
    TRY(ivfc.status());
    // This also keeps the shift below within the width of a `u64`.
    if (block_size_log2 >= 32) return malformed("absurd level 3 block size");
    // With blocks of 0x1000 bytes, a master hash of 0x20 bytes gives 0x80 and so 0x1000, while one
    // of 0x1000 bytes gives 0x1060 and so 0x2000.
    return align_up(ivfc_header_size + master_hash_size, u64{1} << block_size_log2);
}

FsResult<RomFsHeader> read_level3_header(Region level3) {
    const u32 size = level3.at<u32>(0);
    TRY(level3.status());
    if (size != sizeof(RomFsHeader)) return malformed("level 3 header is not 0x28 bytes");
    const auto table_at = [&](u64 offset) {
        return RomFsHeader::Table{level3.at<u32>(offset), level3.at<u32>(offset + 4)};
    };
    const RomFsHeader header{size,           table_at(0x04), table_at(0x0C),
                             table_at(0x14), table_at(0x1C), level3.at<u32>(0x24)};
    TRY(level3.status());
    return header;
}

/// The record at `offset` with its name, whose length is the last word before it.
FsResult<std::span<const u8>> record_at(std::span<const u8> records, u64 offset, u64 record_size) {
    Region table(records);
    const u32 name_size = table.at<u32>(offset + record_size - 4);
    // Called for its bounds check alone; `status` then reports a name that runs past the table.
    table.bytes_at(offset + record_size, name_size);
    TRY(table.status());
    return records.subspan(offset, record_size + name_size);
}

// The initialisers run in the order written, so the reads have to follow the order of the fields
// in the record. The name is cut from behind the fixed part and doesn't move the reader.
RomFsDirEntry dir_entry(u32 offset, std::span<const u8> record) {
    base::ByteReader fields(record);
    return {
        .offset = offset,
        .name = decode_utf16_name(record.subspan(romfs_dir_record_size)),
        .parent = fields.read<u32>(),
        .next_sibling = fields.read<u32>(),
        .first_child = fields.read<u32>(),
        .first_file = fields.read<u32>(),
    };
}

RomFsFileEntry file_entry(u32 offset, std::span<const u8> record) {
    base::ByteReader fields(record);
    return {
        .offset = offset,
        .name = decode_utf16_name(record.subspan(romfs_file_record_size)),
        .parent = fields.read<u32>(),
        .next_sibling = fields.read<u32>(),
        .data_offset = fields.read<u64>(),
        .data_size = fields.read<u64>(),
    };
}

// Takes the list by value so that the match can be moved out. The first match in the list's order
// wins.
template <class Entry> std::optional<Entry> find_named(std::vector<Entry> entries, std::string_view name) {
    for (Entry& entry : entries)
        if (base::equal_ignoring_ascii_case(entry.name, name)) return std::move(entry);
    return std::nullopt;
}

} // namespace

FsResult<RomFsView> locate_romfs(std::span<const u8> image, u64 romfs_offset) {
    const auto romfs = Region(image).from(romfs_offset);
    TRY(romfs);
    const auto distance = level3_distance(Region(romfs->bytes()));
    TRY(distance);
    // `romfs_offset` is known to lie within the image and the distance is made of 32-bit values,
    // so the sum can't wrap.
    return parse_romfs_level3(image, romfs_offset + *distance);
}

FsResult<RomFsView> parse_romfs_level3(std::span<const u8> image, u64 level3_offset) {
    auto level3 = Region(image).from(level3_offset);
    TRY(level3);
    const auto header = read_level3_header(*level3);
    TRY(header);
    const auto dirs = level3->bytes_at(header->dirs.offset, header->dirs.size);
    const auto files = level3->bytes_at(header->files.offset, header->files.size);
    TRY(level3->status());
    // The view owns copies of both tables, so listing and lookup work without the image; reading a
    // file's bytes still needs it.
    return RomFsView{*header, {dirs.begin(), dirs.end()}, {files.begin(), files.end()}, level3_offset};
}

FsResult<RomFsDirEntry> romfs_root_dir(const RomFsView& view) {
    const auto record = record_at(view.dir_table, 0, romfs_dir_record_size);
    TRY(record);
    return dir_entry(0, *record);
}

// A new walk for this call starts with nothing taken, so the same directory can be listed again.
std::vector<RomFsFileEntry> romfs_dir_files(const RomFsView& view, const RomFsDirEntry& directory) {
    return RomFsWalk(view).files(directory);
}

std::vector<RomFsDirEntry> romfs_dir_subdirs(const RomFsView& view, const RomFsDirEntry& directory) {
    return RomFsWalk(view).subdirs(directory);
}

// Offset 0, the root, counts as seen from the start, so a link back to it ends the list.
RomFsWalk::RomFsWalk(const RomFsView& view)
    : dir_table{view.dir_table, romfs_dir_record_size, {0}}, file_table{view.file_table,
                                                                        romfs_file_record_size} {}

// Gives nothing at the end of a list, and likewise for a link that leaves the table or returns to
// a record already taken. Callers can't tell these apart and simply stop.
std::span<const u8> RomFsWalk::Table::take(u32 offset) {
    if (offset == romfs_none) return {};
    const auto record = record_at(records, offset, record_size);
    // Sound records do not overlap, so together they are no larger than their table.
    if (!record || bytes_taken + record->size() > records.size() || !seen.insert(offset).second) return {};
    bytes_taken += record->size();
    return *record;
}

std::vector<RomFsFileEntry> RomFsWalk::files(const RomFsDirEntry& directory) {
    std::vector<RomFsFileEntry> entries;
    // The next offset comes from the entry just stored. A record that was found includes its fixed
    // part and so isn't empty, which makes an empty one the end.
    for (u32 offset = directory.first_file;; offset = entries.back().next_sibling) {
        const auto record = file_table.take(offset);
        if (record.empty()) return entries;
        entries.push_back(file_entry(offset, record));
    }
}

std::vector<RomFsDirEntry> RomFsWalk::subdirs(const RomFsDirEntry& directory) {
    std::vector<RomFsDirEntry> entries;
    for (u32 offset = directory.first_child;; offset = entries.back().next_sibling) {
        const auto record = dir_table.take(offset);
        if (record.empty()) return entries;
        entries.push_back(dir_entry(offset, record));
    }
}

FsResult<RomFsFileEntry> romfs_find_file(const RomFsView& view, std::string_view path) {
    const auto root = romfs_root_dir(view);
    TRY(root);
    const FsError not_found{fs_error::PathNotFound{std::string(path)}};
    auto components = base::split(path, '/');
    // Empty components go, so `/a//b/` is looked up as `a/b`.
    std::erase(components, "");
    if (components.empty()) return not_found;

    // Some trees keep their contents in a nameless directory under the root. The search starts
    // there if there is one, otherwise in the root.
    RomFsDirEntry directory = find_named(romfs_dir_subdirs(view, *root), "").value_or(*root);
    // The last component is left out, since it names the file; those before it must be
    // directories.
    for (const std::string_view name : std::span(components).first(components.size() - 1)) {
        auto child = find_named(romfs_dir_subdirs(view, directory), name);
        if (!child) return not_found;
        directory = std::move(*child);
    }
    auto file = find_named(romfs_dir_files(view, directory), components.back());
    if (!file) return not_found;
    return std::move(*file);
}

std::optional<std::span<const u8>> romfs_file_bytes(const RomFsView& view, std::span<const u8> image,
                                                    const RomFsFileEntry& file) {
    // A sum that saturates lies past the image, so the result is nothing instead of bytes from a
    // wrapped offset.
    return base::slice(image, saturating_add(view.data_start(), file.data_offset), file.data_size);
}

std::string decode_utf16_name(std::span<const u8> bytes) {
    // A trailing odd byte is dropped: 5 bytes give 2 units.
    std::u16string units(bytes.size() / 2, u'\0');
    for (size_t i = 0; i < units.size(); ++i) units[i] = base::load<char16_t>(&bytes[2 * i]);
    return base::to_utf8(units);
}

} // namespace fs
