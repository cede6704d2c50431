// Where each input register of the vertex shader gets its value: from which buffer, or from which constant.
#pragma once

#include <optional>
#include <vector>

#include "gpu/formats/vectors.h"
#include "gpu/registers.h"

namespace gpu {

enum class AttributeType : u8 { signed_byte, unsigned_byte, signed_short, single };

constexpr u32 component_size(AttributeType type) {
    return type == AttributeType::single ? 4 : type == AttributeType::signed_short ? 2 : 1;
}

struct AttributeLayout {
    u8 input_register = 0;
    u8 offset = 0; ///< inside the vertex
    AttributeType type = AttributeType::signed_byte;
    u8 components = 0;
};

struct BufferLayout {
    /// Twelve elements of at most sixteen bytes.
    static constexpr u32 max_size = 192;

    std::vector<AttributeLayout> attributes;
    u32 buffer = 0;
    u32 offset = 0; ///< from the base of all buffers
    u32 stride = 0;
    u32 size = 0; ///< of one vertex, padding included
};

struct VertexLayout {
    /// For an input register, the attribute whose default value it takes.
    std::array<std::optional<u8>, 16> fixed_sources;

    /// Only those that feed an input register.
    std::vector<BufferLayout> buffers;

    /// What every input record holds before the buffers are read.
    InputRecord constant_inputs{};
};

/// The layouts of the last vertex formats, each with the registers that it was decoded from.
struct LayoutCache {
    using Key = std::array<u32, 29>;
    struct Entry {
        Key key;
        VertexLayout layout;
    };

    std::vector<Entry> entries;
    size_t last_hit = 0;
    size_t next_replaced = 0;
};

/// The layout is valid until the next call.
const VertexLayout& vertex_layout(LayoutCache&, const Registers&, const InputRecord& default_attributes);

} // namespace gpu
