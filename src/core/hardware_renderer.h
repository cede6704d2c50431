// Gives a console the hardware renderer that the front end has made, and takes it away when its GPU is lost.
// Also switches what only such a renderer can do: frame interpolation and texture packs. Main thread, between
// frames.
#pragma once

#include <filesystem>
#include <memory>

#include "gpu/renderer.h"

namespace core {

struct System;

/// The console draws with `renderer` from now on.
void attach_renderer(System& system, std::unique_ptr<gpu::Renderer> renderer);

/// Starts interpolation afresh or stops it, and says whether it is on now. It needs a renderer on the GPU
/// that also shows the screens.
bool set_frame_interpolation(System& system, bool wanted);
bool interpolates_frames(const System& system);

/// From now on, textures are replaced by those of the pack in `folder`, if there is one.
void use_texture_pack(System& system, const std::filesystem::path& folder);

/// Called at each frame's end. If the renderer's GPU has failed, the software rasterizer takes over, and what
/// only the GPU held is gone.
void drop_lost_renderer(System& system);

/// Called when the presenter gives up its GPU. A renderer on the same GPU is dropped too; if the GPU still
/// works, what it drew is kept. Says whether there was such a renderer.
bool drop_shared_renderer(System& system);

} // namespace core
