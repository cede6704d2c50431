/*
 * Makes a window fit for OpenGL and then the context that draws in it. SDL keeps the OpenGL
 * attributes globally and reads them when a window or context is made, so `create_gl_window` has
 * to run before `GlContext::create`, which sets none itself.
 */
#include "platform/gl_context.h"

#include "base/environment.h"
#include "platform/sdl.h"

namespace platform {
namespace {

// The sizes are the least that will do and shape the window; the version and profile take effect
// only when the context is made.
constexpr std::pair<SDL_GLAttr, int> wishes[] = {
    {SDL_GL_RED_SIZE, 8},
    {SDL_GL_GREEN_SIZE, 8},
    {SDL_GL_BLUE_SIZE, 8},
    {SDL_GL_ALPHA_SIZE, 8},
    {SDL_GL_DEPTH_SIZE, 24},
    {SDL_GL_STENCIL_SIZE, 8},
    {SDL_GL_CONTEXT_MAJOR_VERSION, 3},
    {SDL_GL_CONTEXT_MINOR_VERSION, 3},
    {SDL_GL_CONTEXT_PROFILE_MASK, SDL_GL_CONTEXT_PROFILE_CORE},
};

/// Where the display has OpenGL but the computer has no driver for it, SDL's first look at it causes an X
/// error, for which the X library would end the program.
void outlive_x_errors() {
    using Handler = int (*)(void* display, void* event);
    // Loaded once and never unloaded, so the lookup works on each call.
    static SDL_SharedObject* const x11 = base::on_windows ? nullptr : SDL_LoadObject("libX11.so.6");
    const auto set_handler =
        reinterpret_cast<Handler (*)(Handler)>(x11 ? SDL_LoadFunction(x11, "XSetErrorHandler") : nullptr);
    // Returning from the handler lets the program go on. It replaces the handler for the whole
    // process.
    if (set_handler) set_handler([](void*, void*) { return 0; });
}

} // namespace

base::Result<Window> create_gl_window(const WindowAttributes& attributes, bool multisampled) {
    outlive_x_errors();
    for (const auto& [attribute, value] : wishes) SDL_GL_SetAttribute(attribute, value);

    // SDL cannot list the configurations, so each number of samples is tried in turn.
    base::Error failure;
    // From the most samples to none. Without `multisampled`, only 0 is tried.
    for (const int samples : {16, 8, 4, 2, 0}) {
        if (samples > 0 && !multisampled) continue;
        SDL_GL_SetAttribute(SDL_GL_MULTISAMPLEBUFFERS, samples > 0);
        SDL_GL_SetAttribute(SDL_GL_MULTISAMPLESAMPLES, samples);
        auto window = Window::create(attributes, Surface::opengl);
        if (window) return window;
        // Only the last failure is kept, the one for the plainest configuration.
        failure = window.error();
    }
    return base::fail("no OpenGL configuration: {}", failure);
}

void* gl_get_proc_address(const char* name) {
    return reinterpret_cast<void*>(SDL_GL_GetProcAddress(name));
}

void GlContext::Destroyer::operator()(SDL_GLContextState* context) const {
    SDL_GL_DestroyContext(context);
}

base::Result<GlContext> GlContext::create(Window& window) {
    GlContext context;
    // Borrowed, not owned: `swap_buffers` uses it later.
    context.window = window.handle.get();
    context.handle.reset(SDL_GL_CreateContext(context.window));
    if (!context.handle) return base::fail("could not create an OpenGL 3.3 context: {}", sdl_error());
    // On failure, `handle` destroys the new context on return.
    if (!SDL_GL_MakeCurrent(context.window, context.handle.get()))
        return base::fail("could not make the context current: {}", sdl_error());
    // The result is ignored, since a driver that cannot wait for the blank can still draw.
    SDL_GL_SetSwapInterval(1);
    return context;
}

bool GlContext::is_software() const {
    constexpr u32 gl_renderer = 0x1F01;
    const auto get_string = reinterpret_cast<const char* (*)(u32)>(gl_get_proc_address("glGetString"));
    // Needs a current context, and may give null even then.
    const char* name = get_string ? get_string(gl_renderer) : nullptr;
    // These are Mesa's renderers that draw on the processor.
    return name && (SDL_strstr(name, "llvmpipe") || SDL_strstr(name, "softpipe"));
}

base::Result<void> GlContext::swap_buffers() {
    if (!SDL_GL_SwapWindow(window)) return sdl_error();
    return {};
}

} // namespace platform
