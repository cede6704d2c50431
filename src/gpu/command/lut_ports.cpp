/*
 * Decodes the words written to the data ports of the lighting, fog and proctex tables and stores
 * them as floats. Each port function takes a slot from its index register, decodes the word and
 * hands the entry to `replace`, which tells whether the stored bits differ. The change counters
 * grow only on a difference, so uploading the same table again leaves them alone. The index
 * registers lie in the shared register array, so an upload can go on over several calls.
 */
#include "gpu/command/lut_ports.h"

#include <cstring>

namespace gpu {

namespace {

enum ProctexTable : u32 { noise = 0, rgb_map = 2, alpha_map = 3, colors = 4, color_differences = 5 };

/// Whether any bit changed.
template <class Entry> bool replace(Entry& entry, const Entry& value) {
    const bool changed = std::memcmp(&entry, &value, sizeof entry) != 0;
    entry = value;
    return changed;
}

/// Gives the index in the register's low byte and moves it on, wrapping within that byte.
u32 next_index(u32& index_register) {
    // Bits 8 and up stay as they are, so a long upload cannot spill into the table number: 0x2FF
    // gives index 255 and leaves 0x200.
    const u32 index = bits(index_register, 0, 8);
    index_register = (index_register & ~0xFFu) | bits(index + 1, 0, 8);
    return index;
}

f32 unsigned_field(u32 word, unsigned low, unsigned count) {
    return static_cast<f32>(bits(word, low, count));
}

f32 signed_field(u32 word, unsigned low, unsigned count) {
    return static_cast<f32>(sign_extend(word >> low, count));
}

/// The word holds the difference as a sign and a magnitude.
LutEntry lighting_entry(u32 word) {
    // 0xFFFFFF gives the value 4095 / 4095 = 1 and, as bit 23 is set, the difference -2047 / 2047
    // = -1.
    const f32 magnitude = unsigned_field(word, 12, 11) / 2047;
    return {unsigned_field(word, 0, 12) / 4095, bit(word, 23) ? -magnitude : magnitude};
}

LutEntry fog_entry(u32 word) {
    // The value stays below 1, as 2047 / 2048 is its largest; the signed 13 bits reach from -2 to
    // just under 2.
    return {unsigned_field(word, 13, 11) / 2048, signed_field(word, 0, 13) / 2048};
}

bool write_proctex_entry(ProctexLuts& luts, u32 table, u32 index, u32 word) {
    const auto write_map = [&](ProctexLuts::Table& map) {
        // An index past the end of the map drops the word and counts as no change.
        return index < map.size() &&
               replace(map[index], {unsigned_field(word, 0, 12) / 4095, signed_field(word, 12, 12) / 4095});
    };
    const auto channels = [&](auto field, f32 scale) {
        return Vec4{field(word, 0, 8) * scale, field(word, 8, 8) * scale, field(word, 16, 8) * scale,
                    field(word, 24, 8) * scale};
    };
    switch (table) {
    case noise: return write_map(luts.noise);
    case rgb_map: return write_map(luts.rgb_map);
    case alpha_map: return write_map(luts.alpha_map);
    case colors: return replace(luts.colors[index], channels(unsigned_field, 1));
    case color_differences: return replace(luts.color_differences[index], channels(signed_field, 2));
    default: return false;
    }
}

} // namespace

void write_lighting_lut_data(LightingLuts& luts, Registers& registers, std::span<const u32> words) {
    u32& index_register = registers[reg::lighting_lut_index];
    const u32 table = bits(index_register, 8, 5);
    for (const u32 word : words) {
        const u32 index = next_index(index_register);
        // The tables share one counter, so a table's new generation is higher than that of each
        // earlier change.
        if (table < LightingLuts::table_count && replace(luts.tables[table][index], lighting_entry(word)))
            luts.generations[table] = ++luts.changes;
    }
}

void write_fog_lut_data(FogLut& lut, Registers& registers, std::span<const u32> words) {
    for (const u32 word : words) {
        // This register counts up as a whole and is reduced to a slot at use, instead of wrapping
        // in its low byte.
        const size_t index = registers[reg::fog_lut_index]++ % lut.entries.size();
        if (replace(lut.entries[index], fog_entry(word))) ++lut.changes;
    }
}

void write_proctex_lut_data(ProctexLuts& luts, Registers& registers, std::span<const u32> words) {
    u32& index_register = registers[reg::proctex_lut_index];
    const u32 table = bits(index_register, 8, 4);
    for (const u32 word : words)
        if (write_proctex_entry(luts, table, next_index(index_register), word)) ++luts.changes;
}

} // namespace gpu
