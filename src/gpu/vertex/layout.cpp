/*
 * Decodes the attribute registers into a vertex layout and keeps up to 32 decoded layouts in a
 * ring. `vertex_layout` looks for an entry with the current format registers and decodes a new one
 * on a miss. On every call, hit or miss, it then writes in the buffer offsets and default
 * attribute values, because the key does not cover them. The reference it gives points into the
 * cache's vector, which a later call may overwrite or move.
 */
#include "gpu/vertex/layout.h"

#include <algorithm>

namespace gpu {

namespace {

constexpr size_t max_cached_layouts = 32;
constexpr u32 attribute_count = 12;

constexpr u32 input_count_register = reg::vertex_unit + reg::unit::input_count;
constexpr u32 permutation_register = reg::vertex_unit + reg::unit::input_permutation;

/// Everything that shapes a layout; the buffers' offsets change all the time and are left out.
LayoutCache::Key layout_key(const Registers& registers) {
    // Five single registers and two for each buffer must fill the key's 29 words exactly. The
    // array starts uninitialised, so a word left out would make equal formats compare as
    // different.
    LayoutCache::Key key;
    auto next = key.begin();
    for (const u32 id : {reg::attribute_formats_low, reg::attribute_formats_high, input_count_register,
                         permutation_register, permutation_register + 1})
        *next++ = registers[id];
    for (u32 buffer = 0; buffer < reg::attribute_buffer_count; ++buffer) {
        *next++ = registers[reg::attribute_buffer_low(buffer)];
        *next++ = registers[reg::attribute_buffer_high(buffer)];
    }
    return key;
}

struct AttributePlace {
    u32 buffer = 0;
    AttributeLayout layout;
};

using AttributePlaces = std::array<std::optional<AttributePlace>, attribute_count>;

/// Walks one buffer's list of elements, and notes where it has put the attributes.
BufferLayout decode_buffer(const Registers& registers, u32 buffer, AttributePlaces& places) {
    const u32 high = registers[reg::attribute_buffer_high(buffer)];
    u64 offset = 0;
    for (u32 i = 0; i < std::min(bits(high, 28, 4), attribute_count); ++i) {
        const u32 element = register_nibble(registers, reg::attribute_buffer_low(buffer), i);
        if (element >= attribute_count) {
            // Elements 12 to 15 stand for one to four words of padding. After three signed bytes,
            // element 12 moves the offset from 3 to 4 and then to 8.
            const u32 padding_words = element - attribute_count + 1;
            offset = align_up(offset, 4) + 4 * padding_words;
            continue;
        }
        const u32 format = register_nibble(registers, reg::attribute_formats_low, element);
        const auto type = static_cast<AttributeType>(bits(format, 0, 2));
        // The two bits hold the count less one. A format of 0xB gives type 3, `single`, and 2 + 1
        // = 3 components, so twelve bytes.
        const u8 components = static_cast<u8>(bits(format, 2, 2) + 1);
        offset = align_up(offset, component_size(type));
        // An attribute listed twice keeps its last place, even one in a later buffer. Twelve
        // elements of at most sixteen bytes keep each offset at 176 or below, so it fits a byte.
        places[element] = {buffer,
                           {.offset = static_cast<u8>(offset), .type = type, .components = components}};
        offset += components * component_size(type);
    }
    return {.buffer = buffer, .stride = bits(high, 16, 8), .size = static_cast<u32>(offset)};
}

/// For each input register, the last attribute that names it.
std::array<std::optional<u8>, 16> attributes_by_register(const Registers& registers) {
    std::array<std::optional<u8>, 16> attributes;
    const u32 count = std::min(bits(registers[input_count_register], 0, 4) + 1, attribute_count);
    for (u8 attribute = 0; attribute < count; ++attribute)
        attributes[register_nibble(registers, permutation_register, attribute)] = attribute;
    return attributes;
}

VertexLayout decode_layout(const Registers& registers) {
    VertexLayout layout;
    AttributePlaces places;
    for (u32 buffer = 0; buffer < reg::attribute_buffer_count; ++buffer)
        layout.buffers.push_back(decode_buffer(registers, buffer, places));

    const u32 fixed_mask = bits(registers[reg::attribute_formats_high], 16, attribute_count);
    const auto attributes = attributes_by_register(registers);
    for (u8 input = 0; input < attributes.size(); ++input) {
        if (!attributes[input]) continue;
        // A buffer takes precedence over the fixed mask. The place is copied, so setting its input
        // register leaves `places` as it was.
        if (auto place = places[*attributes[input]]) {
            place->layout.input_register = input;
            layout.buffers[place->buffer].attributes.push_back(place->layout);
        } else if (bit(fixed_mask, *attributes[input])) {
            layout.fixed_sources[input] = attributes[input];
        } else {
            layout.constant_inputs[input] = default_vector;
        }
    }
    // This must come last: until here a buffer's position in the vector equals its number, which
    // the loop above indexes by. Afterwards only `BufferLayout::buffer` tells the number.
    std::erase_if(layout.buffers, [](const BufferLayout& buffer) { return buffer.attributes.empty(); });
    return layout;
}

size_t find_or_decode(LayoutCache& cache, const Registers& registers) {
    const LayoutCache::Key key = layout_key(registers);
    auto& entries = cache.entries;
    // The size check is needed for an empty cache, where `last_hit` is 0 but there is no entry.
    if (cache.last_hit < entries.size() && entries[cache.last_hit].key == key) return cache.last_hit;
    for (size_t i = 0; i < entries.size(); ++i)
        if (entries[i].key == key) return i;

    // While the cache fills, the slot equals the entry count and an entry is appended. The 33rd
    // miss finds it wrapped to 0 and replaces the entry decoded longest ago, however recently it
    // was used.
    const size_t slot = cache.next_replaced;
    cache.next_replaced = (slot + 1) % max_cached_layouts;
    if (slot == entries.size()) entries.emplace_back();
    entries[slot] = {key, decode_layout(registers)};
    return slot;
}

} // namespace

const VertexLayout& vertex_layout(LayoutCache& cache, const Registers& registers,
                                  const InputRecord& default_attributes) {
    cache.last_hit = find_or_decode(cache, registers);
    VertexLayout& layout = cache.entries[cache.last_hit].layout;
    for (BufferLayout& buffer : layout.buffers)
        buffer.offset = bits(registers[reg::attribute_buffer_offset(buffer.buffer)], 0, 28);
    for (size_t input = 0; input < layout.fixed_sources.size(); ++input)
        if (const auto attribute = layout.fixed_sources[input])
            layout.constant_inputs[input] = default_attributes[*attribute];
    return layout;
}

} // namespace gpu
