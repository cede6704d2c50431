// Draws the screens and the overlay into the framebuffer of an OpenGL 3.3 context. The caller makes that
// context, keeps it current on this thread until the presenter is gone, and swaps its buffers.
#pragma once

#include <memory>

#include "base/result.h"
#include "display/screen_layout.h"
#include "display/screen_types.h"

namespace display {

class GlScreenPresenter {
public:
    /// `get_proc_address` gives null for an entry point that the driver lacks.
    static base::Result<GlScreenPresenter> create(void* (*get_proc_address)(const char* name));

    /// Draws into a window of this size. A screen whose image has too few pixels stays black.
    void present(u32 width, u32 height, const ScreenView& view, const ScreenImages& images,
                 const OverlayFrame& overlay);

private:
    struct Objects;
    std::shared_ptr<Objects> objects;
};

} // namespace display
