/*
 * Compares a lower-cased copy of the text with whole names; anything else, empty text included,
 * gives nullopt and leaves the fallback to the caller.
 */
#include "gpu/renderer_kind.h"

#include "base/text.h"

std::optional<RendererKind> parse_renderer_kind(std::string_view text) {
    const std::string name = base::ascii_lower(text);
    if (name == "software" || name == "none" || name == "null") return RendererKind::Software;
    if (name == "gl" || name == "opengl") return RendererKind::OpenGl;
    if (name == "vk" || name == "vulkan") return RendererKind::Vulkan;
    return std::nullopt;
}
