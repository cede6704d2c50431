// A GPU that is set up to draw vertex colours into VRAM, and the few steps that tests of drawing share. A
// test changes `registers` to switch on what it is about.
#pragma once

#include <initializer_list>
#include <random>
#include <span>
#include <string_view>
#include <vector>

#include "gpu/gpu.h"
#include "gpu/raster/rasterizer.h"
#include "gpu/registers.h"
#include "memory/memory.h"
#include "support/command_list_builder.h"

/// Random numbers that are equal with every standard library.
class SceneRandom {
public:
    explicit SceneRandom(u32 seed) : engine(seed) {}

    u32 word() { return static_cast<u32>(engine()); }
    u32 below(u32 end) { return word() % end; }
    bool one_in(u32 n) { return below(n) == 0; }
    f32 between(f32 low, f32 high) { return low + (high - low) * static_cast<f32>(word() >> 8) * 0x1p-24f; }

    template <class T> T pick(std::initializer_list<T> choices) {
        return choices.begin()[below(choices.size())];
    }

    std::vector<u32> words(size_t count);
    void fill(std::span<u8> bytes);

    /// In the view, with w from 1 to 3 and attributes of the usual sizes. x and y lie within `spread` of the
    /// centre.
    gpu::ShadedVertex vertex(f32 center_x, f32 center_y, f32 spread);
    std::vector<gpu::ShadedVertex> triangles(size_t count, f32 spread);

private:
    std::mt19937 engine;
};

/// Two triangles over a rectangle of clip space, with texture coordinates from 0 to 1 and the normal towards
/// the eye.
std::vector<gpu::ShadedVertex> flat_quad(f32 x0, f32 y0, f32 x1, f32 y1,
                                         const gpu::Vec4& color = {1, 1, 1, 1}, f32 z = -0.5f);

struct RasterScene {
    /// Where things lie in VRAM.
    static constexpr u32 color_offset = 0, depth_offset = 0x100000;
    static constexpr u32 texture_offset(u32 unit) { return 0x200000 + 0x80000 * unit; }

    /// `Rgba8` with 24 bits of depth and a stencil, a viewport that fills them, and no test on.
    RasterScene(u32 buffer_width, u32 buffer_height);
    void reset_registers();

    std::span<u8> vram();

    /// Stores `texels` (all levels, row by row) as `Rgba8` and switches the unit on.
    void set_texture(u32 unit, u32 texture_width, u32 texture_height, std::span<const u32> texels,
                     u32 parameters = 0);

    /// One operation for both colour and alpha, on up to three sources with a hex digit each, the first
    /// lowest.
    void set_stage(u32 stage, gpu::CombinerOperation operation, u32 sources);

    /// One white light far away in the direction of (1, 1, 2), and a highlight of the given sharpness.
    void set_light(f32 shininess);

    gpu::DrawArea area() const;
    gpu::AssembledTriangles assemble(std::span<const gpu::ShadedVertex> vertices) const;

    /// Draws as one command list would, but without shading and without a renderer.
    gpu::RasterStats draw(const gpu::AssembledTriangles& triangles, gpu::RasterOptions options = {});
    gpu::RasterStats draw(std::span<const gpu::ShadedVertex> vertices) { return draw(assemble(vertices)); }

    /// Stores the vertices as a vertex buffer, and gives a list with a shader that passes them on. The
    /// settings for drawing move from `registers` into that list, so that they take the whole way.
    CommandListBuilder start_list(std::span<const gpu::ShadedVertex> vertices);
    void draw_through_list(std::span<const gpu::ShadedVertex> vertices);

    /// y counts up from the bottom.
    u8* color_bytes(u32 x, u32 y);
    u32 pixel(u32 x, u32 y);
    u32 depth_word(u32 x, u32 y);

    /// The top row first.
    std::vector<u32> pixels();
    void keep(std::string_view name);

    u32 width, height;
    memory::Memory memory;
    gpu::GpuMemoryView view{memory, 0x14000000};
    gpu::Gpu gpu;
    gpu::Registers& registers = gpu.registers;
};
