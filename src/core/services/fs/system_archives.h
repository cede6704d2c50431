// The read-only archives that a console has in its own storage, made up here as RomFS images.
#pragma once

#include <filesystem>
#include <optional>
#include <vector>

#include "base/types.h"

namespace core {

/// Its only word is nonsense, so no name is ever refused.
std::vector<u8> bad_word_list_archive();

/// One country for each region.
std::vector<u8> region_manifest_archive();

/// The font that titles draw text with, in the form in which a console keeps it.
std::vector<u8> shared_font_archive(const std::optional<std::filesystem::path>& data_dir);

/// With the user's own "CFL_Res.dat" from the working or the data folder, or their "sysdata"; else zeros.
std::vector<u8> mii_data_archive(const std::optional<std::filesystem::path>& data_dir);

} // namespace core
