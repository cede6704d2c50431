// The hints file beside a module library lists the addresses at which the runtime had to interpret the
// title's code, so that the next build starts functions there. The runtime writes it, and both sides read it
// with these functions. A hint is a guest address of the executable, odd for Thumb.
#pragma once

#include <filesystem>
#include <optional>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "base/result.h"

namespace contract {

/// The library's path with the extension "hints".
std::filesystem::path hints_path(const std::filesystem::path& library);

/// Reads one line: a hexadecimal number, after any number of "0x". Nothing for a comment, an empty line or
/// anything else.
std::optional<u32> parse_hint_address(std::string_view line);

/// The hints in the order of their lines. Other lines are skipped.
std::vector<u32> parse_hint_lines(std::string_view text);

/// Gives none for a file that is missing, unreadable or not UTF-8.
std::vector<u32> read_hints(const std::filesystem::path& path);

/// Replaces the file in one step, so that a reader sees either the old file or the new one.
base::Result<void> write_hints_file(const std::filesystem::path& path, const std::set<u32>& addresses);

} // namespace contract
