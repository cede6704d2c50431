// Hand-written C that takes the place of a title's functions. Finds the uses of RECOMP_OVERRIDE and
// RECOMP_OVERRIDE_IN in such files by a light scan that knows comments and literals and no other C.
#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/result.h"
#include "base/types.h"

namespace recompiler {

/// One use of a macro. The names keep the arguments as written, since that is what the preprocessor
/// pastes; they hold only letters, digits and underscores.
struct OverrideSpec {
    std::string override_name;
    std::string original_name;
    std::optional<std::string> module; // none for RECOMP_OVERRIDE
    u32 address = 0;                   // or offset in the module; bit 0 set for Thumb

    bool operator==(const OverrideSpec&) const = default;
};

struct OverrideFile {
    std::filesystem::path path;
    std::string text;
    std::vector<OverrideSpec> overrides;
};

/// `path` is a folder, whose *.c files are read in the byte order of their names, or a single file.
base::Result<std::vector<OverrideFile>> collect_overrides(const std::filesystem::path& path);

base::Result<std::vector<OverrideSpec>> parse_overrides(std::string_view text);

/// Decimal, or hexadecimal after "0x" or "0X"; no sign, no suffix.
base::Result<u32> parse_override_number(std::string_view text);

} // namespace recompiler
