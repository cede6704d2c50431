#include "fs/title.h"

#include "base/log/log.h"
#include "fs/encryption.h"
#include "fs/region.h"

namespace fs {

namespace {

constexpr base::Log logger{"morvek_fs"};

constexpr u64 shortest_image = 0x105;

FsResult<Ncch> open_cartridge(std::shared_ptr<const RomImage> image) {
    const auto header = parse_ncsd_header(image->bytes());
    TRY(header);
    logger.info("NCSD cartridge, media id {:016X}, image size {} MiB", header->media_id,
                header->image_size >> 20);
    const NcsdPartition& game = header->partitions[0];
    if (game.size == 0) return FsError{fs_error::NoExecutablePartition{}};
    return Ncch::open(std::move(image), game.offset);
}

FsResult<u64> executable_offset(const Cia& cia) {
    const ContentChunk* content = cia.find_content(0);
    if (!content || !content->present) return FsError{fs_error::NoExecutablePartition{}};
    if (content->is_encrypted()) return FsError{fs_error::EncryptedCia{}};
    return content->offset;
}

FsResult<Ncch> open_archive(std::shared_ptr<const RomImage> image) {
    const auto cia = parse_cia(image->bytes());
    TRY(cia);
    if (cia->is_update()) return FsError{fs_error::NotAGame{"an update"}};
    if (cia->is_dlc()) return FsError{fs_error::NotAGame{"downloadable content"}};
    TRY(executable_offset(*cia));
    logger.info("CIA archive, title {:016X}", cia->title_id);
    return open_cia_executable(*cia, std::move(image));
}

FsResult<ExHeader> read_exheader(std::span<const u8> image, u64 partition_offset) {
    Region whole(image);
    const auto bytes = whole.bytes_at(partition_offset + ncch_header_size, exheader_size);
    TRY(whole.status());
    return parse_exheader(bytes);
}

FsResult<std::vector<ExeFsEntry>> read_exefs(std::span<const u8> image, u64 exefs_offset) {
    const auto rest = Region(image).from(exefs_offset);
    TRY(rest);
    return parse_exefs_header(rest->bytes(), exefs_offset);
}

} // namespace

FsResult<Ncch> Ncch::open(std::shared_ptr<const RomImage> image, u64 partition_offset) {
    const auto bytes = image->bytes();
    if (partition_offset > bytes.size()) return FsError{fs_error::NoExecutablePartition{}};
    const auto header = parse_ncch_header(bytes.subspan(partition_offset));
    TRY(header);
    if (is_encrypted(bytes.subspan(partition_offset), *header))
        return FsError{fs_error::EncryptedNcch{header->crypto_method()}};
    auto exheader = read_exheader(bytes, partition_offset);
    TRY(exheader);
    const u64 exefs_offset = partition_offset + header->exefs.offset;
    auto exefs = read_exefs(bytes, exefs_offset);
    TRY(exefs);

    Ncch partition{
        .header = *header,
        .exheader = std::move(*exheader),
        .exefs = std::move(*exefs),
        .image = std::move(image),
        .offset = partition_offset,
        .exefs_offset = exefs_offset,
    };
    if (header->has_romfs()) {
        auto romfs = locate_romfs(bytes, partition_offset + header->romfs.offset);
        if (!romfs) return romfs_unreadable(romfs.error());
        partition.romfs = std::move(*romfs);
    }
    return partition;
}

std::optional<std::span<const u8>> Ncch::exefs_section(std::string_view name) const {
    const auto newer = update ? update->exefs_section(name) : std::nullopt;
    return newer ? newer : own_exefs_section(name);
}

std::optional<std::span<const u8>> Ncch::own_exefs_section(std::string_view name) const {
    const auto entry = std::ranges::find(exefs, name, &ExeFsEntry::name);
    if (entry == exefs.end()) return std::nullopt;
    return base::slice(image->bytes(), exefs_offset + exefs_header_size + entry->offset, entry->size);
}

std::span<const u8> Ncch::exheader_bytes() const {
    return update ? update->exheader_bytes()
                  : image->bytes().subspan(offset + ncch_header_size, exheader_size);
}

void Ncch::link_update(Ncch newer) {
    exheader = newer.exheader;
    update = std::make_unique<Ncch>(std::move(newer));
}

FsResult<std::optional<ModCounts>> Ncch::lay_mods(const std::filesystem::path& mod_folder) {
    if (!romfs) return std::nullopt;
    auto layered = LayeredRomFs::build(*romfs, *image, mod_folder);
    TRY(layered);
    overlay = std::move(*layered);
    if (!overlay) return std::nullopt;
    return overlay->counts;
}

FsResult<Ncch> open_title_image(const std::filesystem::path& path) {
    auto image = RomImage::open(path);
    TRY(image);
    return open_title_image(std::move(*image));
}

FsResult<Ncch> open_title_image(std::shared_ptr<const RomImage> image) {
    const auto bytes = image->bytes();
    if (bytes.size() >= shortest_image) {
        if (is_ncsd(bytes)) return open_cartridge(std::move(image));
        if (is_cia(bytes)) return open_archive(std::move(image));
        if (is_ncch(bytes)) return Ncch::open(std::move(image), 0);
    }
    return FsError{fs_error::UnrecognizedFormat{}};
}

FsResult<Ncch> open_cia_executable(const Cia& cia, std::shared_ptr<const RomImage> image) {
    const auto offset = executable_offset(cia);
    TRY(offset);
    auto partition = Ncch::open(std::move(image), *offset);
    if (partition) partition->title_version = cia.title_version;
    return partition;
}

} // namespace fs
