#include "recompiler/image/rom.h"

#include <algorithm>

#include "base/bytes.h"
#include "fs/blz.h"
#include "fs/encryption.h"

namespace recompiler {
namespace {

using base::ByteReader;
using base::fail;
using base::load;
using base::Result;
using Bytes = std::span<const u8>;

constexpr u64 media_unit = 0x200;
constexpr u64 header_size = 0x200;
constexpr u32 magic_at = 0x100;

namespace ncsd {
constexpr u32 first_partition_at = 0x120;
}

namespace cia {
constexpr u32 header_size = 0x2020;
constexpr u32 certificates_size_at = 0x08;
constexpr u32 ticket_size_at = 0x0C;
constexpr u32 tmd_size_at = 0x10;
constexpr u32 content_index_at = 0x20;
constexpr u64 alignment = 64;
} // namespace cia

/// Big-endian, and counted from the end of the signature.
namespace tmd {
constexpr u32 signature_sizes[] = {576, 320, 128, 576, 320, 128};
constexpr u32 title_kind_at = 0x4C;
constexpr u32 update_kind = 0x0004000E;
constexpr u32 downloadable_kind = 0x0004008C;
constexpr u32 content_count_at = 0x9E;
constexpr u32 records_at = 0x9C4;
constexpr u32 record_size = 48;
} // namespace tmd

base::Error cut_short() {
    return {"failed to fill whole buffer"};
}

Result<Bytes> read_at(Bytes file, u64 offset, u64 size) {
    const std::optional<Bytes> bytes = base::slice(file, offset, size);
    if (!bytes) return cut_short();
    return *bytes;
}

bool has_magic(Bytes header, u32 offset, std::string_view magic) {
    return base::text_of(header.subspan(offset)).starts_with(magic);
}

/// The records of the contents that a game's archive lists.
Result<Bytes> content_records(Bytes metadata) {
    ByteReader reader(metadata);
    const u32 signature = reader.big_endian_at<u32>(0) & 0xFFFF;
    if (signature >= std::size(tmd::signature_sizes)) return fail("the .cia's TMD has an unknown signature");
    const u32 start = tmd::signature_sizes[signature];

    const u32 kind = reader.big_endian_at<u32>(start + tmd::title_kind_at);
    if (kind == tmd::update_kind) return fail("this .cia is an update, not a game");
    if (kind == tmd::downloadable_kind) return fail("this .cia is downloadable content, not a game");

    const u32 count = reader.big_endian_at<u16>(start + tmd::content_count_at);
    if (!reader.ok()) return cut_short();
    if (count == 0) return Bytes{};
    return read_at(metadata, start + tmd::records_at, count * tmd::record_size);
}

Result<u64> find_cia_executable(Bytes file) {
    const Result<Bytes> header = read_at(file, 0, cia::header_size);
    TRY(header);
    const auto padded_size = [&](u32 at) { return align_up(load<u32>(&(*header)[at]), cia::alignment); };
    const u64 tmd_start = align_up(cia::header_size, cia::alignment) +
                          padded_size(cia::certificates_size_at) + padded_size(cia::ticket_size_at);
    const Result<Bytes> metadata = read_at(file, tmd_start, load<u32>(&(*header)[cia::tmd_size_at]));
    TRY(metadata);
    const Result<Bytes> records = content_records(*metadata);
    TRY(records);

    u64 offset = tmd_start + padded_size(cia::tmd_size_at);
    for (size_t at = 0; at < records->size(); at += tmd::record_size) {
        ByteReader record(records->subspan(at));
        const u16 index = record.big_endian_at<u16>(4);
        const bool encrypted = bit(record.big_endian_at<u16>(6), 0);
        const u64 size = record.big_endian_at<u64>(8);

        const bool present = bit((*header)[cia::content_index_at + index / 8], 7 - index % 8);
        if (!present) continue;
        if (index == 0 && encrypted) return fail("the .cia is encrypted, it has to be decrypted first");
        if (index == 0) return offset;
        offset += align_up(std::min<u64>(size, file.size()), cia::alignment);
    }
    return fail("the .cia has no executable");
}

Result<u64> find_partition(Bytes file) {
    const Result<Bytes> header = read_at(file, 0, header_size);
    TRY(header);
    if (has_magic(*header, magic_at, "NCCH")) return u64{0};
    if (has_magic(*header, magic_at, "NCSD"))
        return load<u32>(&(*header)[ncsd::first_partition_at]) * media_unit;
    if (load<u32>(header->data()) == cia::header_size) return find_cia_executable(file);
    return fail("not a 3DS cartridge image, .cia or executable");
}

struct ExeFsEntry {
    char name[8];
    u32 offset;
    u32 size;
};

std::optional<ExeFsEntry> find_code_entry(Bytes exefs_header) {
    constexpr size_t slots = 10;
    for (const ExeFsEntry& entry : load<std::array<ExeFsEntry, slots>>(exefs_header.data())) {
        const std::string_view name(entry.name, sizeof entry.name);
        if (name.substr(0, name.find('\0')) == ".code") return entry;
    }
    return std::nullopt;
}

/// A dump may be decrypted except for its ExeFS, which then seems to have no .code.
base::Error missing_code_error(bool marked_plain) {
    if (marked_plain) return fail("the ExeFS has no .code");
    return fail("the dump is encrypted, it has to be decrypted first (the ExeFS has no .code)");
}

/// More lenient than the console's own reader, which also wants a known version and a sane block size.
std::optional<fs::RomFsView> open_romfs(Bytes file, u64 offset) {
    constexpr u32 ivfc_size = 0x60;
    constexpr u32 master_hash_size_at = 0x08;
    constexpr u32 block_size_log2_at = 0x4C;

    const Result<Bytes> ivfc = read_at(file, offset, ivfc_size);
    if (!ivfc || !has_magic(*ivfc, 0, "IVFC")) return std::nullopt;
    const u64 block_size = u64{1} << std::min(load<u32>(&(*ivfc)[block_size_log2_at]), 31u);
    const u64 hashes_end = u64{ivfc_size} + load<u32>(&(*ivfc)[master_hash_size_at]);

    auto view = fs::parse_romfs_level3(file, offset + align_up(hashes_end, block_size));
    if (!view) return std::nullopt;
    return std::move(*view);
}

Result<void> read_partition(TitleImage& title, u64 start) {
    const Bytes file = title.file.bytes();
    const Result<Bytes> read = read_at(file, start, header_size);
    TRY(read);
    const auto header = fs::parse_ncch_header(*read);
    if (!header) return fail("the executable partition has no NCCH header");
    if (is_encrypted(file.subspan(start), *header))
        return fail("the dump is encrypted, it has to be decrypted first");
    title.program_id = header->program_id;

    const Result<Bytes> exheader = read_at(file, start + header_size, exheader_size);
    TRY(exheader);
    title.exheader = parse_exheader(*exheader);

    const u64 exefs_start = start + header->exefs.offset;
    const Result<Bytes> exefs_header = read_at(file, exefs_start, header_size);
    TRY(exefs_header);
    const std::optional<ExeFsEntry> code = find_code_entry(*exefs_header);
    if (!code) return missing_code_error(header->states_no_encryption());
    title.code_offset = exefs_start + header_size + code->offset;
    title.code_size = code->size;

    if (header->has_romfs()) title.romfs = open_romfs(file, start + header->romfs.offset);
    return {};
}

std::string_view describe(fs::BlzFault fault) {
    switch (fault) {
    case fs::BlzFault::shorter_than_footer: return "compressed code shorter than its footer";
    case fs::BlzFault::footer_points_outside: return "the compressed code's footer points outside it";
    case fs::BlzFault::reference_truncated: return "a back reference is cut short";
    case fs::BlzFault::run_underflows_output: return "a run goes past the start";
    case fs::BlzFault::run_reads_past_output: break;
    }
    return "a run reads past the end";
}

Result<std::vector<u8>> decompress_code(Bytes packed) {
    auto code = fs::blz_decode(packed);
    if (!code) return fail("{}", describe(code.error()));
    return std::move(*code);
}

} // namespace

Result<TitleImage> read_title_image(const std::filesystem::path& path) {
    Result<base::FileMap> file = base::FileMap::open(path);
    TRY(file);
    const Result<u64> partition = find_partition(file->bytes());
    TRY(partition);
    TitleImage title{.file = std::move(*file)};
    TRY(read_partition(title, *partition));
    return title;
}

Result<std::vector<u8>> read_code(const TitleImage& title) {
    const Result<Bytes> stored = read_at(title.file.bytes(), title.code_offset, title.code_size);
    TRY(stored);
    if (title.exheader.compressed) return decompress_code(*stored);
    return std::vector<u8>(stored->begin(), stored->end());
}

ExHeaderInfo parse_exheader(Bytes bytes) {
    constexpr u32 flags_at = 0x0D;
    constexpr u32 text_at = 0x10;
    constexpr u32 rodata_at = 0x20;
    constexpr u32 data_at = 0x30;

    ByteReader reader(bytes);
    return {.text = reader.at<CodeSegmentInfo>(text_at),
            .rodata = reader.at<CodeSegmentInfo>(rodata_at),
            .data = reader.at<CodeSegmentInfo>(data_at),
            .compressed = bit(reader.at<u8>(flags_at), 0)};
}

} // namespace recompiler
