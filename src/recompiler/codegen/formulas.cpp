/*
 * Builds C expressions as text for shifts, sign extension, narrowing and byte swaps; an argument
 * is pasted in as it stands, so it must be a single operand or parenthesised.
 */
#include "recompiler/codegen/formulas.h"

#include <array>

#include <fmt/format.h>

namespace recompiler {
namespace {

// Kept apart because a shift by 32 is undefined in C. LSL by 0 alters neither the value nor the
// carry.
ShiftedText shift_by_zero(Shift shift) {
    switch (shift) {
    case Shift::Lsl: return {"m", "ctx->c"};
    case Shift::Lsr: return {"0", "m >> 31"};
    case Shift::Asr: return {"(uint32_t)((int32_t)m >> 31)", "m >> 31"};
    default: return {"((uint32_t)ctx->c << 31) | (m >> 1)", "m & 1"};
    }
}

std::string bit_of_m(u32 bit) {
    return fmt::format("(m >> {}) & 1", bit);
}

} // namespace

ShiftedText shift_by_immediate(Shift shift, u32 amount) {
    if (amount == 0) return shift_by_zero(shift);
    // The carry is the last bit shifted out: for an amount of 4, bit 28 with LSL and bit 3 with
    // the others.
    switch (shift) {
    case Shift::Lsl: return {fmt::format("m << {}", amount), bit_of_m(32 - amount)};
    case Shift::Lsr: return {fmt::format("m >> {}", amount), bit_of_m(amount - 1)};
    case Shift::Asr: return {fmt::format("(uint32_t)((int32_t)m >> {})", amount), bit_of_m(amount - 1)};
    default: return {fmt::format("(m >> {}) | (m << {})", amount, 32 - amount), bit_of_m(amount - 1)};
    }
}

std::string_view shift_helper(Shift shift) {
    static constexpr std::array<std::string_view, 4> helpers = {"shift_lsl", "shift_lsr", "shift_asr",
                                                                "shift_ror"};
    return helpers[static_cast<size_t>(shift)];
}

std::string sign_extended(u32 size, std::string_view value) {
    return fmt::format("(uint32_t)(int32_t)(int{}_t){}", size * 8, value);
}

std::string narrowed(u32 size, std::string_view value) {
    return size == 4 ? std::string(value) : fmt::format("(uint{}_t){}", size * 8, value);
}

// 0x11223344 becomes 0x22114433.
std::string swapped_in_halves(std::string_view value) {
    return fmt::format("(({0} & 0x00FF00FFu) << 8) | (({0} & 0xFF00FF00u) >> 8)", value);
}

// 0x1180 becomes 0x8011, then 0xFFFF8011.
std::string swapped_and_extended(std::string_view value) {
    return sign_extended(2, fmt::format("((({0} & 0xFF) << 8) | (({0} >> 8) & 0xFF))", value));
}

} // namespace recompiler
