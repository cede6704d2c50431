/*
 * Turns one draw into buffer ranges that the GPU can bind. `prepare_vertex_input` uploads the
 * program and fills the current `Shading` block with uniforms. A layout function then decides
 * where the vertex data will lie and writes the matching attributes into the same block, so it has
 * to run before space for the block is reserved. Vertices and indices are copied last, at the
 * offsets of that layout, unless a twin with the same layout already has them. Program ranges and
 * the twin hold for one batch, told apart by the submission serial.
 */
#include "display/hardware/draw/vertex_input.h"

#include <bit>

#include "base/bytes.h"

namespace display {

namespace {

using Records = std::span<const gpu::InputRecord>;

/// A bit for each input register.
u16 inputs_read(const gpu::ShaderUnit& unit) {
    // Without program info every register counts as read, so nothing that the shader could ask for
    // is left out.
    return unit.program_info ? unit.program_info->inputs_read : 0xFFFF;
}

bool is_strip(const gpu::TriangleIndices& triangles) {
    const auto* untouched = std::get_if<gpu::PassThroughIndices>(&triangles);
    return untouched && untouched->strip;
}

void fill_uniforms(Shading& block, const gpu::GpuShadedVertices& vertices, const gpu::DepthMap& depth_map) {
    const gpu::ShaderUnit& unit = vertices.vertex_unit;
    block.floats = unit.float_uniforms;
    for (size_t k = 0; k < block.integers.size(); ++k) {
        // Each word packs three bytes: the lower two are unsigned, the third is signed. The word
        // 0x00FF0203 becomes {3, 2, -1, 0}.
        const u32 word = unit.int_uniforms[k];
        block.integers[k] = {static_cast<u8>(word), static_cast<u8>(word >> 8), sign_extend(word >> 16, 8)};
    }
    block.bools = unit.bool_uniforms;
    block.entry = unit.entry_point;
    block.semantics = vertices.output_map;
    block.depth_map = {depth_map.scale, depth_map.offset};
    block.viewport = vertices.viewport;
}

base::Result<void> copy_arrays(u8* to, const gpu::GpuMemoryView& view,
                               std::span<const gpu::GuestRange> arrays, std::span<const u32> offsets) {
    for (size_t k = 0; k < arrays.size(); ++k) {
        const auto bytes = direct_view(view, arrays[k]);
        if (!bytes) return base::fail("a vertex array is not in one piece");
        std::ranges::copy(*bytes, to + offsets[k]);
    }
    return {};
}

// Packs only the registers in `inputs`, in ascending order, because `lay_out_records` gives out
// offsets in that order. Clearing the lowest set bit steps through them: for 0b1010 each record
// yields register 1, then register 3.
void copy_records(u8* to, Records records, u16 inputs) {
    for (const gpu::InputRecord& record : records) {
        for (u32 rest = inputs; rest != 0; rest &= rest - 1, to += sizeof(gpu::Vec4))
            base::store(to, record[std::countr_zero(rest)]);
    }
}

// The cast to `Index` drops high bits silently, so the caller has to pick a type that holds every
// value. `count` is widened before the multiplication so that the byte size cannot wrap at 32
// bits.
template <class Index>
base::Result<std::optional<IndexRange>> write_indices(UploadRing& ring, u32 count, auto index_at) {
    const auto space = ring.reserve(u64{count} * sizeof(Index), 4);
    TRY(space);
    u8* const to = space->bytes.data();
    for (u32 k = 0; k < count; ++k) base::store(to + k * sizeof(Index), static_cast<Index>(index_at(k)));
    return IndexRange{space->offset, sizeof(Index) == 2 ? VK_INDEX_TYPE_UINT16 : VK_INDEX_TYPE_UINT32};
}

/// The vertex data starts with the smallest index that the draw uses.
base::Result<std::optional<IndexRange>> upload_indices(UploadRing& ring,
                                                       const gpu::TriangleIndices& triangles, u32 count) {
    if (const auto* expanded = std::get_if<gpu::ExpandedIndices>(&triangles)) {
        const auto index_at = [list = expanded->indices](u32 k) { return list[k]; };
        return std::ranges::max(expanded->indices) > 0xFFFF ? write_indices<u32>(ring, count, index_at)
                                                            : write_indices<u16>(ring, count, index_at);
    }
    const auto* buffer =
        std::get_if<gpu::BufferIndices>(&std::get<gpu::PassThroughIndices>(triangles).source);
    if (!buffer) return std::nullopt;
    const u8* const from = buffer->bytes.data();
    const u32 smallest = buffer->base;
    // Byte indices are widened, because 8-bit index buffers are an optional feature in Vulkan.
    // With a base of 100, index 103 is written as 3, counted from the start of the vertex data.
    if (!buffer->wide) return write_indices<u16>(ring, count, [=](u32 k) { return from[k] - smallest; });
    return write_indices<u16>(ring, count,
                              [=](u32 k) { return base::load<u16>(from + 2 * size_t{k}) - smallest; });
}

} // namespace

u32 drawn_elements(const gpu::GpuShadedVertices& vertices) {
    if (const auto* expanded = std::get_if<gpu::ExpandedIndices>(&vertices.triangles))
        return static_cast<u32>(expanded->indices.size());
    const auto count = static_cast<u32>(vertices.elements);
    // A strip of 5 vertices is drawn whole, as three triangles. A list of 8 is cut to 6 and a
    // strip of 2 to 0, since the vertices left over make no triangle.
    return is_strip(vertices.triangles) && count >= 3 ? count : count / 3 * 3;
}

base::Result<VertexInput> VertexUploads::prepare_vertex_input(const gpu::GpuMemoryView& view,
                                                              const gpu::GpuShadedVertices& vertices,
                                                              const gpu::DepthMap& depth_map,
                                                              gpu::PictureMode mode) {
    const auto program = upload_program(vertices.vertex_unit);
    TRY(program);

    fill_uniforms(shading.current(), vertices, depth_map);
    const u16 inputs = inputs_read(vertices.vertex_unit);
    const auto* records = std::get_if<Records>(&vertices.inputs);
    const DataLayout layout =
        records ? lay_out_records(records->size(), inputs)
                : lay_out_arrays(view, *std::get<const gpu::VertexWorkspace*>(vertices.inputs), inputs);
    const auto block = shading.reserve_upload_space(submissions, settings.storage_alignment);
    TRY(block);

    VertexInput input{.program = *program,
                      .shading = *block,
                      .count = drawn_elements(vertices),
                      .topology = is_strip(vertices.triangles) ? VK_PRIMITIVE_TOPOLOGY_TRIANGLE_STRIP
                                                               : VK_PRIMITIVE_TOPOLOGY_TRIANGLE_LIST};
    // The program and the block were prepared anew above, so the uniforms may differ from the
    // first time. Serial, layout and count have to agree, but the vertex bytes are not compared: a
    // twin that no longer fits has to be dropped with `forget_twin`.
    if (twin && twin->batch == submissions.serial() && twin->layout == layout &&
        twin->input.count == input.count) {
        input.vertices = twin->input.vertices;
        input.indices = twin->input.indices;
        return input;
    }

    const auto data = upload_data(view, vertices, layout);
    TRY(data);
    const auto indices = upload_indices(submissions.ring(), vertices.triangles, input.count);
    TRY(indices);
    input.vertices = *data;
    input.indices = *indices;
    // Remembered only once both uploads have succeeded, so a failure leaves no half-filled twin.
    if (mode == gpu::PictureMode::before_inbetween) twin = Twin{submissions.serial(), layout, input};
    return input;
}

base::Result<BufferRange> VertexUploads::upload_program(const gpu::ShaderUnit& unit) {
    // The exchange stores the current serial and gives back the previous one, so the first call in
    // a new batch drops the ranges of the batch before.
    if (std::exchange(programs_batch, submissions.serial()) != submissions.serial()) programs.clear();
    const u64 hash = program_identity(unit);
    // The hash alone decides whether a program is known, so it has to differ whenever the bytes
    // uploaded below do.
    if (const auto known = std::ranges::find(programs, hash, &UploadedProgram::hash); known != programs.end())
        return known->range;

    const auto space = submissions.ring().reserve(sizeof unit.program + sizeof unit.operand_descriptors,
                                                  settings.storage_alignment);
    TRY(space);
    std::memcpy(space->bytes.data(), &unit.program, sizeof unit.program);
    base::store(&space->bytes[sizeof unit.program], unit.operand_descriptors);
    programs.push_back({hash, range_of(*space)});
    return programs.back().range;
}

VertexUploads::DataLayout VertexUploads::lay_out_arrays(const gpu::GpuMemoryView& view,
                                                        const gpu::VertexWorkspace& workspace, u16 inputs) {
    const std::span<const gpu::GuestRange> ranges = workspace.raw_buffers;
    DataLayout layout{.cached = true};
    // The loop goes on after a miss, so that the cache gets to see every array of the draw.
    for (size_t k = 0; k < ranges.size(); ++k) {
        const auto offset = arrays.find(view, ranges[k]);
        layout.cached &= offset.has_value();
        layout.array_offsets[k] = offset.value_or(0);
    }
    // The shader has one binding for all arrays. So if one of them is not cached, all are uploaded to the
    // ring.
    for (size_t k = 0; k < ranges.size() && !layout.cached; ++k) {
        // Each array starts on a word boundary, since the shader reads whole words. Arrays of 10
        // and 8 bytes get the offsets 0 and 12, and the size becomes 20.
        layout.array_offsets[k] = static_cast<u32>(align_up(layout.size, 4));
        layout.size = layout.array_offsets[k] + ranges[k].size;
    }

    Shading& block = shading.current();
    block.defaults = workspace.gpu_template;
    // Cleared first, because a register skipped below has to be all zero to take its default.
    block.attributes = {};
    for (u32 r = 0; r < block.attributes.size(); ++r) {
        const auto& source = workspace.gpu_sources[r];
        if (!source || !bit(inputs, r)) continue;
        const gpu::AttributeLayout& attribute = source->attribute;
        block.attributes[r] = {layout.array_offsets[source->raw_buffer], source->stride, attribute.offset,
                               attribute.type, attribute.components};
    }
    return layout;
}

VertexUploads::DataLayout VertexUploads::lay_out_records(size_t count, u16 inputs) {
    const u32 stride = static_cast<u32>(std::popcount(inputs) * sizeof(gpu::Vec4));
    Shading& block = shading.current();
    block.defaults = {};
    block.attributes = {};
    for (u32 r = 0, offset = 0; r < block.attributes.size(); ++r) {
        if (!bit(inputs, r)) continue;
        // Registers 0 and 2 give a stride of 32 and the offsets 0 and 16. Even with all 16
        // registers the last offset is 240, which fits the `u8`.
        block.attributes[r] = {0, stride, static_cast<u8>(offset), gpu::AttributeType::single, 4};
        offset += sizeof(gpu::Vec4);
    }
    return {.size = u64{stride} * count};
}

base::Result<BufferRange> VertexUploads::upload_data(const gpu::GpuMemoryView& view,
                                                     const gpu::GpuShadedVertices& vertices,
                                                     const DataLayout& layout) {
    // Cached offsets count from the start of the cache's buffer, so the whole of it is bound.
    if (layout.cached) return arrays.whole_buffer();
    const auto space = submissions.ring().reserve(padded_array_size(layout.size), settings.storage_alignment);
    TRY(space);
    if (const auto* records = std::get_if<Records>(&vertices.inputs)) {
        copy_records(space->bytes.data(), *records, inputs_read(vertices.vertex_unit));
    } else {
        const auto& ranges = std::get<const gpu::VertexWorkspace*>(vertices.inputs)->raw_buffers;
        TRY(copy_arrays(space->bytes.data(), view, ranges, layout.array_offsets));
    }
    return range_of(*space);
}

} // namespace display
