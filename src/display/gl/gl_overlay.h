// Paints the menus' meshes over the screens with OpenGL, and keeps their textures from frame to frame.
#pragma once

#include <unordered_map>

#include "display/gl/gl_objects.h"
#include "display/screen_types.h"

namespace display {

struct GlOverlay {
    GlObject program, vertex_array, vertex_buffer, index_buffer;
    std::unordered_map<u64, GlObject> textures;
};

base::Result<GlOverlay> gl_overlay_new(const GlFunctions& gl);

/// Paints into a window of this size. An update that cannot be applied is skipped, and so is a mesh without
/// its texture.
void gl_paint_overlay(const GlFunctions& gl, GlOverlay& overlay, const OverlayFrame& frame, u32 width,
                      u32 height);

} // namespace display
