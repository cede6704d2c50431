// The hints file, which lies beside a module library: the addresses at which the runtime had to interpret,
// for the next build to start functions at. The runtime writes it and both sides read it, through this one
// grammar. A hint is a guest address of the executable, odd for Thumb.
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

/// One line: hexadecimal, after any number of "0x". Nothing for a comment, an empty line or anything else.
std::optional<u32> parse_hint_address(std::string_view line);

/// In line order; lines that are no hint are skipped.
std::vector<u32> parse_hint_lines(std::string_view text);

/// A file that is missing, unreadable or not UTF-8 has none.
std::vector<u32> read_hints(const std::filesystem::path& path);

/// Replaces the file in one step, so that a reader sees the old one or the new. The error is the system's.
base::Result<void> write_hints_file(const std::filesystem::path& path, const std::set<u32>& addresses);

} // namespace contract
