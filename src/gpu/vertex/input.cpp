/*
 * Works out which vertices a draw uses and gets their attributes out of guest memory. For an
 * indexed draw `load_index_buffer` must run first, because the other steps read the indices from
 * the workspace. A draw can then be fetched at once, located now and fetched later in parts,
 * captured as copies of its buffers, or described as raw ranges. Fetching and locating list each
 * vertex once, while capturing and raw ranges need only the lowest and highest number. Only
 * fetching at once copes with a buffer that is not directly visible to the host; the other ways
 * return nothing.
 */
#include "gpu/vertex/input.h"

#include <algorithm>
#include <numeric>

#include "base/bytes.h"

namespace gpu {

namespace {

/// The most that the buffers of one draw may have together to go to a renderer as they are. Where a few
/// indices lie far apart, it is cheaper to fetch just their vertices here.
constexpr u64 max_raw_bytes = 4 << 20;

/// So few that their records stay in the first-level cache from one attribute to the next.
constexpr size_t vertices_per_run = 64;

/// The least and the greatest vertex number of a draw.
struct VertexSpan {
    // Starts inverted, so that the first vertex included sets both ends.
    u32 first = ~u32{0};
    u32 last = 0;

    void include(u32 vertex) {
        first = std::min(first, vertex);
        last = std::max(last, vertex);
    }
};

void for_each_index(const Registers& registers, std::span<const u8> bytes, auto visit) {
    if (has_wide_indices(registers))
        for (size_t at = 0; at < bytes.size(); at += 2) visit(base::load<u16>(&bytes[at]));
    else
        for (const u8 index : bytes) visit(index);
}

/// Lists each vertex once, however often it is indexed, so that it is fetched and shaded once.
void index_range(const Registers& registers, VertexWorkspace& workspace, u32 greatest_index) {
    // A new stamp makes the slots of all earlier draws stale without clearing them. When the
    // counter wraps, old stamps could match again, so the slots are dropped and counting restarts
    // at 1.
    if (++workspace.stamp == 0) {
        workspace.slots.clear();
        workspace.stamp = 1;
    }
    // Slots are looked up by vertex number, so no index may exceed `greatest_index`.
    workspace.slots.resize(greatest_index + 1);
    workspace.unique.clear();
    workspace.remapped.clear();
    // Indices 7, 9, 7 give `unique` 7, 9 and `remapped` 0, 1, 0: positions in `unique`, not vertex
    // numbers.
    for_each_index(registers, workspace.index_bytes, [&](u32 vertex) {
        VertexWorkspace::Slot& slot = workspace.slots[vertex];
        if (slot.stamp != workspace.stamp) {
            slot = {workspace.stamp, static_cast<u32>(workspace.unique.size())};
            workspace.unique.push_back(vertex);
        }
        workspace.remapped.push_back(slot.position);
    });
}

/// Fills `unique`, and for an indexed draw `remapped`.
VertexSpan list_vertices(const Registers& registers, VertexWorkspace& workspace, bool indexed,
                         u32 greatest_index = 0xFFFF) {
    if (indexed) {
        index_range(registers, workspace, greatest_index);
    } else {
        // `remapped` keeps what an earlier draw left in it, so callers may read it only for an
        // indexed draw.
        workspace.unique.resize(registers[reg::vertex_count]);
        std::iota(workspace.unique.begin(), workspace.unique.end(), registers[reg::first_vertex]);
    }
    VertexSpan span;
    for (const u32 vertex : workspace.unique) span.include(vertex);
    return span;
}

/// Gives the span without listing the vertices.
VertexSpan vertex_span(const Registers& registers, const VertexWorkspace& workspace, bool indexed) {
    const u32 first = registers[reg::first_vertex];
    // `last` is inclusive: a first vertex of 10 and a count of 4 give 10 to 13.
    if (!indexed) return {first, first + registers[reg::vertex_count] - 1};
    VertexSpan span;
    for_each_index(registers, workspace.index_bytes, [&](u32 vertex) { span.include(vertex); });
    return span;
}

u32 vertex_address(const Registers& registers, const GpuMemoryView& view, const BufferLayout& buffer,
                   u32 vertex) {
    return view.to_virtual(attribute_base_address(registers) + buffer.offset + buffer.stride * vertex);
}

// The last vertex adds only its own size, not a whole stride, so the range does not reach past the
// data. With stride 16 and size 12, vertices 5 to 9 take 16 * 4 + 12 = 76 bytes. The product is
// taken in 64 bits because distant indices can make it large.
GuestRange buffer_range(const Registers& registers, const GpuMemoryView& view, const BufferLayout& buffer,
                        VertexSpan span) {
    return {vertex_address(registers, view, buffer, span.first),
            u64{buffer.stride} * (span.last - span.first) + buffer.size};
}

/// The buffer's bytes from the span's first vertex on, when they lie in one piece of the host's memory; else
/// null.
const u8* locate_buffer(const Registers& registers, const GpuMemoryView& view, const BufferLayout& buffer,
                        VertexSpan span) {
    const GuestRange range = buffer_range(registers, view, buffer, span);
    const auto bytes = direct_view(view, range);
    if (!bytes) return nullptr;
    // The read is announced before the caller gets the pointer. That pointer belongs to vertex
    // `span.first`, so readers must subtract this number from theirs.
    announce_read(view, range);
    return bytes->data();
}

/// Vertices of one buffer in the host's memory, and the records that they go into.
struct VertexRun {
    const u8* bytes; ///< of vertex `first`
    u32 first, stride;
    std::span<const u32> vertices;
    InputRecord* records;
};

/// Integers are not scaled; components that the buffer lacks come from `default_vector`.
template <class Component, u32 components> void read_vectors(VertexRun run, AttributeLayout attribute) {
    // `run` is a copy, so stepping its record pointer leaves the caller's at the start for the
    // next attribute.
    for (const u32 vertex : run.vertices) {
        // With stride 16, first vertex 5 and attribute offset 4, vertex 7 is read from byte 36.
        const u8* bytes = run.bytes + u64{run.stride} * (vertex - run.first) + attribute.offset;
        const auto component = [&](u32 i) {
            return i < components ? static_cast<f32>(base::load<Component>(bytes + i * sizeof(Component)))
                                  : default_vector[i];
        };
        (*run.records++)[attribute.input_register] = {component(0), component(1), component(2), component(3)};
    }
}

// Indexed by the number of components less one, so an attribute must have 1 to 4 of them.
template <class Component>
constexpr std::array readers_of{read_vectors<Component, 1>, read_vectors<Component, 2>,
                                read_vectors<Component, 3>, read_vectors<Component, 4>};

/// One attribute after the other, so that its format is looked at once for many vertices.
void fetch_vertex_attributes(const BufferLayout& buffer, const VertexRun& all) {
    // In the order of `AttributeType`.
    static constexpr std::array readers{readers_of<i8>, readers_of<u8>, readers_of<i16>, readers_of<f32>};
    // 150 vertices go in runs of 64, 64 and 22. `records + k` keeps each record at the same
    // position as its vertex in the list.
    for (size_t k = 0; k < all.vertices.size(); k += vertices_per_run) {
        const auto vertices = all.vertices.subspan(k, std::min(vertices_per_run, all.vertices.size() - k));
        const VertexRun run{all.bytes, all.first, all.stride, vertices, all.records + k};
        for (const AttributeLayout& attribute : buffer.attributes)
            readers[static_cast<size_t>(attribute.type)][attribute.components - 1](run, attribute);
    }
}

void fetch_buffer(const Registers& registers, const GpuMemoryView& view, const BufferLayout& buffer,
                  VertexSpan span, VertexWorkspace& workspace) {
    const std::span<const u32> vertices = workspace.unique;
    if (const u8* bytes = locate_buffer(registers, view, buffer, span))
        return fetch_vertex_attributes(buffer,
                                       {bytes, span.first, buffer.stride, vertices, workspace.inputs.data()});

    // The buffer is not in one piece, so each listed vertex is read into a small copy and decoded
    // as a run of one. That vertex is also the run's first, which makes its distance from `bytes`
    // zero. Vertices in the gaps between indices are not read.
    std::array<u8, BufferLayout::max_size> copy;
    for (size_t k = 0; k < vertices.size(); ++k) {
        read_guest_bytes(view, vertex_address(registers, view, buffer, vertices[k]),
                         std::span(copy).first(buffer.size));
        fetch_vertex_attributes(buffer,
                                {copy.data(), vertices[k], 0, vertices.subspan(k, 1), &workspace.inputs[k]});
    }
}

} // namespace

u32 attribute_base_address(const Registers& registers) {
    // The field counts units of 8 bytes.
    return bits(registers[reg::attribute_base], 0, 28) * 8;
}

bool has_wide_indices(const Registers& registers) {
    return bit(registers[reg::index_buffer], 31);
}

void load_index_buffer(const Registers& registers, const GpuMemoryView& view, VertexWorkspace& workspace) {
    // The index buffer's offset is in single bytes from the attribute base, unlike the base
    // itself. Bit 31 of the same register holds the index width.
    const u32 address = attribute_base_address(registers) + bits(registers[reg::index_buffer], 0, 28);
    // Two bytes for each wide index keep the size even, which `for_each_index` relies on when it
    // loads pairs.
    workspace.index_bytes.resize(registers[reg::vertex_count] * (has_wide_indices(registers) ? 2 : 1));
    read_guest_bytes(view, view.to_virtual(address), workspace.index_bytes);
}

void load_vertex_attributes(const Registers& registers, const GpuMemoryView& view, const VertexLayout& layout,
                            VertexWorkspace& workspace, bool indexed) {
    const VertexSpan span = list_vertices(registers, workspace, indexed);
    // Every record starts out with the constant inputs, and the buffers then overwrite the
    // registers they feed. The other order would wipe out the fetched values.
    workspace.inputs.assign(workspace.unique.size(), layout.constant_inputs);
    for (const BufferLayout& buffer : layout.buffers) fetch_buffer(registers, view, buffer, span, workspace);
}

std::optional<LocatedVertices> locate_vertices(const Registers& registers, const GpuMemoryView& view,
                                               const VertexLayout& layout, VertexWorkspace& workspace,
                                               bool indexed) {
    const VertexSpan span = list_vertices(registers, workspace, indexed);
    LocatedVertices located{.layout = layout, .first = span.first, .unique = workspace.unique};
    if (indexed) located.positions = workspace.remapped;
    for (const BufferLayout& buffer : layout.buffers) {
        located.bytes[buffer.buffer] = locate_buffer(registers, view, buffer, span);
        // One buffer that cannot be reached directly is enough to give up the whole draw.
        if (!located.bytes[buffer.buffer]) return std::nullopt;
    }
    return located;
}

// `first` counts positions in `unique`, not vertex numbers, and `first + count` must not exceed
// its size. Neither registers nor workspace are read, so parts of a draw can be fetched
// independently.
base::FrameVector<InputRecord> fetch_vertices(const LocatedVertices& located, size_t first, size_t count) {
    base::FrameVector<InputRecord> records(count, located.layout.constant_inputs);
    const auto vertices = std::span(located.unique).subspan(first, count);
    for (const BufferLayout& buffer : located.layout.buffers)
        fetch_vertex_attributes(
            buffer, {located.bytes[buffer.buffer], located.first, buffer.stride, vertices, records.data()});
    return records;
}

std::optional<CapturedVertices> capture_vertices(const Registers& registers, const GpuMemoryView& view,
                                                 const VertexLayout& layout, VertexWorkspace& workspace,
                                                 bool indexed) {
    const VertexSpan span = vertex_span(registers, workspace, indexed);
    CapturedVertices captured{.layout = layout, .first = span.first, .last = span.last};
    for (const BufferLayout& buffer : layout.buffers) {
        const u64 length = buffer_range(registers, view, buffer, span).size;
        // A stride can be smaller than the data of a vertex, even 0, so the larger of the two
        // counts.
        const u64 needed = u64{std::max(buffer.stride, buffer.size)} * registers[reg::vertex_count];
        // Refuses widely scattered indices. Three indices that reach from 0 to 60000, with stride
        // 16 and size 12, need 48 bytes and may span 4288, but would copy 960012. The capture
        // space is not grown when full, because earlier captures point into it.
        if (length > 4 * needed + 4096 || workspace.captured_size + length > workspace.captures.size())
            return std::nullopt;
        const u8* bytes = locate_buffer(registers, view, buffer, span);
        if (!bytes) return std::nullopt;
        u8* copy = workspace.captures.data() + workspace.captured_size;
        workspace.captured_size += length;
        std::copy_n(bytes, length, copy);
        captured.bytes[buffer.buffer] = copy;
    }
    if (indexed) captured.index_bytes = workspace.index_bytes;
    return captured;
}

// The registers must still hold the draw's vertex count, first vertex and index width, as the
// vertices are listed only now.
LocatedVertices locate_vertices(const Registers& registers, const CapturedVertices& captured) {
    // A capture without index bytes stands for a draw that is not indexed.
    const bool indexed = !captured.index_bytes.empty();
    VertexWorkspace workspace{.index_bytes = captured.index_bytes};
    // The highest captured index bounds the slot table, which spares this fresh workspace 65536
    // slots for a small draw.
    list_vertices(registers, workspace, indexed, captured.last);
    LocatedVertices located{.layout = captured.layout,
                            .bytes = captured.bytes,
                            .first = captured.first,
                            .unique = std::move(workspace.unique)};
    if (indexed) located.positions = std::move(workspace.remapped);
    return located;
}

// Describes where each input register gets its data without reading a vertex. After a failure the
// workspace can be partly filled, so its raw fields count only when a value is returned.
std::optional<u32> locate_raw_buffers(const Registers& registers, const GpuMemoryView& view,
                                      const VertexLayout& layout, VertexWorkspace& workspace, bool indexed) {
    const VertexSpan span = vertex_span(registers, workspace, indexed);
    workspace.raw_buffers.clear();
    workspace.gpu_sources = {};
    workspace.gpu_template = layout.constant_inputs;
    u64 total = 0;
    for (const BufferLayout& buffer : layout.buffers) {
        const GuestRange range = buffer_range(registers, view, buffer, span);
        total += range.size;
        // The limit applies to the sum of all buffers so far, not to each one.
        if (total > max_raw_bytes || !direct_view(view, range)) return std::nullopt;
        announce_read(view, range);
        for (const AttributeLayout& attribute : buffer.attributes) {
            // The buffer's number is the list's size before its range is appended below, so the
            // append must stay after this loop.
            workspace.gpu_sources[attribute.input_register] = {static_cast<u32>(workspace.raw_buffers.size()),
                                                               buffer.stride, attribute};
            // Components that the buffer lacks must come from the default vector, as in
            // `read_vectors`, and not from the constant input.
            workspace.gpu_template[attribute.input_register] = default_vector;
        }
        workspace.raw_buffers.push_back(range);
    }
    // The ranges begin at this vertex, so vertex numbers have to be taken relative to it.
    return span.first;
}

} // namespace gpu
