// Updates and add-on content. Neither can fail a boot: the game then plays without them.
#include "base/text.h"
#include "core/loader/loader.h"
#include "core/loader/log.h"

namespace {

using base::path_to_text;
using std::filesystem::path;

struct Archive {
    Cia cia;
    std::shared_ptr<const RomImage> image;
};

struct Update {
    Cia cia;
    Ncch partition;
};

FsError malformed(std::string_view reason) {
    return {fs_error::MalformedCia{reason}};
}

FsResult<Archive> open_archive(const path& file, std::string_view if_no_archive) {
    auto image = RomImage::open(file);
    TRY(image);
    if (!is_cia((*image)->bytes())) return malformed(if_no_archive);
    auto cia = parse_cia((*image)->bytes());
    TRY(cia);
    return Archive{std::move(*cia), std::move(*image)};
}

FsResult<Update> open_update(const path& file) {
    auto archive = open_archive(file, "an update comes as a CIA");
    TRY(archive);
    if (!archive->cia.is_update()) return malformed("it is not an update");
    auto partition = open_cia_executable(archive->cia, archive->image);
    TRY(partition);
    return Update{std::move(archive->cia), std::move(*partition)};
}

FsResult<DlcTitle> open_dlc(const path& file) {
    auto archive = open_archive(file, "DLC comes as a CIA");
    TRY(archive);
    if (!archive->cia.is_dlc()) return malformed("it is not DLC");
    for (const ContentChunk& content : archive->cia.contents)
        if (content.present && content.is_encrypted()) return FsError{fs_error::EncryptedCia{}};
    return DlcTitle{std::move(archive->cia), std::move(archive->image)};
}

} // namespace

bool load_update(Ncch& game, const path& file) {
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
    loader_log.info("the update to v{} from {}", title_version_text(update->cia.title_version),
                    path_to_text(file));
    game.link_update(std::move(update->partition));
    return true;
}

std::vector<DlcTitle> load_dlc(const Ncch& game, std::span<const path> paths) {
    std::vector<DlcTitle> accepted;
    for (const path& file : paths) {
        auto dlc = open_dlc(file);
        if (!dlc) {
            loader_log.warn("the DLC {} can't be read, {}, playing without it", path_to_text(file),
                            dlc.error());
        } else if (const Cia& cia = dlc->cia; !cia.belongs_to(game.header.program_id)) {
            loader_log.warn("{} is DLC of {:016X}, not this game, it is left out", path_to_text(file),
                            cia.title_id);
        } else {
            loader_log.info("DLC v{} from {}, {} of its {} contents", title_version_text(cia.title_version),
                            path_to_text(file), std::ranges::count_if(cia.contents, &ContentChunk::present),
                            cia.contents.size());
            accepted.push_back(std::move(*dlc));
        }
    }
    return accepted;
}
