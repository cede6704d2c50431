#include "frontend/library/extras.h"

#include <algorithm>

#include "base/files.h"
#include "base/text.h"
#include "fs/title.h"

namespace frontend {

namespace {

bool is_extra(u64 title_id) {
    const fs::TitleKind kind = fs::title_kind(title_id);
    return kind == fs::TitleKind::update || kind == fs::TitleKind::dlc ||
           kind == fs::TitleKind::download_play;
}

} // namespace

std::variant<Refused, ExtraTitle, NotExtra> check_dump(const std::filesystem::path& path) {
    if (base::ascii_lower(base::path_to_text(path.extension())) != ".cia") return NotExtra{};
    const auto image = fs::RomImage::open(path);
    if (!image) return NotExtra{};
    const auto cia = fs::parse_cia((*image)->bytes());
    if (!cia || !is_extra(cia->title_id)) return NotExtra{};

    const ExtraTitle extra{path, cia->title_id, cia->title_version};
    if (is_encrypted(*cia, (*image)->bytes())) return Refused{extra};
    return extra;
}

void attach_extra(GameExtras& extras, ExtraTitle extra) {
    switch (fs::title_kind(extra.title_id)) {
    case fs::TitleKind::update:
        if (!extras.update || extra.version > extras.update->version) extras.update = std::move(extra);
        break;
    case fs::TitleKind::download_play: extras.download_play = std::move(extra); break;
    case fs::TitleKind::dlc: extras.dlc.push_back(std::move(extra)); break;
    }
}

void attach_extra(GameExtras& extras, Refused extra) {
    extras.encrypted.push_back(std::move(extra));
}

std::vector<Refused> missed_extras(const GameExtras& extras) {
    std::vector<Refused> missed = extras.encrypted;
    std::erase_if(missed, [&](const Refused& locked) {
        const auto replaces = [&](const ExtraTitle& other) {
            return other.title_id == locked.title_id && other.version >= locked.version;
        };
        return fs::title_kind(locked.title_id) == fs::TitleKind::download_play ||
               (extras.update && replaces(*extras.update)) || std::ranges::any_of(extras.dlc, replaces);
    });
    return missed;
}

GameExtras find_extras_beside(const std::filesystem::path& image, u64 program_id) {
    GameExtras extras;
    if (is_extra(program_id)) return extras;
    for (const auto& path :
         base::list_folder(image.has_parent_path() ? image.parent_path() : ".").value_or({})) {
        const auto attach_own = [&](const auto& extra) {
            if (static_cast<u32>(extra.title_id) == static_cast<u32>(program_id)) attach_extra(extras, extra);
        };
        std::visit(overloaded{[](NotExtra) {}, attach_own}, check_dump(path));
    }
    return extras;
}

} // namespace frontend
