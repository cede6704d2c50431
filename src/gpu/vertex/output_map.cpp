/*
 * Works out from the output map registers which shader output supplies each of a vertex's 22
 * components. For shading here, `decode_output_map` gives a map, `output_gather_table` resolves it
 * against an output mask, and `build_shaded_vertex` applies the table to each record. The hardware
 * renderer gets a cached table of the same places instead. The map counts enabled registers only,
 * so both ways go through `EnabledOutputs` to find the real register.
 */
#include "gpu/vertex/output_map.h"

#include <algorithm>

#include "gpu/registers.h"

namespace gpu {

namespace {

// Where each attribute starts in the tables.
constexpr u8 position = 0, color = 4, uv0 = 8, uv1 = 10, uv2 = 12, quaternion = 14, view = 18, uv0_w = 21;
// Larger than every slot, so it cannot be mistaken for one.
constexpr u8 unused = 0xFF;

/// Indexed by the code that a byte of a map register holds. Higher codes are unused too.
constexpr u8 slot_of_semantic[] = {
    position,
    position + 1,
    position + 2,
    position + 3,
    quaternion,
    quaternion + 1,
    quaternion + 2,
    quaternion + 3,
    color,
    color + 1,
    color + 2,
    color + 3,
    uv0,
    uv0 + 1,
    uv1,
    uv1 + 1,
    uv0_w,
    unused,
    view,
    view + 1,
    view + 2,
    unused,
    uv2,
    uv2 + 1,
};

void map_attribute(OutputMap& map, u8 first_slot, u8 components, u8 attribute) {
    for (u8 component = 0; component < components; ++component)
        map[first_slot + component] = OutputSlot{attribute, component};
}

// Attribute 1 is skipped, and everything but position, colour and the first texture coordinates
// stays unmapped.
OutputMap default_output_map() {
    OutputMap map;
    map_attribute(map, position, 4, 0);
    map_attribute(map, color, 4, 2);
    map_attribute(map, uv0, 2, 3);
    return map;
}

// Lists the enabled registers in ascending order. Mask 0b1011 gives 0, 1, 3, so attribute 2,
// component 1 is found at 4 * 3 + 1 = 13.
struct EnabledOutputs {
    std::array<u8, 16> registers{};
    u32 count = 0;

    explicit EnabledOutputs(u16 mask) {
        for (u8 number = 0; number < registers.size(); ++number) {
            if (mask == 0 || bit(mask, number)) registers[count++] = number;
        }
    }

    std::optional<u8> component_of(OutputSlot slot) const {
        if (slot.attribute >= count) return std::nullopt;
        return static_cast<u8>(4 * registers[slot.attribute] + slot.component);
    }
};

OutputMapTable build_output_map_table(const Registers& registers) {
    const OutputMap map = decode_output_map(registers);
    const EnabledOutputs enabled(static_cast<u16>(registers[reg::vertex_unit + reg::unit::output_mask]));
    OutputMapTable table;
    // The map has 22 entries and the table 24, so the last two keep this value.
    table.fill(output_not_mapped);
    for (size_t slot = 0; slot < map.size(); ++slot) {
        if (!map[slot]) continue;
        const auto component = enabled.component_of(*map[slot]);
        table[slot] = component ? *component : output_not_enabled;
    }
    return table;
}

} // namespace

OutputMap decode_output_map(const Registers& registers) {
    OutputMap map;
    // Position components that no register names still come from the first output.
    map_attribute(map, position, 4, 0);
    bool names_position = false;
    for (u8 attribute = 0; attribute < bits(registers[reg::output_map_count], 0, 3); ++attribute) {
        for (u8 component = 0; component < 4; ++component) {
            const u32 code = bits(registers[reg::output_map + attribute], 8 * component, 5);
            if (code >= std::size(slot_of_semantic) || slot_of_semantic[code] == unused) continue;
            // When two components carry the same code, the later one wins.
            map[slot_of_semantic[code]] = OutputSlot{attribute, component};
            names_position |= slot_of_semantic[code] < color;
        }
    }
    // One position component is enough to keep the decoded map. Without any, all that was decoded
    // is discarded.
    return names_position ? map : default_output_map();
}

GatherTable output_gather_table(const OutputMap& map, u16 mask) {
    const EnabledOutputs enabled(mask);
    GatherTable table;
    for (size_t slot = 0; slot < map.size(); ++slot) {
        // Only unmapped components get this one. A colour component that is mapped to an output
        // which is not enabled reads as zero.
        const bool defaults_to_one = (slot >= color && slot < uv0) || slot == uv0_w;
        if (map[slot])
            table[slot] = enabled.component_of(*map[slot]).value_or(gather_zero);
        else
            table[slot] = defaults_to_one ? gather_one : gather_zero;
    }
    return table;
}

// The result must be a separate record only for clarity of indexing: with mask 0b1010, register 1
// moves to 0 and register 3 to 1.
OutputRecord compact_outputs(u16 mask, const OutputRecord& record) {
    const EnabledOutputs enabled(mask);
    OutputRecord compact{};
    for (u32 k = 0; k < enabled.count; ++k) compact[k] = record[enabled.registers[k]];
    return compact;
}

ShadedVertex build_shaded_vertex(const GatherTable& table, const OutputRecord& record) {
    const auto at = [&](u32 slot) -> f32 {
        const u8 entry = table[slot];
        // Entries below 64 index all sixteen registers, so the record must not have been through
        // `compact_outputs`. Entry 13 reads register 3, component 1.
        return entry < gather_zero ? record[entry / 4][entry % 4] : entry == gather_one ? 1 : 0;
    };
    const auto two = [&](u32 first) { return std::array{at(first), at(first + 1)}; };
    const auto four = [&](u32 first) {
        return std::array{at(first), at(first + 1), at(first + 2), at(first + 3)};
    };
    // The fields are named because their order differs from the slots': the quaternion follows the
    // colour here, but the texture coordinates in the table.
    return {.position = four(position),
            .color = four(color),
            .quaternion = four(quaternion),
            .uv = {two(uv0), two(uv1), two(uv2)},
            .view = {at(view), at(view + 1), at(view + 2)},
            .uv0_w = at(uv0_w)};
}

const OutputMapTable& output_map_table(OutputMapCache& cache, const Registers& registers) {
    // These nine registers are all that `build_output_map_table` reads. Should it come to read
    // another, that one belongs in this list and in the cache's size.
    return cache.get(
        registers,
        {{reg::output_map_count}, {reg::output_map, 7}, {reg::vertex_unit + reg::unit::output_mask}},
        build_output_map_table);
}

} // namespace gpu
