#include "core/services/dsp/firmware_file.h"

#include "base/bytes.h"
#include "core/services/fs/host_paths.h"

namespace core {

void provide_firmware_file(const std::filesystem::path& card) {
    constexpr std::string_view stand_in =
        "Titles look for the console's sound firmware here. Morvek does without, so this text will do.\n";
    if (!base::is_folder(card)) return;
    const auto place = host_archive_resolve(card, "3ds/dspfirm.cdc", true);
    // Whatever is there belongs to the player, even a link to a disk that is missing.
    if (!place || place->kind != base::EntryKind::none) return;
    if (base::create_folders(place->path.parent_path()))
        std::ignore = base::write_file_durably(place->path, base::bytes_of(stand_in));
}

} // namespace core
