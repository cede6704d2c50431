/*
 * Copies the GPU's state into vectors and plain values, judges whether such a copy has usable
 * sizes and ranges, and writes it back. Restoring copies fixed amounts from raw pointers, so it
 * counts on the lengths that the check has compared with the GPU's own arrays. Fields of the same
 * form on both sides go through shared functions that tie them together, which serve saving and
 * restoring alike. Restoring ends by dropping what was derived from the old state, a step that can
 * also be called on its own.
 */
#include "gpu/snapshot.h"

#include <algorithm>
#include <cmath>

#include "gpu/renderer.h"

namespace gpu {

namespace {

template <class Array> constexpr size_t size_of = std::tuple_size_v<Array>;

template <class T, size_t size> std::vector<T> list_of(const std::array<T, size>& elements) {
    return {elements.begin(), elements.end()};
}

template <class T, size_t size> void fill_from(std::array<T, size>& elements, const T* source) {
    // The count comes from the destination and `source` carries no length, so the caller's vector
    // must hold at least `size` elements.
    std::copy_n(source, size, elements.begin());
}

auto maps_of(auto& proctex) {
    // Saving and restoring both walk the maps in this order, so it also fixes their places within
    // `proctex_luts`.
    return std::array{&proctex.noise, &proctex.rgb_map, &proctex.alpha_map};
}

/// The fields that a unit and its snapshot hold in the same form.
auto settings_of(auto& unit) {
    // `std::tie` yields references, so assigning one such tuple to another copies field by field
    // into the objects themselves. A const unit gives const references and can only be the source.
    // A field added here must exist in both types.
    return std::tie(unit.int_uniforms, unit.bool_uniforms, unit.entry_point, unit.program_cursor,
                    unit.descriptor_cursor, unit.float_uniform_index, unit.staged_count,
                    unit.float_uniform_f32, unit.staged_words);
}

/// The fields that the GPU and its snapshot hold in the same form.
auto plain_fields_of(auto& gpu) {
    return std::tie(gpu.fixed_attribute_words, gpu.fixed_attribute_word_index, gpu.immediate_attribute,
                    gpu.pending_jump, gpu.screens, gpu.counters);
}

ShaderUnitSnapshot snapshot_shader_unit(const ShaderUnit& unit) {
    ShaderUnitSnapshot saved{.program = list_of(unit.program),
                             .operand_descriptors = list_of(unit.operand_descriptors),
                             .float_uniforms = list_of(unit.float_uniforms)};
    settings_of(saved) = settings_of(unit);
    return saved;
}

// Both indices must lie within their arrays: with three fixed attribute words, an index of 2
// passes and 3 is refused. An empty `immediate_vertices` passes, but one vertex of a wrong length
// refuses the whole snapshot.
bool registers_fit(const GpuSnapshot& saved) {
    const auto is_vertex = [](const std::vector<Vec4>& vertex) {
        return vertex.size() == size_of<InputRecord>;
    };
    return saved.io_registers.size() == io_register_count && saved.registers.size() == size_of<Registers> &&
           is_vertex(saved.default_attributes) && is_vertex(saved.immediate_vertex) &&
           std::ranges::all_of(saved.immediate_vertices, is_vertex) &&
           saved.fixed_attribute_word_index < saved.fixed_attribute_words.size() &&
           saved.immediate_attribute < size_of<InputRecord>;
}

bool unit_fits(const ShaderUnitSnapshot& unit) {
    return unit.program.size() == size_of<ProgramWords> &&
           unit.operand_descriptors.size() == size_of<OperandDescriptors> &&
           unit.float_uniforms.size() == float_uniform_count && unit.entry_point < unit.program.size();
}

bool table_fits(const std::vector<LutEntry>& entries, size_t size, f32 max_difference) {
    // The bounds themselves are allowed. A NaN makes these comparisons false, so it is refused
    // like a value out of range.
    return entries.size() == size && std::ranges::all_of(entries, [&](LutEntry entry) {
               return entry.value >= 0 && entry.value <= 1 && std::abs(entry.difference) <= max_difference;
           });
}

bool colors_fit(const std::vector<Vec4>& colors, f32 lowest, f32 highest) {
    const auto in_range = [&](f32 channel) { return channel >= lowest && channel <= highest; };
    return colors.size() == size_of<decltype(ProctexLuts::colors)> &&
           std::ranges::all_of(colors,
                               [&](const Vec4& color) { return std::ranges::all_of(color, in_range); });
}

/// Drawing turns entries into integers and indices, and counts on the ranges that the data ports give them.
bool tables_fit(const GpuSnapshot& saved) {
    // Tables that are stored end to end are checked as one run, so a missing table shows up as a
    // total that is too short. Fog differences may reach 2 in size, where the others stop at 1.
    return table_fits(saved.lighting_luts, LightingLuts::table_count * size_of<LightingLuts::Table>, 1) &&
           table_fits(saved.proctex_luts, 3 * size_of<ProctexLuts::Table>, 1) &&
           colors_fit(saved.proctex_colors, 0, 255) &&
           colors_fit(saved.proctex_color_differences, -256, 254) &&
           table_fits(saved.fog_lut, size_of<decltype(FogLut::entries)>, 2);
}

void restore_shader_unit(ShaderUnit& unit, const ShaderUnitSnapshot& saved) {
    fill_from(unit.program, saved.program.data());
    fill_from(unit.operand_descriptors, saved.operand_descriptors.data());
    fill_from(unit.float_uniforms, saved.float_uniforms.data());
    settings_of(unit) = settings_of(saved);
    // What this held went with the program that has just been overwritten.
    unit.program_info.reset();
}

// The tables' counts of changes are raised rather than saved, so that whatever was derived from a table is
// made again.

void restore_lighting_luts(LightingLuts& luts, const std::vector<LutEntry>& entries) {
    // Table n starts at n times the length of one table, which is the layout that `snapshot` makes
    // by appending. The checked total keeps the last slice within the vector.
    for (size_t table = 0; table < luts.tables.size(); ++table)
        fill_from(luts.tables[table], &entries[table * size_of<LightingLuts::Table>]);
    // One raise serves all tables: if `changes` was 7, it becomes 8, and so does each table's
    // generation.
    luts.generations.fill(++luts.changes);
}

void restore_proctex_luts(ProctexLuts& luts, const GpuSnapshot& saved) {
    const auto maps = maps_of(luts);
    for (size_t map = 0; map < maps.size(); ++map)
        fill_from(*maps[map], &saved.proctex_luts[map * size_of<ProctexLuts::Table>]);
    fill_from(luts.colors, saved.proctex_colors.data());
    fill_from(luts.color_differences, saved.proctex_color_differences.data());
    ++luts.changes;
}

std::vector<InputRecord> attribute_vectors_from_snapshot(const std::vector<std::vector<Vec4>>& saved) {
    std::vector<InputRecord> vertices(saved.size());
    // The number of vertices is free and may be zero, but each must have the length of an
    // `InputRecord`, as `registers_fit` makes sure.
    for (size_t i = 0; i < saved.size(); ++i) fill_from(vertices[i], saved[i].data());
    return vertices;
}

} // namespace

GpuSnapshot snapshot(const Gpu& gpu) {
    // Members that are not named here start out empty or with their defaults. The loops below
    // append, so they count on empty vectors.
    GpuSnapshot saved{
        .io_registers = list_of(gpu.io_registers),
        .registers = list_of(gpu.registers),
        .vertex_unit = snapshot_shader_unit(gpu.vertex_unit),
        .geometry_unit = snapshot_shader_unit(gpu.geometry_unit),
        .default_attributes = list_of(gpu.default_attributes),
        .immediate_vertex = list_of(gpu.immediate_vertex),
        .proctex_colors = list_of(gpu.proctex_luts.colors),
        .proctex_color_differences = list_of(gpu.proctex_luts.color_differences),
        .fog_lut = list_of(gpu.fog_lut.entries),
    };
    plain_fields_of(saved) = plain_fields_of(gpu);
    for (const InputRecord& vertex : gpu.immediate_vertices)
        saved.immediate_vertices.push_back(list_of(vertex));
    for (const auto& table : gpu.lighting_luts.tables)
        saved.lighting_luts.insert(saved.lighting_luts.end(), table.begin(), table.end());
    for (const auto* map : maps_of(gpu.proctex_luts))
        saved.proctex_luts.insert(saved.proctex_luts.end(), map->begin(), map->end());
    return saved;
}

// Only reads, so a refused snapshot leaves the running GPU as it was. The first group that does
// not fit decides the message.
base::Result<void> check_snapshot(const GpuSnapshot& saved) {
    if (!registers_fit(saved)) return base::fail("the GPU's registers do not fit");
    if (!unit_fits(saved.vertex_unit) || !unit_fits(saved.geometry_unit))
        return base::fail("the shader units do not fit");
    if (!tables_fit(saved)) return base::fail("the lookup tables do not fit");
    return {};
}

void restore_snapshot(Gpu& gpu, const GpuSnapshot& saved) {
    // From here on the old state is being overwritten and no failure is reported, which is why the
    // check has to come before.
    fill_from(gpu.io_registers, saved.io_registers.data());
    fill_from(gpu.registers, saved.registers.data());
    restore_shader_unit(gpu.vertex_unit, saved.vertex_unit);
    restore_shader_unit(gpu.geometry_unit, saved.geometry_unit);
    fill_from(gpu.default_attributes, saved.default_attributes.data());
    fill_from(gpu.immediate_vertex, saved.immediate_vertex.data());
    gpu.immediate_vertices = attribute_vectors_from_snapshot(saved.immediate_vertices);
    plain_fields_of(gpu) = plain_fields_of(saved);

    restore_lighting_luts(gpu.lighting_luts, saved.lighting_luts);
    restore_proctex_luts(gpu.proctex_luts, saved);
    fill_from(gpu.fog_lut.entries, saved.fog_lut.data());
    ++gpu.fog_lut.changes;
    // Comes last, so that nothing is derived again from a mixture of old and new state.
    reset_after_restore(gpu);
}

void reset_after_restore(Gpu& gpu) {
    RasterState& raster = gpu.raster;
    // The texels stay: a texture whose bytes turn out to be the same is not decoded again.
    advance_texture_epoch(raster.texture_cache);
    // The entries stay in the cache and lose only this value, while the caches below are replaced
    // by empty ones.
    for (auto& [key, texture] : raster.texture_cache.entries) texture.watch_generation.reset();
    raster.combiner_cache = {};
    raster.lighting_cache = {};
    raster.output_map_cache = {};
    if (gpu.renderer) gpu.renderer->forget_guest_memory();
    // Applies only where an interpolator already exists, so a restore does not turn interpolation
    // on by itself.
    if (gpu.frame_interpolator) set_frame_interpolation(gpu, true);
}

} // namespace gpu
