/*
 * Answers a title's request for a file in an archive that has no host folder with a name and a
 * source of bytes. open_rom_archive() reads the words of the guest path and picks a route by
 * archive id, then by media type. The helpers answer with a range of an image, a layered overlay
 * or bytes that the file owns, and what cannot be found ends as nullopt. The RomFS names made here
 * also work as keys: rom_files_named() opens the candidates again and compares names, so a changed
 * spelling breaks that way back.
 */
#include "core/services/fs/rom_archives.h"

#include "base/text.h"
#include "core/services/fs/log.h"
#include "core/services/fs/system_archives.h"

#include "core/system.h"

namespace core {

namespace {

// Open names are built with it and rom_files_named() takes it off again, as in "dlc:/3" for
// content 3.
constexpr std::string_view dlc_prefix = "dlc:/";

/// The part of a title that a path names.
enum class SelfNcchPath : u32 { romfs = 0, code = 1, exefs = 2, update_romfs = 5 };

struct TitlePart {
    SelfNcchPath path{};
    /// The name of a file in the ExeFS, such as "icon".
    std::string name = ".code";
};

/// The part that a file's path names, in its words from `first` on.
TitlePart read_part(memory::Memory& memory, GuestPath path, u32 first) {
    // Eight bytes fill the two words behind the type, hence the check for `first + 3` words: with
    // `first` = 2, the type is word 2 and the name words 3 and 4.
    constexpr u32 name_length = 8;
    // The title chooses this number and nothing limits it to the enumerators, so code that
    // switches on it needs a way out for others.
    TitlePart part{SelfNcchPath{read_word(memory, path.address, first)}};
    if (part.path != SelfNcchPath::exefs || !path.has_words(first + 3)) return part;
    std::string name = memory.read_cstring(path.address + (first + 1) * sizeof(u32), name_length);
    if (!name.empty()) part.name = std::move(name);
    return part;
}

struct NandArchive {
    u64 program_id;
    std::string_view name;
    std::vector<u8> (*build)(const BootConfig&);
};

// An archive that opens with size zero, where an id that is not in the table does not open at all.
std::vector<u8> no_bytes(const BootConfig&) {
    return {};
}

constexpr NandArchive nand_archives[] = {
    {0x0004009B'00010202, "Mii data",
     [](const BootConfig& config) { return mii_data_archive(config.data_dir); }},
    {0x0004009B'00010402, "region manifest", [](const BootConfig&) { return region_manifest_archive(); }},
    {0x0004009B'00010602, "TLS root certificates", no_bytes},
    {0x0004009B'00014002, "shared font",
     [](const BootConfig& config) { return shared_font_archive(config.data_dir); }},
    {0x000400DB'00010302, "bad word list", [](const BootConfig&) { return bad_word_list_archive(); }},
};

std::optional<OpenFile> open_nand_archive(const BootConfig& config, u64 program_id) {
    const auto archive = std::ranges::find(nand_archives, program_id, &NandArchive::program_id);
    if (archive == std::end(nand_archives)) {
        fs_log.warn("fs: unknown NAND shared archive {:08X}/{:08X}", program_id >> 32,
                    static_cast<u32>(program_id));
        return std::nullopt;
    }
    std::vector<u8> image = archive->build(config);
    fs_log.debug("fs: opened the system's {} ({} bytes)", archive->name, image.size());
    return OpenFile{fmt::format("nand:/{}", archive->name), file_source::Owned{std::move(image)}};
}

std::optional<OpenFile> open_romfs(const fs::Ncch& partition, std::string_view name) {
    const auto opened = [&](u64 size, FileSource source) {
        fs_log.debug("fs: opened {}, {} MiB", name, size >> 20);
        return OpenFile{std::string(name), std::move(source)};
    };
    // The overlay goes first, even for a partition without a RomFS of its own.
    if (partition.overlay)
        return opened(partition.overlay->size, file_source::Layered{partition.overlay, partition.image});
    if (!partition.romfs) return std::nullopt;

    const u64 start = partition.romfs->level3_offset;
    // `start` counts from the beginning of the image, so the end has to as well. With the
    // partition at 0x4000 and its RomFS at 0x1000, 0x3000 long, the end is 0x8000, and a `start`
    // of 0x6000 leaves 0x2000 bytes.
    const u64 end = partition.offset + partition.header.romfs.offset + partition.header.romfs.size;
    // A start behind the end gives size 0 instead of an unsigned number that wraps round.
    const u64 size = end - std::min(start, end);
    return opened(size, file_source::ImageRange{partition.image, start, size});
}

std::optional<OpenFile> open_exefs_file(const fs::Ncch& game, const std::string& name) {
    const auto file = game.exefs_section(name);
    if (!file) return std::nullopt;
    return OpenFile{"exefs:/" + name, file_source::Owned{{file->begin(), file->end()}}};
}

std::optional<OpenFile> open_self_ncch(const LoadedTitle& title, const TitlePart& part) {
    if (!title.game) return std::nullopt;
    const fs::Ncch& game = *title.game;
    switch (part.path) {
    case SelfNcchPath::romfs: return open_romfs(game, "romfs:/");
    case SelfNcchPath::code:
    case SelfNcchPath::exefs: return open_exefs_file(game, part.name);
    // Without an update, or with one that has no RomFS, the game's own opens, and the name tells
    // which it was.
    case SelfNcchPath::update_romfs:
        // Many updates change only the code.
        if (auto romfs = game.update ? open_romfs(*game.update, "patch:/") : std::nullopt) return romfs;
        return open_romfs(game, "romfs:/");
    }
    fs_log.warn("fs: SelfNCCH path type {} is not implemented", static_cast<u32>(part.path));
    return std::nullopt;
}

std::optional<OpenFile> open_dlc_content(const DlcTitle& dlc, u16 content, SelfNcchPath path) {
    const u64 id = dlc.cia.title_id;
    if (path != SelfNcchPath::romfs) {
        fs_log.warn("fs: DLC {:016X} opened as path type {}, which DLC does not have", id,
                    static_cast<u32>(path));
        return std::nullopt;
    }
    const auto romfs = cia_content_romfs(dlc.cia, *dlc.image, content);
    if (!romfs) {
        fs_log.warn("fs: DLC {:016X} has no content {}", id, content);
        return std::nullopt;
    }
    fs_log.debug("fs: opened DLC {:016X} content {}, {} KiB", id, content, romfs->size >> 10);
    return OpenFile{fmt::format("{}{}", dlc_prefix, content),
                    file_source::ImageRange{dlc.image, romfs->offset, romfs->size}};
}

/// The game and its update count as installed too.
std::optional<OpenFile> open_dlc_file(const LoadedTitle& title, u64 program_id, u16 content,
                                      const TitlePart& part) {
    if (!title.game) return std::nullopt;
    const fs::Ncch& game = *title.game;
    if (program_id == game.header.program_id) return open_self_ncch(title, part);
    // Under the update's own id, type 0 means the update's RomFS, while open_self_ncch() would
    // take it for the game's. So it is turned into type 5; other types pass as they are.
    if (game.update && program_id == game.update->header.program_id)
        return open_self_ncch(title, part.path == SelfNcchPath::romfs ? TitlePart{SelfNcchPath::update_romfs}
                                                                      : part);
    if (const DlcTitle* dlc = title.find_dlc(program_id)) return open_dlc_content(*dlc, content, part.path);
    fs_log.warn("fs: {:016X} is not on the SD card", program_id);
    return std::nullopt;
}

std::optional<OpenFile> open_ncch_file(System& system, NcchPath archive, GuestPath path) {
    // Words 0 and 1 can be read unchecked, as open_rom_archive() lets only paths of three or more
    // words through.
    const u32 access = read_word(system.memory, path.address, 0);
    // Only the low 16 bits count, so 0x00010002 means content 2.
    const auto content = static_cast<u16>(read_word(system.memory, path.address, 1));
    const TitlePart part = read_part(system.memory, path, 2);
    if (access != 0) {
        fs_log.warn("fs: NCCH archive access type {} is not implemented", access);
        return std::nullopt;
    }
    switch (archive.media_type) {
    case MediaType::nand: return open_nand_archive(system.config, archive.program_id);
    case MediaType::sd_card: return open_dlc_file(system.title, archive.program_id, content, part);
    case MediaType::game_card: return open_self_ncch(system.title, part);
    }
    fs_log.warn("fs: NCCH archive media type {} is not implemented ({:016X})",
                static_cast<u32>(archive.media_type), archive.program_id);
    return std::nullopt;
}

} // namespace

std::optional<OpenFile> open_rom_archive(System& system, const OpenArchive& archive, GuestPath path) {
    if (archive.id == ArchiveId::self_ncch) {
        // A path without words means the title's RomFS, the default of TitlePart.
        return open_self_ncch(system.title,
                              path.has_words(1) ? read_part(system.memory, path, 0) : TitlePart{});
    }
    if (archive.id == ArchiveId::ncch && path.has_words(3))
        return open_ncch_file(system, archive.ncch_path.value_or(NcchPath{}), path);
    fs_log.warn("fs: unknown archive 0x{:08X}", static_cast<u32>(archive.id));
    return std::nullopt;
}

std::vector<FileSource> rom_files_named(const LoadedTitle& title, std::string_view name) {
    std::vector<FileSource> sources;
    const auto add = [&](std::optional<OpenFile> file) {
        if (file && file->name == name) sources.push_back(std::move(file->source));
    };
    if (title.game) add(open_romfs(*title.game, "romfs:/"));
    if (title.game && title.game->update) add(open_romfs(*title.game->update, "patch:/"));
    // substr() throws when it starts behind the end, so the start is held to the length of shorter
    // names. The number is used only if the prefix fits as well.
    const auto content = base::parse_integer<u16>(name.substr(std::min(dlc_prefix.size(), name.size())));
    if (name.starts_with(dlc_prefix) && content)
        for (const DlcTitle& dlc : title.dlc) add(open_dlc_content(dlc, *content, SelfNcchPath::romfs));
    return sources;
}

} // namespace core
