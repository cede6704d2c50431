// Loads updates and add-on content, which never make a boot fail, and warns of files that end early.
#include "base/text.h"
#include "core/loader/loader.h"
#include "core/loader/log.h"
#include "fs/region.h"

#include "core/system.h"

namespace core {

namespace {

using base::path_to_text;
using std::filesystem::path;

struct Archive {
    fs::Cia cia;
    std::shared_ptr<const fs::RomImage> image;
};

struct Update {
    fs::Cia cia;
    fs::Ncch partition;
};

fs::FsError malformed(std::string_view reason) {
    return {fs::fs_error::MalformedCia{reason}};
}

fs::FsResult<Archive> open_archive(const path& file, std::string_view if_no_archive) {
    auto image = fs::RomImage::open(file);
    TRY(image);
    if (!fs::is_cia((*image)->bytes())) return malformed(if_no_archive);
    auto cia = fs::parse_cia((*image)->bytes());
    TRY(cia);
    return Archive{std::move(*cia), std::move(*image)};
}

fs::FsResult<Update> open_update(const path& file) {
    auto archive = open_archive(file, "an update comes as a CIA");
    TRY(archive);
    if (!archive->cia.is_update()) return malformed("it is not an update");
    auto partition = open_cia_executable(archive->cia, archive->image);
    TRY(partition);
    if (!partition->exefs_section(".code")) return malformed("it ends within its code");
    return Update{std::move(archive->cia), std::move(*partition)};
}

fs::FsResult<DlcTitle> open_dlc(const path& file) {
    auto archive = open_archive(file, "DLC comes as a CIA");
    TRY(archive);
    if (!archive->cia.is_dlc()) return malformed("it is not DLC");
    if (is_encrypted(archive->cia, archive->image->bytes())) return fs::FsError{fs::fs_error::EncryptedCia{}};
    return DlcTitle{std::move(archive->cia), std::move(archive->image)};
}

bool warn_if_shorter(const fs::RomImage& image, u64 stated_end) {
    if (stated_end <= image.bytes().size()) return false;
    loader_log.warn("{} is cut short, {} bytes are missing, its download or copy may not have finished",
                    path_to_text(image.path()), stated_end - image.bytes().size());
    return true;
}

u64 stated_end(const fs::Ncch& partition) {
    const fs::NcchArea& last = partition.romfs ? partition.header.romfs : partition.header.exefs;
    return partition.offset + last.offset + last.size;
}

u64 stated_end(const DlcTitle& dlc) {
    u64 end = 0;
    for (const fs::ContentChunk& content : dlc.cia.contents)
        if (content.present) end = fs::saturating_add(content.offset, content.size);
    return end;
}

} // namespace

const DlcTitle* LoadedTitle::find_dlc(u64 title_id) const {
    const DlcTitle* newest = nullptr;
    for (const DlcTitle& each : dlc) {
        const bool is_newer = !newest || each.cia.title_version > newest->cia.title_version;
        if (each.cia.title_id == title_id && is_newer) newest = &each;
    }
    return newest;
}

bool warn_if_cut_short(const fs::Ncch& partition) {
    return warn_if_shorter(*partition.image, stated_end(partition));
}

bool load_update(fs::Ncch& game, const path& file) {
    auto update = open_update(file);
    if (!update) {
        loader_log.warn("the update {} can't be read, {}, playing without it", path_to_text(file),
                        update.error());
        return false;
    }
    if (!update->cia.belongs_to(game.header.program_id)) {
        loader_log.warn("{} updates {:016X}, not this game, it is left out", path_to_text(file),
                        update->cia.title_id);
        return false;
    }
    loader_log.info("the update to v{} from {}", fs::title_version_text(update->cia.title_version),
                    path_to_text(file));
    warn_if_cut_short(update->partition);
    game.link_update(std::move(update->partition));
    return true;
}

std::vector<DlcTitle> load_dlc(const fs::Ncch& game, std::span<const path> paths) {
    std::vector<DlcTitle> accepted;
    for (const path& file : paths) {
        auto dlc = open_dlc(file);
        if (!dlc) {
            loader_log.warn("the DLC {} can't be read, {}, playing without it", path_to_text(file),
                            dlc.error());
        } else if (const fs::Cia& cia = dlc->cia; !cia.belongs_to(game.header.program_id)) {
            loader_log.warn("{} is DLC of {:016X}, not this game, it is left out", path_to_text(file),
                            cia.title_id);
        } else {
            loader_log.info("DLC v{} from {}, {} of its {} contents",
                            fs::title_version_text(cia.title_version), path_to_text(file),
                            std::ranges::count_if(cia.contents, &fs::ContentChunk::present),
                            cia.contents.size());
            warn_if_shorter(*dlc->image, stated_end(*dlc));
            accepted.push_back(std::move(*dlc));
        }
    }
    return accepted;
}

void tell_missing_parts(System& system, const fs::Ncch& game) {
    const auto tell = [&](const path& file, const auto* extra) {
        const std::string name = base::lossy_utf8(path_to_text(file.filename()));
        if (!extra)
            tell_player(system.diagnostics,
                        fmt::format("The game runs without {}, which can't be used. Its download or copy may "
                                    "not have finished; the log says what is wrong with it.",
                                    name));
        else if (extra->image->bytes().size() < stated_end(*extra))
            tell_player(
                system.diagnostics,
                fmt::format("The end of {} is missing, and the game may fail where it needs that. Its "
                            "download or copy may not have finished.",
                            name));
    };
    tell(game.image->path(), &game);
    if (const auto& update = system.config.update_file) tell(*update, game.update.get());
    for (const path& file : system.config.dlc_files) {
        const auto is_this = [&](const DlcTitle& dlc) { return dlc.image->path() == file; };
        const auto dlc = std::ranges::find_if(system.title.dlc, is_this);
        tell(file, dlc == system.title.dlc.end() ? nullptr : &*dlc);
    }
}

} // namespace core
