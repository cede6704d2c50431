// The OpenGL presenter, drawn by Mesa into memory.
#pragma once

#include <GL/osmesa.h>
#include <doctest/doctest.h>

#include "display/gl/gl_presenter.h"
#include "support/screen_pictures.h"

// The buffer is a square that is allocated once, and a picture fills its lower left part. Neither
// side of a picture may exceed `side`.
struct MesaWindow {
    explicit MesaWindow(u32 longest_side = 1200) : side(longest_side) {
        // Pairs of a name and a value, ended by a zero.
        const int attributes[] = {OSMESA_PROFILE,
                                  OSMESA_CORE_PROFILE,
                                  OSMESA_CONTEXT_MAJOR_VERSION,
                                  3,
                                  OSMESA_CONTEXT_MINOR_VERSION,
                                  3,
                                  0};
        context = OSMesaCreateContextAttribs(attributes, nullptr);
        REQUIRE(OSMesaMakeCurrent(context, pixels.data(), GL_UNSIGNED_BYTE, side, side));
        // Needs the current context, through which it looks up its OpenGL functions.
        presenter = *display::GlScreenPresenter::create(
            [](const char* name) { return reinterpret_cast<void*>(OSMesaGetProcAddress(name)); });
    }
    ~MesaWindow() {
        // The presenter must go while its context still exists; left to the members' own
        // destruction, it would outlive it.
        presenter.reset();
        OSMesaDestroyContext(context);
    }

    void show(u32 width, u32 new_height, const display::ScreenView& view, const display::ScreenImages& images,
              const display::OverlayFrame& overlay = {}) {
        height = new_height;
        presenter->present(width, height, view, images, overlay);
        glFinish();
        CHECK(glGetError() == GL_NO_ERROR);
    }

    // Takes y from the top, though the rows are stored from the bottom and are `side` pixels long.
    // At height 960, y = 0 reads row 959. It depends on the height given to the last `show`.
    Rgb at(u32 x, u32 y) const {
        const u8* pixel = &pixels[((height - 1 - y) * side + x) * 4];
        return {pixel[0], pixel[1], pixel[2]};
    }

    const u32 side;
    std::vector<u8> pixels = std::vector<u8>(side * side * 4);
    u32 height = 0;
    OSMesaContext context;
    std::optional<display::GlScreenPresenter> presenter;
};
