// A renderer that draws nothing: it writes down what it is asked, and answers as a test has told it to.
#pragma once

#include <functional>
#include <string>

#include "gpu/draw/hardware_draw_input.h"
#include "gpu/gpu.h"
#include "gpu/renderer.h"

struct FakeRenderer : gpu::Renderer {
    /// Makes a new one, and installs it as the renderer of the `Gpu`.
    static FakeRenderer& install(gpu::Gpu&);

    bool shades_on_gpu() const override { return shades; }
    u32 scale() const override { return 1; }
    bool shown_from_gpu() const override { return true; }
    gpu::PictureMode picture_mode() const override { return mode; }
    void set_picture_mode(gpu::PictureMode next) override { mode = next; }
    void end_frame() override {}
    bool lost() const override { return is_lost; }
    bool inbetween_frame() const override { return interpolating; }
    void forget_surface_marks(bool in_between) override { interpolating = in_between; }
    void forget_guest_memory() override { calls.emplace_back("forget_guest_memory"); }
    gpu::SurfaceBindings bind_textures(gpu::GpuMemoryView&, const gpu::Registers&) override {
        return bindings;
    }
    base::Result<void> draw(gpu::GpuMemoryView&, const gpu::HardwareDrawInput&) override;
    base::Result<void> write_back(gpu::GpuMemoryView&, gpu::GuestRange) override;
    base::Result<void> write_back_all(gpu::GpuMemoryView&) override;
    void before_overwrite(gpu::GuestRange) override {}
    base::Result<void> before_fill(gpu::GpuMemoryView&, gpu::GuestRange, u32 value_width) override;
    base::Result<void> fill(gpu::GuestRange, std::span<const u8> filled) override;
    base::Result<bool> transfer(gpu::GpuMemoryView&, const gpu::DisplayTransfer&) override;
    base::Result<bool> copy(gpu::GpuMemoryView&, const gpu::TextureCopy&) override;
    std::optional<gpu::ScreenLocation> find_screen_surface(const gpu::FramebufferBytes&) override {
        return {};
    }
    base::Result<std::optional<gpu::RendererImage>> screen(const gpu::ScreenLocation&,
                                                           bool inbetween) override;
    gpu::CpuPicture show_screen(const gpu::ScreenLocation&) override { return {}; }
    gpu::CpuPicture read_back_screen(const gpu::ScreenLocation&, bool) override { return {}; }

    /// Writes the call down, and fails with "out of order" while `failing` is set.
    base::Result<void> note(std::string call);

    /// The calls without the write-backs of single ranges, which precede every read of a list or of vertices.
    std::vector<std::string> main_calls() const;

    // What the renderer answers.
    bool shades = false;
    bool failing = false;
    bool is_lost = false;
    bool interpolating = false;
    bool takes_transfers = true;
    bool takes_copies = false;
    gpu::PictureMode mode = gpu::PictureMode::normal;
    gpu::SurfaceBindings bindings{};
    std::function<base::Result<void>(const gpu::HardwareDrawInput&)> on_draw;
    std::function<void(gpu::GpuMemoryView&, gpu::GuestRange)> on_write_back;

    /// Such as "draw" or "write_back 1F000000+40".
    std::vector<std::string> calls;
};
