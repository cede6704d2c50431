// A title's mods: the files in "mods/<program id>" of the data folder, which change a game without touching
// its dump. Nothing in there stops a game: a file that does not apply is one warning that names it.
//
//   exheader.bin                    replaces the extended header
//   [exefs/]code.bin                replaces the code, plain or compressed
//   [exefs/]code.ips and code.bps   patch it, in this order
//   romfs/ and romfs_ext/           change the game's files (fs/layered.h)
//   textures/                       replacement textures
#pragma once

#include <array>
#include <filesystem>
#include <optional>
#include <string_view>
#include <vector>

#include "fs/title.h"

namespace core {

struct ExHeaderOverride {
    std::array<u8, fs::exheader_size> bytes;
    fs::ExHeader parsed;
};

struct PatchedCode {
    std::vector<u8> bytes;
    bool changed_by_mod = false;
};

/// Spelled in upper case, unless only the lower-case folder exists. It need not exist.
std::filesystem::path mods_dir(const std::filesystem::path& data_dir, u64 program_id);
std::filesystem::path mod_textures_dir(const std::filesystem::path& data_dir, u64 program_id);

/// The file of this name in "exefs", else the one in the mod's folder itself.
std::optional<std::filesystem::path> mod_file(const std::filesystem::path& mod_folder, std::string_view name);

/// Whether anything but textures is there. Reads no file.
bool has_mods(const std::filesystem::path& data_dir, u64 program_id);

/// "exheader.bin" when it fits the game. Its flag for compressed code is replaced by the game's own.
std::optional<ExHeaderOverride> read_exheader_override(const fs::Ncch& game,
                                                       const std::filesystem::path& data_dir);

/// Replaces the extended header and lays the mod's files over the game's and its update's: link that first.
void apply_mods(fs::Ncch& game, const std::optional<std::filesystem::path>& data_dir);

/// The code as it goes into memory: the update's or the game's, decompressed, then replaced and patched.
/// Only the title's own code can make it fail.
fs::FsResult<PatchedCode> patched_code(const fs::Ncch& game,
                                       const std::optional<std::filesystem::path>& data_dir);

} // namespace core
