// The toolkit's triangles as a presenter takes them: in pixels, with premultiplied colours.
#pragma once

#include "display/screen_types.h"
#include "frontend/gui/canvas.h"

struct ImDrawData;

namespace frontend::gui {

/// Call this after `TextureStore::take_changes`, which gives new textures their ids.
std::vector<display::OverlayMesh> meshes_of(const ImDrawData& frame, Canvas canvas);

} // namespace frontend::gui
