// The files that the title kit makes of titles/packaged, and what tests of the readers and the loader do with
// them. A file that cannot be read or written throws.
#pragma once

#include <filesystem>
#include <map>
#include <string>
#include <vector>

#include "fs/title.h"

inline constexpr u64 packaged_program_id = 0x000400000FACE000;

/// Such as "game.cci" or "extras/update.cia"; the recipe lists them.
std::filesystem::path packaged_file(std::string_view name);
std::vector<u8> packaged_bytes(std::string_view name);
fs::Ncch open_packaged(std::string_view name);

/// Makes the missing folders too.
void put_file(const std::filesystem::path& path, std::span<const u8> bytes);
void put_file(const std::filesystem::path& path, std::string_view text);

/// The level 3 that a title would read: the overlay's when there is one.
std::vector<u8> level3_of(const fs::Ncch& partition);

/// Every file's contents by its path. A nameless directory shows as a leading "/".
std::map<std::string, std::string> files_in_level3(std::span<const u8> level3);

/// The error's sentence, or "" for a success.
template <class T> std::string error_of(const fs::FsResult<T>& result) {
    return result ? "" : result.error().message();
}
