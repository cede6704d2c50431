// Gives a console the hardware renderer that the front end has made, with what only such a renderer can do,
// and takes it away when its GPU is lost. Main thread, between frames.
#pragma once

#include <filesystem>
#include <memory>

#include "gpu/renderer.h"

namespace core {

struct System;

/// The console draws with it from now on.
void attach_renderer(System& system, std::unique_ptr<gpu::Renderer> renderer);

/// Starts afresh or stops, and gives `interpolates_frames`: pictures between two frames exist only on a GPU
/// that also shows them.
bool set_frame_interpolation(System& system, bool wanted);
bool interpolates_frames(const System& system);

/// The renderer draws the pictures of the pack in that folder from now on, if there is one.
void use_texture_pack(System& system, const std::filesystem::path& folder);

/// At each frame's end. The software rasterizer takes over. What a GPU held that no longer works at all is
/// gone.
void drop_lost_renderer(System& system);

/// The same for when the presenter gives up its GPU, which may only have lost the window. Says whether there
/// was a renderer on that GPU.
bool drop_shared_renderer(System& system);

} // namespace core
