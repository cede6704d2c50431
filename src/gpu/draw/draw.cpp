/*
 * Takes one draw from registers and vertex input to pixels, by way of the draw queue, the hardware
 * renderer or the software rasterizer. `draw_primitives` checks the viewport and builds a `Draw`,
 * whose constructor binds and fetches the textures and notes which memory will be drawn to.
 * `carry_out` then tries the ways in order: the queue if there is one, shading on the renderer,
 * drawing CPU-shaded triangles on the renderer, and last software. Before software draws, the
 * renderer's buffers are written back to guest memory, since both must build on the same pixels.
 */
#include "gpu/draw/draw.h"

#include <utility>

#include "gpu/draw/draw_queue.h"
#include "gpu/draw/draw_software.h"
#include "gpu/draw/draw_trace.h"
#include "gpu/draw/fragment_setup.h"
#include "gpu/draw/hardware_draw_input.h"
#include "gpu/draw/missing_features.h"
#include "gpu/formats/tiling.h"
#include "gpu/gpu.h"
#include "gpu/log.h"
#include "gpu/renderer.h"
#include "gpu/triangles/assemble.h"
#include "gpu/vertex/shade_draw.h"

namespace gpu {

namespace {

u64 element_count(const IndexSource& source) {
    // Wide indices take two bytes each, so 12 bytes hold 6 of them, or 12 narrow ones.
    if (const auto* buffer = std::get_if<BufferIndices>(&source))
        return buffer->bytes.size() / (buffer->wide ? 2 : 1);
    return std::get<SequentialIndices>(source).count;
}

u64 element_count(const DrawInput& input) {
    return std::visit(
        overloaded{[](const CpuInputs& cpu) -> u64 {
                       return cpu.positions ? cpu.positions->size() : cpu.records.size();
                   },
                   [](const GpuInputs& raw) { return element_count(raw.source); },
                   [](const LocatedInputs& located) -> u64 { return located.vertices.elements(); },
                   [](const PreparedDrawResult& prepared) { return prepared.elements; }},
        input);
}

/// One draw on its way: a hardware renderer is asked first, and if there is none or it refuses, the draw is
/// done in software.
class Draw {
public:
    // The initializers depend on each other: fetching textures needs the surfaces, and the
    // fragment state needs textures and viewport. The members must therefore stay declared in this
    // order.
    Draw(const Registers& draw_registers, GpuMemoryView& memory_view, Gpu& owner,
         const Viewport& draw_viewport)
        : registers(draw_registers), view(memory_view), gpu(owner), textures(owner.raster.texture_cache),
          viewport(draw_viewport), surfaces(bind_texture_surfaces()),
          state(fragment_state(registers, gpu, view.linear_heap_base, draw_area(registers, viewport),
                               fetch_textures(surfaces))) {
        // Comes after the textures are fetched, so a draw that reads its own target fetches it
        // before the write is recorded.
        record_render_writes();
    }

    bool carry_out(DrawInput& input) {
        // With a queue the renderer is not asked to draw, and the draw counts as done although its
        // pixels come later.
        if (gpu.draw_queue) {
            leave_to_queue(input);
            return true;
        }
        if (shade_on_renderer(input)) return true;
        // Raw buffers cannot be shaded here, so the caller must fetch the vertices and come again.
        if (std::holds_alternative<GpuInputs>(input)) return false;

        const PreparedDrawResult prepared = prepare(input);
        // A renderer that refused to shade is still offered the finished triangles.
        if (draw_on_renderer(prepared.triangles)) return true;
        if (gpu.renderer) {
            // The picture between two frames exists only on the renderer.
            if (gpu.renderer->picture_mode() == PictureMode::inbetween) return true;
            // The software draw blends and tests against guest memory, which may lack what the
            // renderer drew before.
            take_buffers_from_renderer();
        }
        const RasterStats stats = draw_in_software(view, prepared.triangles, state);
        trace_draw_result(registers, viewport, state, prepared, stats);
        return true;
    }

private:
    SurfaceBindings bind_texture_surfaces() {
        if (!gpu.renderer) return {};
        const SurfaceBindings bound = gpu.renderer->bind_textures(view, registers);
        // The renderer may have written pixels back to guest memory, under textures that the cache trusts.
        if (std::exchange(textures.write_generation, view.write_generation) != view.write_generation)
            advance_texture_epoch(textures);
        return bound;
    }

    TextureUnits fetch_textures(const SurfaceBindings& bound) {
        return texture_unit_states(registers, view, textures, bound, texture_units_read(registers, gpu));
    }

    void leave_to_queue(DrawInput& input) {
        // Located vertices are handed over unshaded, with the registers and viewport needed to
        // finish them later. Other input is shaded and assembled now.
        if (auto* located = std::get_if<LocatedInputs>(&input))
            gpu.draw_queue->add(registers, std::move(*located), viewport, state);
        else
            gpu.draw_queue->add(prepare(input).triangles, state);
    }

    void record_render_writes() {
        // The size is that of the whole draw area, whatever the triangles cover: 240 by 400 pixels
        // of 4 bytes count as 384000 bytes.
        const u32 pixels = state.area.width * state.area.height;
        record_render_write(textures, state.color.address, pixels * bytes_per_pixel(state.color.format));
        if (state.depth)
            record_render_write(textures, state.depth->address, pixels * state.depth->bytes_per_pixel);
    }

    bool suits_renderer() const {
        // The renderer is given only areas made of whole tiles; others go to software.
        return gpu.renderer && state.area.width % tile_size == 0 && state.area.height % tile_size == 0;
    }

    GpuShadedVertices unshaded_vertices(decltype(GpuShadedVertices::inputs) inputs, const IndexSource& source,
                                        u64 elements) {
        return {.vertex_unit = gpu.vertex_unit,
                .inputs = inputs,
                .elements = elements,
                .triangles = expand_primitive_indices(primitive_topology(registers), elements, source,
                                                      gpu.raster.index_scratch),
                .output_map = output_map_table(gpu.raster.output_map_cache, registers),
                .viewport = viewport,
                .cull_mode = cull_mode(registers)};
    }

    bool shade_on_renderer(const DrawInput& input) {
        const auto* cpu = std::get_if<CpuInputs>(&input);
        const auto* raw = std::get_if<GpuInputs>(&input);
        // Only input that is still unshaded can be shaded there, and only while no geometry
        // program has to run after the vertex program.
        if (!(cpu || raw) || !suits_renderer() || !gpu.renderer->shades_on_gpu() ||
            geometry_stage_on(registers))
            return false;
        const u64 elements = element_count(input);
        const GpuShadedVertices vertices =
            cpu ? unshaded_vertices(cpu->records, ListedIndices{cpu->positions}, elements)
                : unshaded_vertices(&raw->workspace, raw->source, elements);
        const auto drawn = gpu.renderer->draw(view, {vertices, registers, state, surfaces, gpu.instance_id});
        // A refusal is no failure of the draw: `carry_out` goes on with the next way.
        if (!drawn) report(fmt::format("the GPU could not shade, {}, shading on the CPU", drawn.error()));
        return drawn.ok();
    }

    PreparedDrawResult prepare(DrawInput& input) const {
        // The finished result is moved out, so `input` must not be used for drawing afterwards.
        if (auto* prepared = std::get_if<PreparedDrawResult>(&input)) return std::move(*prepared);
        // Only `CpuInputs` may be left at this point; `std::get` throws for another alternative.
        ShadedDraw shaded = shade_draw_vertices(registers, std::get<CpuInputs>(input));
        AssembledTriangles triangles =
            assemble_triangles(registers, shaded.vertices, shaded.positions, viewport);
        return {std::move(shaded.vertices), std::move(triangles), element_count(input)};
    }

    bool draw_on_renderer(const AssembledTriangles& triangles) {
        if (!suits_renderer()) return false;
        const auto drawn =
            gpu.renderer->draw(view, {&triangles, registers, state, surfaces, gpu.instance_id});
        if (!drawn) report(fmt::format("the GPU could not draw, {}, drawing in software", drawn.error()));
        return drawn.ok();
    }

    /// Afterwards guest memory holds all that the renderer has drawn, and textures are read from there
    /// instead of from the renderer's surfaces.
    void take_buffers_from_renderer() {
        // A failed write-back is logged and the draw goes on with what guest memory holds.
        if (const auto written = gpu.renderer->write_back_all(view); !written)
            report(fmt::format("the GPU could not write back its buffers, {}", written.error()));
        // Without bound surfaces the textures came from guest memory in the first place, so there
        // is nothing to fetch again.
        if (surfaces == SurfaceBindings{}) return;

        // The cache may have decoded a bound texture before its pixels were written back.
        advance_texture_epoch(textures);
        // Empty bindings make the fetch read guest memory. The new epoch must come first, and the
        // draw's own writes are recorded after the fetch, as in the constructor.
        state.textures = fetch_textures({});
        record_render_writes();
    }

    /// A draw that the renderer refuses comes again with every frame, so each failure is logged once.
    void report(std::string failure) {
        constexpr size_t max_remembered = 64;
        std::set<std::string>& reported = gpu.raster.reported_failures;
        // Bounds the memory for messages that keep varying. After 64 different ones the set starts
        // over, and an old failure may be logged once more.
        if (reported.size() == max_remembered) reported.clear();
        if (const auto [line, fresh] = reported.insert(std::move(failure)); fresh)
            raster_log.error("{}", *line);
    }

    const Registers& registers;
    GpuMemoryView& view;
    Gpu& gpu;
    TextureCache& textures;
    const Viewport viewport;
    const SurfaceBindings surfaces;
    FragmentState state;
};

} // namespace

bool draw_primitives(const Registers& registers, GpuMemoryView& view, Gpu& gpu, DrawInput input) {
    const auto viewport = viewport_config(registers);
    // Without a usable viewport nothing is drawn, but the answer is true, since other input would
    // not help.
    if (!viewport) return true;
    warn_of_missing_features(registers);
    // Must precede the draw, which may move the input's contents away.
    trace_draw(registers, view.linear_heap_base, *viewport, element_count(input));
    return Draw(registers, view, gpu, *viewport).carry_out(input);
}

} // namespace gpu
