// The text file in which a player keeps one title's cheats:
//     [Endless lives]
//     *verev_enabled
//     *A note.
//     00200004 00000063
#pragma once

#include <filesystem>
#include <functional>
#include <span>

#include "base/result.h"
#include "core/cheats/cheat.h"

namespace core {

/// Any bytes will do. A cheat without a code line is dropped; lines before the first header make a cheat
/// without a name.
std::vector<Cheat> parse_cheat_text(std::string_view text);

/// Leaves the enhancements out.
std::string format_cheat_text(std::span<const Cheat> cheats);

/// The text with one cheat switched on or off, and all else as it was, even lines that belong to no cheat.
/// `place` is the cheat's index in what `parse_cheat_text` gives.
std::string mark_cheat(std::string_view text, size_t place, bool enabled);

/// Whether a trimmed line would be read back as a header, or as a note, rather than as a code line.
bool is_cheat_header(std::string_view line);
bool is_cheat_note(std::string_view line);

std::filesystem::path cheat_file_path(const std::filesystem::path& data_dir, u64 program_id);

/// Empty when the file cannot be read.
std::vector<Cheat> load_cheat_file(const std::filesystem::path& path);

/// Gives `change` the file's present text, which is empty without a file, and writes what it makes of that.
/// Nothing is written when the file cannot be read; after a failure the old one is whole. Makes the folder
/// too.
base::Result<std::string> change_cheat_file(const std::filesystem::path& path,
                                            const std::function<std::string(std::string_view)>& change);

} // namespace core
