// The picture behind the library, which is decoded on a thread of its own.
#pragma once

#include "frontend/gui/theme.h"
#include "frontend/ui/state.h"

namespace frontend {

/// The background of text that stands over the picture.
inline constexpr gui::Color ground_over_picture = gui::with_alpha(gui::color::bar, 217);

/// Once in each frame of the library: brings `background_texture` a step closer to the `wanted` file. A file
/// that cannot be shown becomes the message, and is not tried again until the setting changes.
void keep_library_picture(UiState& ui, const std::optional<std::filesystem::path>& wanted);

} // namespace frontend
