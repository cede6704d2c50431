/*
 * Shades a draw's vertices in chunks on the work pool and turns the output records into
 * `ShadedVertex`. Without a geometry stage, each chunk writes straight to its own part of the
 * result, and the caller's positions still index it. With one, the vertex outputs are compacted,
 * dealt out into invocations and run through the geometry shader, which yields a plain list of
 * triangle vertices. `shade_located_vertices` takes the first way but fetches the records inside
 * each chunk, so that the workers share the reading too.
 */
#include "gpu/vertex/shade_draw.h"

#include <algorithm>
#include <atomic>

#include <fmt/ranges.h>

#include "base/work_pool.h"
#include "gpu/log.h"
#include "gpu/registers.h"
#include "gpu/shader/dispatch.h"
#include "gpu/vertex/output_map.h"

namespace gpu {

namespace {

constexpr size_t smallest_parallel_vertex_count = 2048;
constexpr size_t smallest_parallel_invocation_count = 128;
constexpr size_t invocations_per_chunk = 8;
constexpr size_t max_chunks_at_a_time = 8; ///< each may need 40 MB
constexpr size_t max_geometry_vertices = 3 * max_geometry_triangles;

u16 output_mask(const Registers& registers, u32 unit) {
    return static_cast<u16>(registers[unit + reg::unit::output_mask]);
}

size_t count_used_uniforms(const ShaderState& unit) {
    return std::count_if(unit.float_uniforms.begin(), unit.float_uniforms.end(),
                         [](const Vec4& uniform) { return uniform != Vec4{}; });
}

/// About four chunks a worker, each a whole number of the shader's batches.
size_t vertices_per_chunk(size_t count) {
    // A chunk no smaller than the whole draw makes it a single chunk.
    if (count < smallest_parallel_vertex_count) return smallest_parallel_vertex_count;
    const size_t workers = std::max(base::WorkPool::shared().workers(), 1u);
    // With 8 workers, 10000 vertices give 10000 / 32 = 312, already a multiple of 8, and so 33
    // chunks, the last of them short. The lower bound of 64 keeps many workers from getting tiny
    // chunks.
    return std::max<size_t>(align_up(count / (4 * workers), 8), 64);
}

/// Shades `count` vertices, whose records `records(first, count)` gives, and passes the outputs of each
/// through `convert`. The pool works on many chunks of them at a time.
template <class Records, class Convert>
auto run_vertex_stage(const ShaderState& unit, size_t count, Records records, Convert convert) {
    // Sized before the chunks run, so that each can write its own range without a lock and the
    // order does not depend on the threads. The empty record only serves to find the type that
    // `convert` gives.
    base::FrameVector<decltype(convert(OutputRecord{}))> results(count);
    const ShaderStage stage(unit);
    const size_t chunk_size = vertices_per_chunk(count);
    // The number of chunks is rounded up, so a draw of no vertices runs none.
    const auto run_chunk = [&](size_t chunk) {
        const size_t first = chunk * chunk_size;
        auto next = results.begin() + first;
        // `records` may return a span or a vector by value. Binding it to a reference keeps a
        // returned vector alive until the chunk is shaded.
        const auto& inputs = records(first, std::min(chunk_size, count - first));
        // The outputs may arrive in several batches, so `next` carries the place to write from one
        // batch to the following one.
        stage.shade_vertices(inputs, [&](std::span<const OutputRecord> outputs) {
            next = std::transform(outputs.begin(), outputs.end(), next, convert);
        });
    };
    // By reference, or each small draw would pay for a copy.
    base::WorkPool::shared().parallel_for((count + chunk_size - 1) / chunk_size, std::cref(run_chunk));
    return results;
}

template <class Convert> auto run_vertex_stage(const CpuInputs& inputs, Convert convert) {
    const auto records = [&](size_t first, size_t count) { return inputs.records.subspan(first, count); };
    return run_vertex_stage(inputs.vertex_unit, inputs.records.size(), records, convert);
}

auto vertex_builder(const Registers& registers, const OutputMap& map) {
    const GatherTable table = output_gather_table(map, output_mask(registers, reg::vertex_unit));
    // The table is captured by value, since the function returned outlives this scope.
    return [table](const OutputRecord& outputs) { return build_shaded_vertex(table, outputs); };
}

/// How shaded vertices are dealt out to the geometry shader's invocations.
struct GeometryInputLayout {
    u32 per_vertex, per_invocation; ///< vectors

    // Both fields hold the count less one, so each count is from 1 to 16 and an invocation can
    // always be completed.
    explicit GeometryInputLayout(const Registers& registers)
        : per_vertex(bits(registers[reg::vectors_per_shaded_vertex], 0, 4) + 1),
          per_invocation(bits(registers[reg::geometry_unit + reg::unit::input_count], 0, 4) + 1) {}
};

constexpr u32 geometry_permutation = reg::geometry_unit + reg::unit::input_permutation;

base::FrameVector<InputRecord> gather_invocations(const Registers& registers, const CpuInputs& inputs) {
    const u16 mask = output_mask(registers, reg::vertex_unit);
    // Compacting makes `vertex[k]` below the k-th enabled output, whatever register it was written
    // to.
    const auto vertices = run_vertex_stage(
        inputs, [mask](const OutputRecord& outputs) { return compact_outputs(mask, outputs); });
    const GeometryInputLayout layout(registers);

    base::FrameVector<InputRecord> invocations;
    // Not cleared between invocations. Each one writes the same registers, so those that the
    // permutation does not name stay zero.
    InputRecord record{};
    u32 staged = 0;
    const size_t elements = inputs.positions ? inputs.positions->size() : vertices.size();
    for (size_t element = 0; element < elements; ++element) {
        // Vertices are shaded once each but dealt out once for every index that names them.
        const OutputRecord& vertex = vertices[inputs.positions ? (*inputs.positions)[element] : element];
        // With 2 vectors a vertex and 6 an invocation, three vertices make one. With 4 and 6, the
        // second vertex gives only its first two vectors; the rest are dropped, and the next
        // invocation starts with a new vertex.
        for (u32 k = 0; k < layout.per_vertex && staged < layout.per_invocation; ++k)
            record[register_nibble(registers, geometry_permutation, staged++)] = vertex[k];
        if (staged == layout.per_invocation) {
            invocations.push_back(record);
            staged = 0;
        }
    }
    // Vectors staged for an invocation that never filled up are dropped.
    return invocations;
}

void trace_invocation(const Registers& registers, const ShaderState& unit, const InputRecord& record,
                      const EmittedTriangles& triangles) {
    const GeometryInputLayout layout(registers);
    raster_log.trace(
        "geometry shader: entry {} com mode 0x{:X}, {} per vertex, {} per invocation, input map 0x{:X}, "
        "output mask 0x{:X}, {} non-zero uniforms, bools 0x{:X}, ints {}, inputs {}, first output {}, "
        "{} triangles",
        unit.entry_point, registers[reg::separate_geometry_program], layout.per_vertex, layout.per_invocation,
        u64{registers[geometry_permutation + 1]} << 32 | registers[geometry_permutation],
        registers[reg::geometry_unit + reg::unit::output_mask], count_used_uniforms(unit), unit.bool_uniforms,
        unit.int_uniforms, std::span(record).first(std::min(layout.per_invocation, 4u)),
        triangles.empty() ? "none" : fmt::format("{}", triangles.front()), triangles.size());
}

/// Traces the invocations up to the first one that emits something. They are run a second time for this, so
/// that the lines come in order.
void trace_geometry_stage(const Registers& registers, const ShaderState& unit,
                          std::span<const InputRecord> records) {
    const ShaderStage stage(unit);
    for (const InputRecord& record : records) {
        // A span of one record gives a list of one result. If no invocation emits anything, this
        // loop runs them all.
        const EmittedTriangles triangles = stage.run_geometry_shader({&record, 1}).front();
        trace_invocation(registers, unit, record, triangles);
        if (!triangles.empty()) return;
    }
}

base::FrameVector<ShadedVertex> emit_chunk(const ShaderStage& stage, const GatherTable& table,
                                           std::span<const InputRecord> records) {
    base::FrameVector<ShadedVertex> vertices;
    for (const EmittedTriangles& triangles : stage.run_geometry_shader(records)) {
        for (const EmittedTriangle& triangle : triangles)
            for (const OutputRecord& outputs : triangle)
                vertices.push_back(build_shaded_vertex(table, outputs));
    }
    return vertices;
}

/// Gives what the invocations emit, in order, up to the limit. Chunks are begun in order too, and none once
/// there is too much, so that a program which emits without end does not fill the memory.
base::FrameVector<ShadedVertex> emit_vertices(const ShaderStage& stage, const GatherTable& table,
                                              std::span<const InputRecord> records) {
    // The extra chunk takes the remainder: 20 invocations need 20 / 8 + 1 = 3. For an exact
    // multiple it stays empty.
    std::vector<base::FrameVector<ShadedVertex>> chunks(records.size() / invocations_per_chunk + 1);
    std::atomic<size_t> next = 0, emitted = 0;
    // This counts loops, not chunks. A small draw has a single loop that works through all of its
    // chunks.
    const size_t at_a_time = records.size() < smallest_parallel_invocation_count ? 1 : max_chunks_at_a_time;
    base::WorkPool::shared().parallel_for(at_a_time, [&](size_t) {
        // A chunk that was begun is always finished, and chunks are begun in order. So once the
        // limit is passed, the finished chunks form an unbroken run from the start, and the
        // vertices kept do not depend on the threads' timing.
        while (emitted <= max_geometry_vertices) {
            // The atomic increment gives each chunk to one loop only, so `chunks[k]` needs no
            // lock.
            const size_t k = next++, first = k * invocations_per_chunk;
            if (first >= records.size()) return;
            const size_t count = std::min(invocations_per_chunk, records.size() - first);
            chunks[k] = emit_chunk(stage, table, records.subspan(first, count));
            emitted += chunks[k].size();
        }
    });

    base::FrameVector<ShadedVertex> vertices;
    vertices.reserve(std::min<size_t>(emitted, max_geometry_vertices));
    for (const auto& chunk : chunks) {
        // Every chunk holds whole triangles and the limit is a multiple of three, so the cut falls
        // between triangles. Once the limit is reached, the count is 0 for the remaining chunks.
        const size_t count = std::min(chunk.size(), max_geometry_vertices - vertices.size());
        vertices.insert(vertices.end(), chunk.begin(), chunk.begin() + count);
    }
    static OnceATitle warning;
    // The count is tested first, so that a draw within the limit does not ask the warning whether
    // it is due.
    if (emitted > max_geometry_vertices && warning.is_due())
        raster_log.warn("a geometry shader emits more than {} triangles in one draw, dropping the rest",
                        max_geometry_triangles);
    return vertices;
}

base::FrameVector<ShadedVertex> run_geometry_stage(const Registers& registers, const CpuInputs& inputs,
                                                   const OutputMap& map) {
    if (const u32 mode = bits(registers[reg::geometry_mode], 0, 8); mode != 0) {
        // One for each value of the eight-bit mode, so that every unimplemented mode gets its own
        // warning. The draw then yields no vertices.
        static std::array<OnceATitle, 256> warnings;
        if (warnings[mode].is_due()) raster_log.warn("geometry shader mode {} is not implemented", mode);
        return {};
    }
    const base::FrameVector<InputRecord> invocations = gather_invocations(registers, inputs);
    if (raster_log.enabled(base::LogLevel::trace))
        trace_geometry_stage(registers, inputs.geometry_unit, invocations);

    // The output map is shared by both units, but here it counts the geometry unit's enabled
    // outputs. The vertex unit's mask has already been used in `gather_invocations`.
    const GatherTable table = output_gather_table(map, output_mask(registers, reg::geometry_unit));
    return emit_vertices(ShaderStage(inputs.geometry_unit), table, invocations);
}

} // namespace

ShadedDraw shade_draw_vertices(const Registers& registers, const CpuInputs& inputs) {
    // The trace reads the first record, so an empty draw must be left out.
    if (raster_log.enabled(base::LogLevel::trace) && !inputs.records.empty())
        raster_log.trace(
            "vertex shader: entry {}, {} non-zero uniforms, output mask 0x{:X}, first vertex inputs {}",
            inputs.vertex_unit.entry_point, count_used_uniforms(inputs.vertex_unit),
            registers[reg::vertex_unit + reg::unit::output_mask], std::span(inputs.records[0]).first(8));

    const OutputMap map = decode_output_map(registers);
    if (geometry_stage_on(registers)) return {run_geometry_stage(registers, inputs, map), std::nullopt};

    // The positions are only a view, so the inputs' index list must outlive the result.
    return {run_vertex_stage(inputs, vertex_builder(registers, map)), inputs.positions};
}

// The vertices come back in the order of `located.unique`; the caller still needs
// `located.positions` to put them in index order.
base::FrameVector<ShadedVertex> shade_located_vertices(const Registers& registers, const ShaderState& unit,
                                                       const LocatedVertices& located) {
    const auto records = [&](size_t first, size_t count) { return fetch_vertices(located, first, count); };
    return run_vertex_stage(unit, located.unique.size(), records,
                            vertex_builder(registers, decode_output_map(registers)));
}

} // namespace gpu
