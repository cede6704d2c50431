/*
 * Builds a list of GPU register writes word by word and hands it to the command processor. Every
 * write goes through `command`, which appends to `words`; `write_from` and `stream` split long
 * data into commands, and the methods for programs, uniforms, attributes and draws are sequences
 * of those. Nothing reaches the GPU before `run`, so calls take effect in the order in which they
 * were chained.
 */
#include "support/command_list_builder.h"

#include <bit>

#include "gpu/command/command_list.h"

using namespace gpu;

namespace {

// The header keeps the number of further values in the eight bits from 20 on, so 255 follow the
// first at most.
constexpr size_t max_values = 256;

} // namespace

// Sign, 7 bits of exponent and 16 of mantissa. The exponent's bias falls from 127 to 63, hence the
// 64: 1.0f is 0x3F800000 and becomes 0x3F0000. Zero, of either sign, goes apart because its
// exponent of 0 would wrap.
u32 f32_to_f24(f32 value) {
    const u32 word = std::bit_cast<u32>(value);
    return value == 0 ? 0 : (word >> 31) << 23 | (bits(word, 23, 8) - 64) << 16 | bits(word, 7, 16);
}

// Four times 24 bits fill three words, w in the highest bits: (0, 0, 0, 1) gives 0x3F000000, 0, 0.
std::array<u32, 3> pack_f24_vector(const Vec4& vector) {
    const u32 x = f32_to_f24(vector[0]), y = f32_to_f24(vector[1]);
    const u32 z = f32_to_f24(vector[2]), w = f32_to_f24(vector[3]);
    return {w << 8 | z >> 16, z << 16 | y >> 8, y << 24 | x};
}

// The first value stands before the header and the others after it, so `values` must not be empty.
CommandListBuilder& CommandListBuilder::command(u32 id, std::span<const u32> values, u32 mask,
                                                bool consecutive) {
    words.push_back(values.front());
    words.push_back(id | mask << 16 | static_cast<u32>(values.size() - 1) << 20 | u32{consecutive} << 31);
    words.insert(words.end(), values.begin() + 1, values.end());
    // Each command takes an even number of words: two values and the header make three, and a
    // filler follows.
    if (words.size() % 2 != 0) words.push_back(0xDEADBEEF);
    return *this;
}

CommandListBuilder& CommandListBuilder::write(u32 id, u32 value, u32 mask) {
    return command(id, {&value, 1}, mask, false);
}

// The register moves on with the values: 300 of them become 256 from `id` and 44 from `id + 256`.
// No values add no command.
CommandListBuilder& CommandListBuilder::write_from(u32 id, std::span<const u32> values) {
    for (u32 first = 0; first < values.size(); first += max_values)
        command(id + first, values.subspan(first, std::min(max_values, values.size() - first)), 0xF, true);
    return *this;
}

CommandListBuilder& CommandListBuilder::write_from(u32 id, std::initializer_list<u32> values) {
    return write_from(id, std::span(values));
}

CommandListBuilder& CommandListBuilder::stream(u32 id, std::span<const u32> values) {
    for (size_t first = 0; first < values.size(); first += max_values)
        command(id, values.subspan(first, std::min(max_values, values.size() - first)), 0xF, false);
    return *this;
}

// All words go to one data register, so the index is put back to 0 before each of the two streams.
CommandListBuilder& CommandListBuilder::upload_program(u32 block, const ShaderCode& code) {
    write(block + reg::unit::program_index, 0).stream(block + reg::unit::program_data, code.words);
    write(block + reg::unit::descriptor_index, 0)
        .stream(block + reg::unit::descriptor_data, code.descriptors);
    return write(block + reg::unit::entry_point, 0);
}

// Each vector is sent from w to x as four whole f32 words, which bit 31 of the index announces.
// `first` counts vectors.
CommandListBuilder& CommandListBuilder::set_uniforms(u32 block, u32 first, std::span<const Vec4> values) {
    std::vector<u32> data;
    for (const Vec4& value : values)
        for (auto component = value.rbegin(); component != value.rend(); ++component)
            data.push_back(std::bit_cast<u32>(*component));
    write(block + reg::unit::float_uniform_index, 1u << 31 | first);
    return stream(block + reg::unit::float_uniform_data, data);
}

// The address is kept in units of 8 bytes, so it must be a multiple of 8. For two attributes the
// last word is 0x2020BA98: a count of 2, 0x20 bytes per vertex and the upper part of the order.
CommandListBuilder& CommandListBuilder::use_float_attributes(u32 address, u32 count) {
    constexpr u32 in_order_low = 0x76543210, in_order_high = 0xBA98;
    write_from(reg::attribute_base, {address / 8, 0xFFFFFFFF, 0xFFFF, 0, in_order_low,
                                     count << 28 | 16 * count << 16 | in_order_high});
    write(reg::vertex_unit + reg::unit::input_count, count - 1);
    return write_from(reg::vertex_unit + reg::unit::input_permutation, {in_order_low, in_order_high});
}

// The write that starts the draw comes last, when the range is already set.
CommandListBuilder& CommandListBuilder::draw_arrays(u32 first, u32 count) {
    return write(reg::first_vertex, first).write(reg::vertex_count, count).write(reg::draw_arrays, 1);
}

u32 CommandListBuilder::store(memory::Memory& memory, u32 address) const {
    const std::span bytes(reinterpret_cast<const u8*>(words.data()), 4 * words.size());
    write_physical(memory, address, bytes);
    return static_cast<u32>(bytes.size());
}

// `store` runs as an argument, so the list is in memory before processing begins.
void CommandListBuilder::run(Gpu& gpu, GpuMemoryView& view) const {
    process_command_list(gpu, view, list_address, store(view.memory, list_address));
}
