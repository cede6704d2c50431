// The toolkit's triangles as a presenter takes them: in pixels, with premultiplied colours.
#pragma once

#include "frontend/gui/gui.h"

struct ImDrawData;

namespace frontend::gui {

/// After `TextureStore::take_changes`, which gives new textures their ids.
std::vector<display::OverlayMesh> meshes_of(const ImDrawData& frame, Canvas canvas);

} // namespace frontend::gui
