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

/// Seeds the executable with the title's hints that are no function's start yet, and, when there are any,
/// replaces `found` by a new discovery. Gives their number. `output_folder` is where the library is built
/// for use in place, if it is. `keep_running` is for that discovery.
size_t gather_hints(u64 program_id, GuestModule& executable, DiscoveryResult& found,
                    const std::optional<std::filesystem::path>& output_folder = std::nullopt,
                    const std::function<bool()>& keep_running = {});

/// From the sections of `text`, in the format of builtin_hints.txt, that are for this title and this code.
std::vector<u32> section_hints(std::string_view text, u64 program_id, u64 code_hash);

} // namespace recompiler
