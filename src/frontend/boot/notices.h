// What the user should be told about a title that runs with less than it could have.
#pragma once

#include <optional>
#include <string>
#include <vector>

namespace frontend {

struct BootShortfalls {
    /// The GPU was to draw the 3D, and does not.
    bool software_fallback = false;
    /// The title runs on code from an older recompiler.
    bool outdated_code = false;
    /// The names of its updates and add-on content that are encrypted.
    std::vector<std::string> encrypted_extras;
};

/// One paragraph for each shortfall.
std::optional<std::string> boot_notice(const BootShortfalls& shortfalls, std::string_view title);

/// For when the GPU fails while the title runs.
inline constexpr std::string_view lost_renderer_notice =
    "The GPU stopped working, so the 3D is drawn in software from here on, which is much slower. "
    "Starting the game again tries the GPU anew; the log says what went wrong.";

/// For when a file of the running title is cut short, or its disk goes away.
inline constexpr std::string_view lost_image_notice =
    "A part of the game's file can no longer be read: its disk is gone, or the file was changed. "
    "Save the game if you can, and start it again once the file is back.";

/// For when a title ends to open the console's settings, its shop or another title.
inline constexpr std::string_view other_program_notice =
    "The game has ended to open another program, such as the console's settings or its shop, which Morvek "
    "doesn't have.";

} // namespace frontend
