// A renderer that draws nothing: it writes down what it is asked, and answers as a test has told it to.
#pragma once

#include <functional>
#include <string>

#include "gpu/draw/hardware_draw_input.h"
#include "gpu/gpu.h"

struct FakeRenderer : Renderer {
    /// Makes one the `Gpu`'s renderer.
    static FakeRenderer& install(Gpu&);

    bool shades_on_gpu() const override { return shades; }
    u32 scale() const override { return 1; }
    bool shown_from_gpu() const override { return true; }
    PictureMode picture_mode() const override { return mode; }
    SurfaceBindings bind_textures(GpuMemoryView&, const Registers&) override { return bindings; }
    base::Result<void> draw(GpuMemoryView&, const HardwareDrawInput&) override;
    base::Result<void> write_back(GpuMemoryView&, GuestRange) override;
    base::Result<void> write_back_all(GpuMemoryView&) override;
    base::Result<void> before_fill(GpuMemoryView&, GuestRange, u32 value_width) override;
    base::Result<void> fill(GuestRange, std::span<const u8> filled) override;
    base::Result<bool> transfer(GpuMemoryView&, const DisplayTransfer&) override;
    std::optional<ScreenLocation> find_screen_surface(const FramebufferBytes&) override { return {}; }
    base::Result<std::optional<RendererImage>> screen(const ScreenLocation&, bool inbetween) override;
    CpuPicture show_screen(const ScreenLocation&) override { return {}; }
    CpuPicture read_back_screen(const ScreenLocation&, bool) override { return {}; }

    /// Writes the call down, and fails with "out of order" while `failing` is set.
    base::Result<void> note(std::string call);

    // The script.
    bool shades = false;
    bool failing = false;
    bool takes_transfers = true;
    PictureMode mode = PictureMode::normal;
    SurfaceBindings bindings;
    std::function<base::Result<void>(const HardwareDrawInput&)> on_draw;
    std::function<void(GpuMemoryView&, GuestRange)> on_write_back;

    /// Such as "draw" or "write_back 1F000000+40".
    std::vector<std::string> calls;
};
