// What the user should be told about a title that has booted with less than it could have.
#pragma once

#include <optional>
#include <string>

namespace frontend {

struct BootShortfalls {
    /// The GPU was to draw the 3D, and does not.
    bool software_fallback = false;
    /// The title runs on code from an older recompiler.
    bool outdated_code = false;
};

/// One paragraph for each shortfall.
std::optional<std::string> boot_notice(BootShortfalls shortfalls, std::string_view title);

} // namespace frontend
