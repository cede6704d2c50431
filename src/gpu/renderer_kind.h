// The ways to draw and show pictures that a user can ask for by name.
#pragma once

#include <optional>
#include <string_view>

#include "base/types.h"

enum class RendererKind : u8 { Software, OpenGl, Vulkan };

/// "software", "none", "null"; "gl", "opengl"; "vk", "vulkan"; in any mix of capitals.
std::optional<RendererKind> parse_renderer_kind(std::string_view text);
