// What a title's update and mods change in its code. A library is made from the code that will run, or else
// every changed function would be left to the interpreter. Any thread may call.
#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <vector>

#include "base/types.h"

namespace frontend {

struct ChangedModule {
    /// In the RomFS, without a leading "/".
    std::string path;
    std::vector<u8> bytes;
};

struct TitleChanges {
    std::vector<ChangedModule> modules;
    /// Decompressed.
    std::optional<std::vector<u8>> code;
    std::optional<std::vector<u8>> exheader;
};

/// Nothing when neither the code nor a module changes. What cannot be read is logged and left out.
std::optional<TitleChanges> collect_title_code(const std::filesystem::path& image,
                                               const std::optional<std::filesystem::path>& update,
                                               u64 program_id,
                                               const std::optional<std::filesystem::path>& data_dir);

/// The module at this path, whatever its ASCII case.
std::optional<std::vector<u8>> replacement_file(const TitleChanges& changes, std::string_view path);

} // namespace frontend
