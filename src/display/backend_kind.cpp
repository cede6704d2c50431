/*
 * Translates between presenter kinds and text: a fixed name for messages, and several accepted
 * spellings for input.
 */
#include "display/backend_kind.h"

#include "base/text.h"

namespace display {

std::string_view backend_name(BackendKind kind) {
    switch (kind) {
    case BackendKind::OpenGl: return "OpenGl";
    case BackendKind::Vulkan: return "Vulkan";
    case BackendKind::Software: break;
    }
    // Outside the switch, so a value that matches no enumerator still gets a name.
    return "Software";
}

// "VK" gives Vulkan; unknown or empty text gives nullopt.
std::optional<BackendKind> parse_renderer_kind(std::string_view text) {
    const std::string name = base::ascii_lower(text);
    if (name == "software" || name == "none" || name == "null") return BackendKind::Software;
    if (name == "gl" || name == "opengl") return BackendKind::OpenGl;
    if (name == "vk" || name == "vulkan") return BackendKind::Vulkan;
    return std::nullopt;
}

} // namespace display
