// Two GPUs that are told the same: one draws in software, straight into its memory, and is the model for the
// other, which has a hardware renderer. Their processors' accesses go through the watches, as a title's do.
#pragma once

#include <doctest/doctest.h>

#include "display/hardware/renderer.h"
#include "gpu/transfer/display_transfer.h"
#include "gpu/transfer/memory_fill.h"
#include "support/log_capture.h"
#include "support/raster_scene.h"
#include "support/vulkan.h"

/// A buffer in VRAM. Its format is a `ColorFormat`.
struct VramBuffer {
    u32 offset = 0, width = 0, height = 0, format = 0;
    bool tiled = true;

    u32 physical() const { return memory::vram_base + offset; }
    u32 address() const { return memory::vram_virtual_base + offset; }
    u32 row_size() const { return width * bytes_per_pixel(gpu::ColorFormat(format)); }
    u32 size() const { return row_size() * height; }
    u32 size_word() const { return height << 16 | width; }
    /// The format's number in the registers of color buffers and textures.
    u32 register_format() const { return format == 2 ? 3 : format == 3 ? 2 : format; }
};

/// Pixels [x0, x1) of the guest rows [first, end).
struct Patch {
    u32 x0 = 0, x1 = 0, first = 0, end = 0;
};

struct WatchedScene : RasterScene {
    WatchedScene() : RasterScene(8, 8) {
        const auto write_back = [](void* owner, u32 heap, memory::Memory& guest, u32 start, u32 size) {
            gpu::GpuMemoryView touched{guest, heap};
            write_back_region(*static_cast<gpu::Gpu*>(owner), touched, start, size);
        };
        memory.hooks = memory::WatchHooks{write_back, write_back, &gpu, view.linear_heap_base};
    }

    /// Resets the registers.
    void aim_at(const VramBuffer& target) {
        width = target.width;
        height = target.height;
        reset_registers();
        registers[gpu::reg::color_buffer_address] = target.physical() / 8;
        registers[gpu::reg::color_buffer_format] = target.register_format() << 16;
    }

    /// Unit 0 shows the buffer as it is, stretched over each patch that is drawn.
    void sample(const VramBuffer& texture) {
        const u32 words[] = {texture.width << 16 | texture.height, 0, 0, texture.physical() / 8};
        std::ranges::copy(words, &registers[gpu::reg::texture_unit[0] + 1]);
        registers[gpu::reg::texture_format[0]] = texture.register_format();
        registers[gpu::reg::texture_config] |= 1;
        set_stage(0, gpu::CombinerOperation::replace, 3);
    }

    /// `color` has red in its lowest byte.
    void paint(Patch patch, u32 color, f32 z = -0.5f) {
        const auto across = [&](u32 x) { return 2.0f * x / width - 1; };
        const auto up = [&](u32 row) { return 1 - 2.0f * row / height; };
        const auto channel = [&](u32 index) { return (bits(color, 8 * index, 8) + 0.25f) / 255; };
        draw_through_list(flat_quad(across(patch.x0), up(patch.end), across(patch.x1), up(patch.first),
                                    {channel(0), channel(1), channel(2), channel(3)}, z));
    }
    void paint_all(u32 color) { paint({0, width, 0, height}, color); }

    void fill(u32 offset, u32 size, u32 value, u32 value_width) {
        memory_fill(gpu, view, memory::vram_base + offset, memory::vram_base + offset + size, value,
                    value_width);
    }

    /// `halving` is 1 for the width and 2 for both sides; `output` has the size after it.
    void transfer(const VramBuffer& input, VramBuffer output, bool flip = false, u32 halving = 0) {
        output.width <<= halving >= 1;
        output.height <<= halving == 2;
        display_transfer(gpu, view, input.physical(), output.physical(), input.size_word(),
                         output.size_word(),
                         flip | !input.tiled << 1 | (input.tiled == output.tiled) << 5 | input.format << 8 |
                             output.format << 12 | halving << 24);
    }

    /// The bytes as the processor reads them.
    std::vector<u8> read(u32 offset, u32 size) {
        std::vector<u8> bytes(size);
        for (u32 i = 0; i < size; ++i) bytes[i] = bus_read8(memory, memory::vram_virtual_base + offset + i);
        return bytes;
    }
};

struct TwinScenes {
    /// The renderer takes `device` for the presenter's, or opens its own.
    explicit TwinScenes(u32 scale = 1, std::shared_ptr<display::RendererDevice> device = nullptr) {
        // Building 32 pipelines ahead would take lavapipe several times as long as the test itself.
        const ScopedVariable no_warm_up("MORVEK_WAIT_FOR_SHADERS", "1");
        auto created = display::create_hardware_renderer({.scale = scale, .device = std::move(device)});
        REQUIRE_MESSAGE(created.ok(), (created ? "" : created.error().message));
        hardware.gpu.renderer = std::move(created->renderer);
    }
    ~TwinScenes() { CHECK(log.count("the GPU could not") == expected_failures); }

    gpu::Renderer& renderer() { return *hardware.gpu.renderer; }

    void both(auto act) {
        act(software);
        act(hardware);
    }

    /// The offset of the first byte in which their processors find a difference, or -1.
    i64 first_difference(u32 offset, u32 size) {
        const std::vector<u8> wanted = software.read(offset, size), found = hardware.read(offset, size);
        const auto at = std::ranges::mismatch(wanted, found).in1;
        return at == wanted.end() ? -1 : offset + (at - wanted.begin());
    }

    LogCapture log{base::LogLevel::warn};
    size_t expected_failures = 0;
    WatchedScene software, hardware;
};
