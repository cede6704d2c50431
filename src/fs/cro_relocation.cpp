#include "fs/cro_relocation.h"

namespace fs::cro {

namespace {

constexpr u32 thumb_bit = 1;

bool fits(u32 distance, unsigned width) {
    return static_cast<u32>(sign_extend(distance, width)) == distance;
}

/// `word` with `value` in its low bits.
u32 with_low_bits(u32 word, u32 value, unsigned count) {
    return (word & ~0u << count) | bits(value, 0, count);
}

/// BL, or BLX to Thumb code, which has an extra bit for an odd number of halfwords.
std::optional<u32> arm_call(u32 distance) {
    constexpr u32 bl = 0xEB000000, blx = 0xFA000000;
    if (!fits(distance, 26)) return std::nullopt;
    const u32 opcode = distance & thumb_bit ? blx | (distance & 2) << 23 : bl;
    return opcode | bits(distance, 2, 24);
}

/// A jump cannot change to Thumb code.
std::optional<u32> arm_jump(u32 instruction, u32 distance) {
    if (!fits(distance, 26) || distance & thumb_bit) return std::nullopt;
    return with_low_bits(instruction, distance >> 2, 24);
}

/// A pair of halfwords: BL, or BLX to ARM code, whose distance counts from a multiple of 4.
std::optional<u32> thumb_call(u32 distance) {
    constexpr u32 bl = 0xF800F000, blx = 0xE800F000;
    const bool to_thumb = distance & thumb_bit;
    if (!to_thumb) distance = (distance + 2) & ~3u;
    if (!fits(distance, 23)) return std::nullopt;
    return (to_thumb ? bl : blx) | bits(distance, 12, 11) | bits(distance, 1, 11) << 16;
}

std::optional<u32> short_distance(u32 word, u32 distance) {
    if (!fits(distance, 31)) return std::nullopt;
    return with_low_bits(word, distance, 31);
}

} // namespace

std::optional<u32> relocated_word(RelocationType type, u32 old_word, u32 address, u32 place) {
    const u32 distance = address - place;
    switch (type) {
    case RelocationType::Nothing: return old_word;
    case RelocationType::AbsoluteAddress: return address;
    case RelocationType::RelativeAddress: return distance;
    case RelocationType::ThumbBranch: return thumb_call(distance);
    case RelocationType::ArmBranch: return arm_call(distance);
    case RelocationType::ModifyArmBranch: return arm_jump(old_word, distance);
    case RelocationType::AlignedRelativeAddress: return short_distance(old_word, distance);
    }
    return std::nullopt;
}

} // namespace fs::cro
