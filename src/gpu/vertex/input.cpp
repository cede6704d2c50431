#include "gpu/vertex/input.h"

#include <algorithm>
#include <numeric>

#include "base/bytes.h"

namespace {

/// Of all buffers of one draw together. A few indices far apart are cheaper to fetch here.
constexpr u64 max_raw_bytes = 4 << 20;

/// The least and the greatest vertex number of a draw.
struct VertexSpan {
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
void index_range(const Registers& registers, VertexWorkspace& workspace) {
    if (++workspace.stamp == 0) {
        workspace.slots.clear();
        workspace.stamp = 1;
    }
    workspace.slots.resize(1 << 16);
    workspace.unique.clear();
    workspace.remapped.clear();
    for_each_index(registers, workspace.index_bytes, [&](u32 vertex) {
        VertexWorkspace::Slot& slot = workspace.slots[vertex];
        if (slot.stamp != workspace.stamp) {
            slot = {workspace.stamp, static_cast<u32>(workspace.unique.size())};
            workspace.unique.push_back(vertex);
        }
        workspace.remapped.push_back(slot.position);
    });
}

u32 vertex_address(const Registers& registers, const GpuMemoryView& view, const BufferLayout& buffer,
                   u32 vertex) {
    return view.to_virtual(attribute_base_address(registers) + buffer.offset + buffer.stride * vertex);
}

GuestRange buffer_range(const Registers& registers, const GpuMemoryView& view, const BufferLayout& buffer,
                        VertexSpan span) {
    return {vertex_address(registers, view, buffer, span.first),
            u64{buffer.stride} * (span.last - span.first) + buffer.size};
}

/// Integers are not scaled; components that the buffer lacks come from `default_vector`.
template <class Component> void read_vector(Vec4& vector, const u8* bytes, u32 components) {
    const auto component = [&](u32 i) {
        return i < components ? static_cast<f32>(base::load<Component>(bytes + i * sizeof(Component)))
                              : default_vector[i];
    };
    vector = {component(0), component(1), component(2), component(3)};
}

void fetch_vertex_attributes(const BufferLayout& buffer, const u8* vertex, InputRecord& record) {
    for (const AttributeLayout& attribute : buffer.attributes) {
        Vec4& vector = record[attribute.input_register];
        const u8* bytes = vertex + attribute.offset;
        switch (attribute.type) {
        case AttributeType::signed_byte: read_vector<i8>(vector, bytes, attribute.components); break;
        case AttributeType::unsigned_byte: read_vector<u8>(vector, bytes, attribute.components); break;
        case AttributeType::signed_short: read_vector<i16>(vector, bytes, attribute.components); break;
        case AttributeType::single: read_vector<f32>(vector, bytes, attribute.components); break;
        }
    }
}

void fetch_buffer(const Registers& registers, const GpuMemoryView& view, const BufferLayout& buffer,
                  VertexSpan span, VertexWorkspace& workspace) {
    auto record = workspace.inputs.begin();
    if (const auto bytes = direct_view(view, buffer_range(registers, view, buffer, span))) {
        for (const u32 vertex : workspace.unique)
            fetch_vertex_attributes(buffer, bytes->data() + u64{buffer.stride} * (vertex - span.first),
                                    *record++);
        return;
    }
    std::array<u8, BufferLayout::max_size> copy;
    for (const u32 vertex : workspace.unique) {
        read_guest_bytes(view, vertex_address(registers, view, buffer, vertex),
                         std::span(copy).first(buffer.size));
        fetch_vertex_attributes(buffer, copy.data(), *record++);
    }
}

} // namespace

u32 attribute_base_address(const Registers& registers) {
    return bits(registers[reg::attribute_base], 0, 28) * 8;
}

bool has_wide_indices(const Registers& registers) {
    return bit(registers[reg::index_buffer], 31);
}

void load_index_buffer(const Registers& registers, const GpuMemoryView& view, VertexWorkspace& workspace) {
    const u32 address = attribute_base_address(registers) + bits(registers[reg::index_buffer], 0, 28);
    workspace.index_bytes.resize(registers[reg::vertex_count] * (has_wide_indices(registers) ? 2 : 1));
    read_guest_bytes(view, view.to_virtual(address), workspace.index_bytes);
}

void load_vertex_attributes(const Registers& registers, const GpuMemoryView& view, const VertexLayout& layout,
                            VertexWorkspace& workspace, bool indexed) {
    if (indexed) {
        index_range(registers, workspace);
    } else {
        workspace.unique.resize(registers[reg::vertex_count]);
        std::iota(workspace.unique.begin(), workspace.unique.end(), registers[reg::first_vertex]);
    }
    VertexSpan span;
    for (const u32 vertex : workspace.unique) span.include(vertex);

    workspace.inputs.assign(workspace.unique.size(), layout.constant_inputs);
    for (const BufferLayout& buffer : layout.buffers) fetch_buffer(registers, view, buffer, span, workspace);
}

std::optional<u32> locate_raw_buffers(const Registers& registers, const GpuMemoryView& view,
                                      const VertexLayout& layout, VertexWorkspace& workspace, bool indexed) {
    VertexSpan span;
    if (indexed)
        for_each_index(registers, workspace.index_bytes, [&](u32 vertex) { span.include(vertex); });
    else
        span = {registers[reg::first_vertex],
                registers[reg::first_vertex] + registers[reg::vertex_count] - 1};

    workspace.raw_buffers.clear();
    workspace.gpu_sources = {};
    workspace.gpu_template = layout.constant_inputs;
    u64 total = 0;
    for (const BufferLayout& buffer : layout.buffers) {
        const GuestRange range = buffer_range(registers, view, buffer, span);
        total += range.size;
        if (total > max_raw_bytes || !direct_view(view, range)) return std::nullopt;
        for (const AttributeLayout& attribute : buffer.attributes) {
            workspace.gpu_sources[attribute.input_register] = {static_cast<u32>(workspace.raw_buffers.size()),
                                                               buffer.stride, attribute};
            workspace.gpu_template[attribute.input_register] = default_vector;
        }
        workspace.raw_buffers.push_back(range);
    }
    return span.first;
}
