/*
 * Turns a draw kick into calls of `draw_primitives`, choosing the cheapest form in which the
 * vertices can be handed on. `draw_vertices` first takes a draw prepared ahead, then offers raw
 * guest buffers to the renderer, then vertex places to the queue, and last fetches the vertices
 * itself. With a frame interpolator, a moved draw goes through this twice. Immediate vertices
 * arrive complete and go straight to `draw_records`. On a shadow `Gpu`, array draws are added to
 * `prepared_draws` and immediate ones are discarded.
 */
#include "gpu/draw/draw_kick.h"

#include <fmt/ranges.h>

#include "gpu/draw/draw.h"
#include "gpu/draw/prepared_draws.h"
#include "gpu/interpolation/interpolator.h"
#include "gpu/log.h"
#include "gpu/renderer.h"
#include "gpu/vertex/input.h"

namespace gpu {

namespace {

void prepare_units(Gpu& gpu) {
    // Both ways of drawing call this before vertices are handed on, since register writes may have
    // changed the programs since the last draw.
    prepare_shader_unit(gpu.vertex_unit);
    if (geometry_stage_on(gpu.registers)) prepare_shader_unit(gpu.geometry_unit);
}

void trace_array_draw(const Registers& registers, const VertexLayout& layout, bool indexed) {
    std::vector<std::tuple<u32, u32, u32>> arrays;
    for (const BufferLayout& buffer : layout.buffers)
        arrays.emplace_back(buffer.offset, buffer.stride, buffer.size);
    raster_log.trace("array draw: {} vertices from 0x{:08x}, indexed {}, formats 0x{:08x}{:08x}, arrays {}",
                     registers[reg::vertex_count], attribute_base_address(registers), indexed,
                     registers[reg::attribute_formats_high], registers[reg::attribute_formats_low], arrays);
}

/// Offers the guest's buffers as they are to a renderer that shades by itself, and says whether it drew.
bool draw_raw_buffers(Gpu& gpu, GpuMemoryView& view, const VertexLayout& layout, bool indexed) {
    const Registers& registers = gpu.registers;
    if (!gpu.renderer || !gpu.renderer->shades_on_gpu() || geometry_stage_on(registers)) return false;

    VertexWorkspace& workspace = *gpu.vertex_workspace;
    const auto first = locate_raw_buffers(registers, view, layout, workspace, indexed);
    // Buffers that cannot be used as they lie leave the draw to the slower ways.
    if (!first) return false;

    // `first` is where a sequential draw starts; for an indexed one it goes along with the
    // indices.
    IndexSource source = SequentialIndices{*first, registers[reg::vertex_count]};
    if (indexed) source = BufferIndices{has_wide_indices(registers), *first, workspace.index_bytes};
    return draw_primitives(registers, view, gpu, GpuInputs{workspace, source});
}

/// Offers the queue the places of the vertices, which it reads later, and says whether it took the draw.
bool draw_located_vertices(Gpu& gpu, GpuMemoryView& view, const VertexLayout& layout, bool indexed) {
    // A geometry program may make any number of vertices, so the memory that waiting draws take would have no
    // limit.
    if (!gpu.draw_queue || geometry_stage_on(gpu.registers)) return false;
    auto vertices = locate_vertices(gpu.registers, view, layout, *gpu.vertex_workspace, indexed);
    // False when the vertices could not be located, and the caller then fetches them.
    return vertices &&
           draw_primitives(gpu.registers, view, gpu, LocatedInputs{gpu.vertex_unit, std::move(*vertices)});
}

void draw_records(Gpu& gpu, GpuMemoryView& view, std::span<const InputRecord> records,
                  std::optional<std::span<const u32>> positions = std::nullopt) {
    draw_primitives(gpu.registers, view, gpu,
                    CpuInputs{gpu.vertex_unit, gpu.geometry_unit, records, positions});
}

/// Gives the number of vertices drawn.
u32 draw_vertices(Gpu& gpu, GpuMemoryView& view, bool indexed) {
    const Registers& registers = gpu.registers;
    const u32 count = registers[reg::vertex_count];
    // An empty or oversized draw is skipped whole and adds nothing to the vertex counter.
    if (count == 0 || count > max_draw_vertices) return 0;
    // A draw found here is already shaded and assembled, so the loading below is skipped.
    if (auto prepared = gpu.prepared_draws ? gpu.prepared_draws->take(gpu, view, indexed) : std::nullopt) {
        draw_primitives(registers, view, gpu, std::move(*prepared));
        return count;
    }

    VertexWorkspace& workspace = *gpu.vertex_workspace;
    // The index buffer is loaded first because the ways below work from the same workspace.
    if (indexed) load_index_buffer(registers, view, workspace);
    const VertexLayout& layout = vertex_layout(workspace.layouts, registers, gpu.default_attributes);
    if (raster_log.enabled(base::LogLevel::trace)) trace_array_draw(registers, layout, indexed);
    // The second way is tried only if the first did not draw; trying both after a success would
    // draw twice.
    if (draw_raw_buffers(gpu, view, layout, indexed) || draw_located_vertices(gpu, view, layout, indexed))
        return count;

    load_vertex_attributes(registers, view, layout, workspace, indexed);
    // For an indexed draw, `remapped` names the record of each element, so elements can share a
    // record. Otherwise the records are in element order.
    if (indexed)
        draw_records(gpu, view, workspace.inputs, workspace.remapped);
    else
        draw_records(gpu, view, workspace.inputs);
    return count;
}

/// A draw that has moved since the last frame is drawn twice: as it is, and where it stands in the picture
/// between the two frames.
u32 draw_interpolated(Gpu& gpu, GpuMemoryView& view, bool indexed) {
    Renderer& renderer = *gpu.renderer;
    const ShaderUnit* geometry_unit = geometry_stage_on(gpu.registers) ? &gpu.geometry_unit : nullptr;
    FloatUniforms* const blended = interpolate_draw_uniforms(
        *gpu.frame_interpolator, gpu.registers, gpu.vertex_unit, geometry_unit, renderer.inbetween_frame());
    // Nothing to blend means that one ordinary draw is enough, and the picture mode stays as it
    // is.
    if (!blended) return draw_vertices(gpu, view, indexed);

    renderer.set_picture_mode(PictureMode::before_inbetween);
    // This count alone is returned, so the second pass does not make the title's vertex counter
    // grow twice.
    const u32 count = draw_vertices(gpu, view, indexed);
    renderer.set_picture_mode(PictureMode::inbetween);
    // The blended uniforms go into the unit and the title's own wait in `blended`. The second swap
    // must follow the draw, or later draws would use the blended values.
    std::swap(*blended, gpu.vertex_unit.float_uniforms);
    draw_vertices(gpu, view, indexed);
    std::swap(*blended, gpu.vertex_unit.float_uniforms);
    // Left in the in-between mode, later draws that the renderer refuses would be skipped.
    renderer.set_picture_mode(PictureMode::normal);
    return count;
}

/// Sends each attribute to its input register.
InputRecord permuted(const Registers& registers, const InputRecord& vertex, u32 attributes) {
    InputRecord record{};
    // If nibble 0 holds 3, attribute 0 goes to input register 3. Registers that no nibble names
    // stay zero, and if two name the same one, the later attribute wins.
    for (u32 i = 0; i < attributes; ++i)
        record[register_nibble(registers, reg::vertex_unit + reg::unit::input_permutation, i)] = vertex[i];
    return record;
}

} // namespace

void draw(Gpu& gpu, GpuMemoryView& view, bool indexed) {
    ++gpu.counters.draws;
    gpu.observer->on_draw(gpu.registers, indexed);
    prepare_units(gpu);
    // Nothing is drawn here and no vertices are counted. The units are prepared by now, as for a
    // real draw.
    if (gpu.is_shadow) return gpu.prepared_draws->add(gpu, view, indexed);
    gpu.counters.vertices +=
        gpu.frame_interpolator ? draw_interpolated(gpu, view, indexed) : draw_vertices(gpu, view, indexed);
}

void draw_immediate_vertices(Gpu& gpu, GpuMemoryView& view) {
    std::vector<InputRecord>& vertices = gpu.immediate_vertices;
    if (vertices.empty()) return;
    ++gpu.counters.draws;
    // Emptying the list matters even here: it would otherwise grow, and each further register
    // write would come back to it.
    if (gpu.is_shadow) return vertices.clear();
    gpu.counters.vertices += vertices.size();
    prepare_units(gpu);

    // The register holds the last attribute's number, so 2 stands for three attributes.
    const u32 attributes = bits(gpu.registers[reg::immediate_attribute_count], 0, 4) + 1;
    raster_log.trace("immediate draw: {} vertices of {} attributes", vertices.size(), attributes);
    // Done in place just before drawing, so the permutation in force is the one the registers hold
    // now.
    for (InputRecord& vertex : vertices) vertex = permuted(gpu.registers, vertex, attributes);
    draw_records(gpu, view, vertices);
    // Marks the vertices as drawn; `write_register` would otherwise draw them again before the
    // next write.
    vertices.clear();
}

} // namespace gpu
