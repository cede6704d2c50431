// Finds and reads the module files in a title's RomFS. A file that cannot be read or is no module is passed
// over in silence, as is a RomFS that is missing or broken.
#pragma once

#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "recompiler/image/cro.h"
#include "recompiler/image/rom.h"

namespace recompiler {

/// Modules are looked for down to this many folders below the root.
inline constexpr int max_module_folder_depth = 64;
/// Any number of files may share the same bytes, so what is read has a limit. No title has a tenth of this in
/// modules.
inline constexpr u64 max_module_bytes = u64{256} << 20;

/// Called with a file's path in the RomFS before the file is read from there. If it gives bytes, they count
/// instead, even when they are no module. May be empty.
using ReplacementFile = std::function<std::optional<std::vector<u8>>(const std::string& path)>;

struct ModuleFile {
    CroModule tables;
    std::vector<u8> bytes;
};

/// Every *.cro: a folder's own files first, then those of its folders.
std::vector<ModuleFile> read_cro_modules(const TitleImage& title, const ReplacementFile& replacement_file);

std::optional<ModuleFile> read_static_crs(const TitleImage& title, const ReplacementFile& replacement_file);

} // namespace recompiler
