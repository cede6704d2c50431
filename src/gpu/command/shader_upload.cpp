/*
 * Takes the words written to a shader unit's registers and puts them into its program, operand
 * descriptors, uniforms and settings. `write_unit_register` sorts them by offset: data ports take
 * the whole run, other registers the last word. Cursors and half-received uniforms are kept in the
 * unit, so an upload may be split over calls at any word. A change to the code or the entry point
 * resets `program_info`, which would otherwise describe the old program.
 */
#include "gpu/command/shader_upload.h"

#include <algorithm>
#include <bit>

#include <fmt/ranges.h>

#include "gpu/formats/float_formats.h"
#include "gpu/log.h"
#include "gpu/registers.h"

namespace gpu {

namespace {

/// Titles upload the same program again and again; it is decoded anew only when a word differs.
void store_code(ShaderUnit& unit, std::span<u32> memory, u32& cursor, std::span<const u32> words) {
    // Also keeps `&memory[cursor]` below within the array.
    if (cursor >= memory.size()) return;
    const auto stored = words.first(std::min(words.size(), memory.size() - cursor));
    if (!std::equal(stored.begin(), stored.end(), &memory[cursor])) {
        std::copy(stored.begin(), stored.end(), &memory[cursor]);
        unit.program_info.reset();
    }
    // The cursor moves on even when the words were the same, so that later words still land in
    // their place.
    cursor += static_cast<u32>(stored.size());
}

u32 words_per_uniform(const ShaderUnit& unit) {
    return unit.float_uniform_f32 ? 4 : 3;
}

/// The w of a uniform is written first, whether its floats have 24 or 32 bits.
void store_staged_uniform(ShaderUnit& unit) {
    const auto& words = unit.staged_words;
    const Vec4 value = unit.float_uniform_f32
                           ? std::bit_cast<Vec4>(std::array{words[3], words[2], words[1], words[0]})
                           : unpack_f24_vector(std::span(words).first<3>());
    if (nan_log.enabled(base::LogLevel::trace) && has_nan(value))
        nan_log.trace("uniform c{} set to NaN {} from [{:08X}] ({} bit)", unit.float_uniform_index, value,
                      fmt::join(words, ", "), 8 * words_per_uniform(unit));
    // An index past the last uniform drops the value but still moves on.
    if (unit.float_uniform_index < float_uniform_count) unit.float_uniforms[unit.float_uniform_index] = value;
    ++unit.float_uniform_index;
}

void push_float_uniform_word(ShaderUnit& unit, u32 word) {
    // With three words to a uniform, the third raises the count to 3, which ends the staging and
    // stores the value.
    if (unit.staged_count < unit.staged_words.size()) unit.staged_words[unit.staged_count] = word;
    if (++unit.staged_count < words_per_uniform(unit)) return;
    unit.staged_count = 0;
    store_staged_uniform(unit);
}

void write_float_uniform_words(ShaderUnit& unit, std::span<const u32> words) {
    // Finishes a uniform begun by an earlier write, then takes whole groups directly and stages
    // what is left. With one word staged and seven 24-bit words coming, two finish the first
    // uniform, three make the second and two wait.
    for (; !words.empty() && unit.staged_count != 0; words = words.subspan(1))
        push_float_uniform_word(unit, words[0]);
    for (const u32 group = words_per_uniform(unit); words.size() >= group; words = words.subspan(group)) {
        unit.staged_words = {words[0], words[1], words[2], group == 4 ? words[3] : unit.staged_words[3]};
        store_staged_uniform(unit);
    }
    for (const u32 word : words) push_float_uniform_word(unit, word);
}

void write_setting(ShaderUnit& unit, u32 offset, u32 value) {
    switch (offset) {
    case reg::unit::bool_uniforms: unit.bool_uniforms = static_cast<u16>(value); break;
    case reg::unit::entry_point:
        // Compared before the new value is stored, so that writing the same entry point again
        // keeps `program_info`.
        if (unit.entry_point != bits(value, 0, 12)) unit.program_info.reset();
        unit.entry_point = bits(value, 0, 12);
        break;
    case reg::unit::program_index: unit.program_cursor = bits(value, 0, 12); break;
    case reg::unit::descriptor_index: unit.descriptor_cursor = bits(value, 0, 7); break;
    case reg::unit::float_uniform_index:
        unit.float_uniform_index = bits(value, 0, 7);
        unit.float_uniform_f32 = bit(value, 31);
        // The format may have changed, so words staged under the old one are dropped.
        unit.staged_count = 0;
        break;
    default:
        // The subtraction is unsigned: an offset below `int_uniforms` wraps to a huge number and
        // fails the same check as one above. Such registers are ignored here.
        if (const u32 number = offset - reg::unit::int_uniforms; number < unit.int_uniforms.size())
            unit.int_uniforms[number] = value;
    }
}

} // namespace

void write_unit_register(ShaderUnit& unit, u32 offset, std::span<const u32> words) {
    if (reg::in_port(offset, reg::unit::float_uniform_data))
        write_float_uniform_words(unit, words);
    else if (reg::in_port(offset, reg::unit::program_data))
        store_code(unit, unit.program, unit.program_cursor, words);
    else if (reg::in_port(offset, reg::unit::descriptor_data))
        store_code(unit, unit.operand_descriptors, unit.descriptor_cursor, words);
    else
        write_setting(unit, offset, words.back());
}

} // namespace gpu
