/*
 * Stores register writes and sets off what they cause, such as draws, table uploads, shader
 * uploads and jumps. A table built at compile time gives each register its effect and how many
 * registers from there on can be written together. `write_registers` cuts a command into bulk runs
 * and single writes, and both paths store the value first and then call `take_effect`. Vertices
 * sent word by word gather in `gpu.immediate_vertices`, and both paths draw them before another
 * register changes, so that they are drawn with the state they were sent under.
 */
#include "gpu/command/register_writes.h"

#include <algorithm>

#include "gpu/command/lut_ports.h"
#include "gpu/command/shader_upload.h"
#include "gpu/draw/draw_kick.h"
#include "gpu/formats/float_formats.h"
#include "gpu/log.h"

namespace gpu {

namespace {

enum class Effect : u8 {
    none,
    proctex_lut,
    fog_lut,
    lighting_lut,
    draw,
    fixed_attribute_index,
    fixed_attribute_data,
    jump,
    geometry_unit,
    vertex_unit,
};

struct Route {
    Effect effect = Effect::none;

    /// How many registers from this one on can be written at once: the rest of a run of plain registers, or
    /// of a data port. 0 when each needs `write_register`.
    u16 bulk = 0;
};

// Built once at compile time, so that looking up a write costs one array access.
constexpr auto routes = [] {
    std::array<Route, register_count> table{};
    const auto single = [&](u32 first, u32 count, Effect effect) {
        for (u32 i = 0; i < count; ++i) table[first + i] = {effect, 0};
    };
    const auto port = [&](u32 first, Effect effect) {
        // The count shrinks towards the port's end, so that a consecutive run stops there: the
        // first register takes `port_size` words, the last takes one.
        for (u32 i = 0; i < reg::port_size; ++i)
            table[first + i] = {effect, static_cast<u16>(reg::port_size - i)};
    };
    const auto shader_unit = [&](u32 block, Effect effect) {
        // The whole block comes first and the ports then overwrite their part of it. In the other
        // order the ports would lose their bulk counts.
        single(block, reg::unit::block_size, effect);
        port(block + reg::unit::float_uniform_data, effect);
        port(block + reg::unit::program_data, effect);
        port(block + reg::unit::descriptor_data, effect);
    };

    port(reg::proctex_lut_data, Effect::proctex_lut);
    port(reg::fog_lut_data, Effect::fog_lut);
    port(reg::lighting_lut_data, Effect::lighting_lut);
    single(reg::draw_arrays, 2, Effect::draw);
    single(reg::fixed_attribute_index, 1, Effect::fixed_attribute_index);
    single(reg::fixed_attribute_data, 3, Effect::fixed_attribute_data);
    single(reg::jump_kick, 2, Effect::jump);
    shader_unit(reg::geometry_unit, Effect::geometry_unit);
    shader_unit(reg::vertex_unit, Effect::vertex_unit);

    u16 plain = 0;
    // Going backwards, `plain` is the length of the run that starts at this register. Three plain
    // registers in front of one with an effect get 3, 2 and 1.
    for (auto route = table.rbegin(); route != table.rend(); ++route) {
        if (route->effect == Effect::none)
            route->bulk = ++plain;
        else
            plain = 0;
    }
    return table;
}();

constexpr auto byte_masks = [] {
    std::array<u32, all_bytes + 1> table{};
    // Each mask bit widens to a byte, so mask 0b0101 becomes 0x00FF00FF.
    for (u32 mask = 0; mask <= all_bytes; ++mask)
        for (u32 byte = 0; byte < 4; ++byte) table[mask] |= bit(mask, byte) ? 0xFFu << 8 * byte : 0;
    return table;
}();

/// This attribute index means that the values are vertices to draw.
constexpr u32 immediate_mode = 15;

/// Twelve bytes of a list can become a vertex of 256 bytes, so their number is limited.
constexpr size_t max_immediate_vertices = 1 << 18;

void store_masked(u32& target, u32 value, u32 mask) {
    target = (target & ~byte_masks[mask]) | (value & byte_masks[mask]);
}

void add_immediate_attribute(Gpu& gpu, const Vec4& value) {
    gpu.immediate_vertex[gpu.immediate_attribute] = value;
    // The register holds the number of the last attribute, not their count: with 2, a vertex is
    // complete after attributes 0, 1 and 2.
    if (gpu.immediate_attribute < bits(gpu.registers[reg::immediate_attribute_count], 0, 4)) {
        ++gpu.immediate_attribute;
        return;
    }
    // This goes back to 0 even when the vertex is then dropped, so that the next value starts a
    // new vertex.
    gpu.immediate_attribute = 0;
    if (gpu.immediate_vertices.size() >= max_immediate_vertices) return;
    gpu.immediate_vertices.push_back(gpu.immediate_vertex);
    static OnceATitle warning;
    // The size equals the limit right after the last accepted vertex; later ones have already
    // returned above.
    if (gpu.immediate_vertices.size() == max_immediate_vertices && warning.is_due())
        gpu_log.warn("an immediate draw has reached {} vertices; dropping the rest", max_immediate_vertices);
}

void write_fixed_attribute_word(Gpu& gpu, u32 word) {
    // Words gather here across writes until the array is full, and only then become one value of
    // four floats.
    gpu.fixed_attribute_words[gpu.fixed_attribute_word_index++] = word;
    if (gpu.fixed_attribute_word_index < gpu.fixed_attribute_words.size()) return;
    gpu.fixed_attribute_word_index = 0;

    const Vec4 value = unpack_f24_vector(gpu.fixed_attribute_words);
    u32& index_register = gpu.registers[reg::fixed_attribute_index];
    const u32 attribute = bits(index_register, 0, 4);
    // The index register keeps its 15, so that the next value belongs to a vertex too. For a
    // default attribute it moves on instead, and a run of values fills one attribute after the
    // other.
    if (attribute == immediate_mode) return add_immediate_attribute(gpu, value);
    gpu.default_attributes[attribute] = value;
    ++index_register;
}

void request_jump(Gpu& gpu, u32 channel) {
    // The jump is only noted here. Address and size count units of 8 bytes, so an address register
    // of 0x100 means byte address 0x800.
    gpu.pending_jump = {.address = gpu.registers[reg::jump_address + channel] * 8,
                        .size = bits(gpu.registers[reg::jump_size + channel], 0, 21) * 8};
}

void write_vertex_unit(Gpu& gpu, u32 offset, std::span<const u32> words) {
    write_unit_register(gpu.vertex_unit, offset, words);
    // Registers below `program_index` belong to the vertex unit alone. Those from there on also
    // reach the geometry unit, unless bit 0 of `separate_geometry_program` is set.
    if (offset < reg::unit::program_index) return;

    if (!bit(gpu.registers[reg::separate_geometry_program], 0))
        write_unit_register(gpu.geometry_unit, offset, words);
    // The observer gets each word sent, including those for which the unit had no room.
    if (reg::in_port(offset, reg::unit::program_data))
        for (const u32 word : words) gpu.observer->on_program_word(word);
    if (reg::in_port(offset, reg::unit::descriptor_data))
        for (const u32 word : words) gpu.observer->on_operand_descriptor(word);
}

/// `words` has more than one word only for a data port.
void take_effect(Gpu& gpu, GpuMemoryView& view, u32 id, std::span<const u32> words) {
    // The caller has already stored the value, so effects that read `gpu.registers` see the new
    // state.
    switch (routes[id].effect) {
    case Effect::none: break;
    case Effect::proctex_lut: write_proctex_lut_data(gpu.proctex_luts, gpu.registers, words); break;
    case Effect::fog_lut: write_fog_lut_data(gpu.fog_lut, gpu.registers, words); break;
    case Effect::lighting_lut: write_lighting_lut_data(gpu.lighting_luts, gpu.registers, words); break;
    case Effect::draw: draw(gpu, view, id == reg::draw_elements); break;
    // A half-gathered value and a half-built vertex are given up, so that the next data word
    // starts both afresh.
    case Effect::fixed_attribute_index: gpu.fixed_attribute_word_index = gpu.immediate_attribute = 0; break;
    case Effect::fixed_attribute_data: write_fixed_attribute_word(gpu, words.front()); break;
    case Effect::jump: request_jump(gpu, id - reg::jump_kick); break;
    case Effect::geometry_unit: write_unit_register(gpu.geometry_unit, id - reg::geometry_unit, words); break;
    case Effect::vertex_unit: write_vertex_unit(gpu, id - reg::vertex_unit, words); break;
    }
}

/// How many of the command's first values can be written in one go; 0 when each needs `write_register`.
size_t bulk_length(const RegisterCommand& command) {
    const Route route = routes[command.id];
    // Under a partial mask each word for a port must first merge with the bytes its register
    // holds, which is done one write at a time. Plain registers need no such step, since storing
    // applies the mask.
    if (route.bulk == 0 || (route.effect != Effect::none && command.mask != all_bytes)) return 0;
    // Ten consecutive values from a register with a bulk count of 4 give 4, and the rest are
    // looked up anew. Without `consecutive` the register stays the same, so one lookup serves all
    // values.
    return command.consecutive ? std::min<size_t>(route.bulk, command.values.size()) : command.values.size();
}

void write_in_bulk(Gpu& gpu, GpuMemoryView& view, const RegisterCommand& command, size_t length) {
    // Must come before the registers are stored, or the waiting vertices would be drawn with the
    // new state.
    if (!gpu.immediate_vertices.empty()) draw_immediate_vertices(gpu, view);
    const auto values = command.values.first(length);
    u32* target = &gpu.registers[command.id];
    // When all values go to one register, the last one decides what it holds.
    for (const u32 value : command.consecutive ? values : values.last(1))
        store_masked(*target++, value, command.mask);
    // A port gets here only with a full mask, so the raw values equal what the register would have
    // held after each write.
    if (routes[command.id].effect != Effect::none) take_effect(gpu, view, command.id, values);
}

} // namespace

void write_register(Gpu& gpu, GpuMemoryView& view, u32 id, u32 value, u32 mask) {
    if (id >= register_count) return;
    // Data words for fixed attributes may extend the waiting vertices; a write to another register
    // ends them.
    if (!gpu.immediate_vertices.empty() && routes[id].effect != Effect::fixed_attribute_data)
        draw_immediate_vertices(gpu, view);
    store_masked(gpu.registers[id], value, mask);
    // The effect is given the register itself, so it sees the value merged with the bytes that the
    // mask kept.
    take_effect(gpu, view, id, {&gpu.registers[id], 1});
}

void write_registers(Gpu& gpu, GpuMemoryView& view, RegisterCommand command) {
    // A consecutive run that reaches the end of the register array stops there, and its remaining
    // values are dropped.
    while (!command.values.empty() && command.id < register_count) {
        size_t written = bulk_length(command);
        if (written != 0) {
            write_in_bulk(gpu, view, command, written);
        } else {
            write_register(gpu, view, command.id, command.values.front(), command.mask);
            written = 1;
        }
        command.values = command.values.subspan(written);
        if (command.consecutive) command.id += static_cast<u32>(written);
    }
}

} // namespace gpu
