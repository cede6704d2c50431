/*
 * Builds the message about a title's shortfalls from independent paragraphs, in a fixed order:
 * renderer, recompiled code, encrypted extras.
 */
#include "frontend/boot/notices.h"

#include <fmt/ranges.h>

namespace frontend {

std::optional<std::string> boot_notice(const BootShortfalls& shortfalls, std::string_view title) {
    std::vector<std::string> paragraphs;
    if (shortfalls.software_fallback)
        paragraphs.emplace_back(
            "The 3D can't be drawn on the GPU, as Vulkan isn't working on this computer, so it's drawn in "
            "software. Games run much slower that way, and texture packs are left out. Updating the graphics "
            "driver usually fixes it; the log says what went wrong. To draw in software without this "
            "message, turn off \"Draw the 3D on the GPU\" in Settings, Graphics.");
    if (shortfalls.outdated_code)
        paragraphs.push_back(
            fmt::format("{} was recompiled by an older version of Morvek. Recompile it again from the "
                        "library to get the newest improvements.",
                        title));
    // All names share one paragraph: with the extras "A" and "B" it reads "runs without A, B:
    // encrypted".
    if (!shortfalls.encrypted_extras.empty())
        paragraphs.push_back(fmt::format("{} runs without {}: encrypted, and Morvek needs a decrypted dump.",
                                         title, fmt::join(shortfalls.encrypted_extras, ", ")));
    // No shortfall gives no value instead of an empty text, so the caller can tell that there is
    // nothing to show.
    if (paragraphs.empty()) return std::nullopt;
    return fmt::to_string(fmt::join(paragraphs, "\n\n"));
}

} // namespace frontend
