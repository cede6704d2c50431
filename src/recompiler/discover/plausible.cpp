/*
 * Judges a tentative walk by the instructions it collected, with a different test for each
 * instruction set. ARM code is refused when too many of its words carry a condition, Thumb code
 * when its opening has neither a push nor a change of control. Walks too short to judge pass.
 */
#include "recompiler/discover/plausible.h"

#include <algorithm>

#include "recompiler/discover/walk.h"

namespace recompiler::discovery {
namespace {

constexpr size_t shortest_judged_thumb = 9;
constexpr size_t thumb_window = 64;
constexpr size_t shortest_judged_arm = 16;

/// At most `count` instructions, from the start upward.
std::span<const u32> window(std::span<const u32> instructions, u32 start, size_t count) {
    // Backward branches can put instructions below the start, so the window is searched for; this
    // needs the ascending order.
    const std::span<const u32> rest{std::lower_bound(instructions.begin(), instructions.end(), start),
                                    instructions.end()};
    return rest.first(std::min(count, rest.size()));
}

/// Nearly every halfword decodes as Thumb, but real code pushes or branches before long.
bool pushes_or_branches(const GuestModule& module, u32 address) {
    const ControlKind kind = classify_at(module, {address, true}).kind;
    const bool pushes = (module.halfword(address) & 0xFE00) == 0xB400;
    return pushes || (kind != ControlKind::LiteralLoad && kind != ControlKind::Plain);
}

/// Most real ARM instructions have no condition, but 15 of 16 random words have one.
bool mostly_conditional(const GuestModule& module, std::span<const u32> instructions) {
    if (instructions.size() < shortest_judged_arm) return false;
    const size_t conditional = std::count_if(instructions.begin(), instructions.end(), [&](u32 address) {
        return module.word(address) >> 28 != condition_always;
    });
    // More than four fifths must be conditional: of 32 instructions, 26 are enough (130 > 128),
    // but 25 are not (125).
    return 5 * conditional > 4 * instructions.size();
}

} // namespace

bool looks_like_code(const GuestModule& module, Start start, std::span<const u32> instructions,
                     bool collided) {
    if (!start.thumb) {
        // The opening is judged separately because a walk that begins in data and then reaches
        // much real code would pass on its total.
        return !mostly_conditional(module, instructions) &&
               !mostly_conditional(module, window(instructions, start.address, arm_window));
    }
    if (collided || instructions.size() < shortest_judged_thumb) return true;
    const std::span<const u32> opening = window(instructions, start.address, thumb_window);
    return std::any_of(opening.begin(), opening.end(),
                       [&](u32 address) { return pushes_or_branches(module, address); });
}

} // namespace recompiler::discovery
