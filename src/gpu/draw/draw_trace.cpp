/*
 * Formats a draw's registers, decoded state and statistics for the raster log. `trace_draw` works
 * from the registers alone and decodes the colour buffer itself, while `trace_draw_result` also
 * takes the finished fragment state, the shaded vertices and the rasterizer's counts. Both only
 * read what they are given.
 */
#include "gpu/draw/draw_trace.h"

#include <fmt/ranges.h>

#include "gpu/draw/fragment_setup.h"
#include "gpu/log.h"
#include "gpu/registers.h"
#include "gpu/triangles/assemble.h"

namespace gpu {

namespace {

// Gives "none" when `to_window` finds no window position for the vertex.
std::string window_position_text(const ShadedVertex& vertex, const Viewport& viewport) {
    const auto window = to_window(vertex, viewport);
    return window ? fmt::format("({}, {}, {})", window->x, window->y, window->inv_w) : "none";
}

std::string depth_map_text(const DepthMap& map) {
    return fmt::format("(scale {}, offset {}, w-buffer {})", map.scale, map.offset, map.w_buffer);
}

std::string combiner_stage_text(const Registers& registers, u32 stage) {
    // The span runs over neighbouring registers from the stage's first one, and the format applies
    // to each word: 1 and 0xFF would print as "[00000001, 000000ff]".
    const std::span words(&registers[reg::combiner_stage[stage]], reg::combiner_stage_size);
    return fmt::format("[{:08x}]", fmt::join(words, ", "));
}

} // namespace

void trace_draw(const Registers& registers, u32 linear_heap_base, const Viewport& viewport, u64 elements) {
    // Leaving here skips the decoding below as well as the formatting, because the arguments would
    // be worked out before the logger could refuse the line.
    if (!raster_log.enabled(base::LogLevel::trace)) return;
    const ColorBufferState color = color_buffer_state(registers, linear_heap_base);
    // The colour buffer appears twice: first the address as the register gives it, then the
    // virtual address that drawing uses.
    raster_log.trace(
        "draw: {} vertices, topology reg 0x{:X}, viewport {}x{} @({},{}), color buffer raw 0x{:08X} -> "
        "0x{:08X} {}, texture0_addr=0x{:08X} texture0_config=0x{:08X} texture0_format=0x{:X}",
        elements, registers[reg::primitive_config], viewport.width, viewport.height, viewport.x, viewport.y,
        buffer_address(registers[reg::color_buffer_address]), color.address, color_format_name(color.format),
        registers[reg::texture0_address], registers[reg::texture_config], registers[reg::texture_format[0]]);
}

void trace_draw_result(const Registers& registers, const Viewport& viewport, const FragmentState& state,
                       const PreparedDrawResult& draw, const RasterStats& stats) {
    if (!raster_log.enabled(base::LogLevel::trace)) return;
    // A draw may come back with no vertices, so both uses of `first` below test it and print
    // "none" instead.
    const ShadedVertex* first = draw.vertices.empty() ? nullptr : &draw.vertices.front();
    // Only texture unit 0 and the first two combiner stages are shown. The word printed as "tev
    // buffer" also holds the fog mode, in its lowest three bits.
    raster_log.trace(
        "draw result: {} verts, {} tris ({} clipped away, {} culled), {} pixels written ({} failed depth, "
        "{} failed stencil, {} failed alpha), target 0x{:08X} {}x{} {}, texture={} first vertex clip={} "
        "screen(x,y,inv_w)={}, depth/color mask 0x{:08X}, color op 0x{:08X}, blend 0x{:08X}, depth map {}, "
        "tev0 {}, tev1 {}, tev buffer 0x{:08X}",
        draw.elements, draw.triangles.input_triangles, draw.triangles.clipped, draw.triangles.culled,
        stats.pixels_written, stats.depth_failures, stats.stencil_failures, stats.alpha_failures,
        state.color.address, state.area.width, state.area.height, color_format_name(state.color.format),
        state.textures[0].enabled, first ? fmt::format("{}", first->position) : "none",
        first ? window_position_text(*first, viewport) : "none", registers[reg::depth_color_mask],
        registers[reg::color_operation], registers[reg::blend_function], depth_map_text(state.depth_map),
        combiner_stage_text(registers, 0), combiner_stage_text(registers, 1),
        registers[reg::combiner_update]);
}

} // namespace gpu
