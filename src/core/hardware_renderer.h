// Gives a console the hardware renderer that the front end has made, and takes it away when its GPU is lost.
// Main thread, between frames.
#pragma once

#include <memory>

#include "gpu/renderer.h"

namespace core {

struct System;

/// The console draws with it from now on.
void attach_renderer(System& system, std::unique_ptr<gpu::Renderer> renderer);

/// Pictures between two frames exist only on a GPU that also shows them.
bool can_interpolate_frames(const System& system);

/// At each frame's end. The software rasterizer takes over; what only the GPU held is gone.
void drop_lost_renderer(System& system);

} // namespace core
