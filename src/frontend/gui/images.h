// Icons and pictures in the menus.
#pragma once

#include "frontend/gui/texture_store.h"

namespace frontend::gui {

/// 48 by 48 points, with rounded corners. Null leaves that space empty.
void icon(const IconPixels* pixels);

/// Sends a picture to the presenter.
Texture load_texture(base::Image image);

} // namespace frontend::gui
