// Code that is only reached through computed jumps escapes discovery. Hints name such places: the runtime
// notes where it had to interpret, and the recompiler carries a list for known titles. Hints that are missing
// or malformed only mean fewer functions.
#pragma once

#include <filesystem>
#include <optional>
#include <string_view>
#include <vector>

#include "recompiler/discover/discover.h"

namespace recompiler {

/// Seeds the executable with those of the title's hints at which no function starts yet. If there are any,
/// replaces `found` by a new discovery, which `keep_running` may end. Gives their number. `output_folder` is
/// the place of a library that is used without being installed.
size_t gather_hints(u64 program_id, GuestModule& executable, DiscoveryResult& found,
                    const std::optional<std::filesystem::path>& output_folder = std::nullopt,
                    const std::function<bool()>& keep_running = {});

/// The hints in those sections of `text` that are for this title and this code. `text` has the format of
/// builtin_hints.txt.
std::vector<u32> section_hints(std::string_view text, u64 program_id, u64 code_hash);

} // namespace recompiler
