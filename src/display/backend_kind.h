// Which presenter shows the screens.
#pragma once

#include <optional>
#include <string_view>

#include "base/types.h"

namespace display {

/// `Software` opens the window and draws nothing in it.
enum class BackendKind : u8 { Software, OpenGl, Vulkan };

/// The enumerator's own name, for messages.
std::string_view backend_name(BackendKind kind);

/// The names that the command line takes, in any letter case.
std::optional<BackendKind> parse_renderer_kind(std::string_view text);

} // namespace display
