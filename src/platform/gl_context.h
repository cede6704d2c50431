// OpenGL for a window. The context is current on the main thread for as long as it lives, and goes before its
// window does.
#pragma once

#include "platform/window.h"

struct SDL_GLContextState;

namespace platform {

/// The window has 8 bits a channel, depth and stencil, and with `multisampled` as many samples as the driver
/// has.
base::Result<Window> create_gl_window(const WindowAttributes& attributes, bool multisampled);

/// Null for an entry point that the driver lacks.
void* gl_get_proc_address(const char* name);

class GlContext {
public:
    /// OpenGL 3.3, for a window from `create_gl_window`.
    static base::Result<GlContext> create(Window& window);

    /// Whether the processor does the drawing, as in most virtual machines.
    bool is_software() const;

    /// Waits for the vertical blank where the driver can.
    base::Result<void> swap_buffers();

private:
    struct Destroyer {
        void operator()(SDL_GLContextState* context) const;
    };
    std::unique_ptr<SDL_GLContextState, Destroyer> handle;
    SDL_Window* window = nullptr;
};

} // namespace platform
