#include "frontend/input/lasting_presses.h"

#include <tuple>
#include <utility>

namespace frontend {

namespace {

using core::PadInput;

/// These bits follow those of the buttons.
constexpr u32 stylus = 1 << 16;
constexpr std::pair<u32, f32 PadInput::*> axes[] = {
    {1 << 17, &PadInput::circle_x},
    {1 << 18, &PadInput::circle_y},
    {1 << 19, &PadInput::cstick_x},
    {1 << 20, &PadInput::cstick_y},
};

u32 controls_in_use(const PadInput& input) {
    u32 controls = input.buttons | (input.touching ? stylus : 0);
    for (const auto& [control, axis] : axes)
        if (input.*axis != 0) controls |= control;
    return controls;
}

/// The console's directional pad cannot be pressed on two opposite sides.
u32 opposite_directions(u32 buttons) {
    using namespace core::button;
    return (buttons & (right | up)) << 1 | (buttons & (left | down)) >> 1;
}

} // namespace

void note_presses(LastingPresses& presses, const PadInput& before, const PadInput& after) {
    const u32 pressed = controls_in_use(after) & ~controls_in_use(before);
    presses.fresh |= pressed;
    PadInput& latest = presses.latest;
    if (pressed & stylus) std::tie(latest.touch_x, latest.touch_y) = std::tie(after.touch_x, after.touch_y);
    for (const auto& [control, axis] : axes)
        if (pressed & control) latest.*axis = after.*axis;
}

PadInput with_lasting_presses(LastingPresses& presses, PadInput input) {
    note_presses(presses, {}, input);
    const u32 held = presses.fresh;
    const u32 pressed = (held & ~presses.held) | (presses.postponed & ~opposite_directions(held));
    const u32 postponed = pressed & presses.shown, begun = pressed & ~postponed;
    u32 shown = held;
    for (const u32 lasting : {begun, presses.begun[0], presses.begun[1]})
        shown |= lasting & ~opposite_directions(shown);
    shown &= ~postponed;

    const PadInput latest = presses.latest;
    input.touching = (shown & stylus) != 0;
    if (input.touching) std::tie(input.touch_x, input.touch_y) = std::tie(latest.touch_x, latest.touch_y);
    for (const auto& [control, axis] : axes) input.*axis = shown & control ? latest.*axis : 0;
    input.buttons = shown & (stylus - 1);

    presses = {held, shown, {begun, presses.begun[0]}, postponed, latest};
    return input;
}

void postpone_presses(LastingPresses& title, const LastingPresses& shown) {
    const u32 begun = shown.begun[0] | shown.postponed;
    title.postponed = (title.postponed & ~opposite_directions(begun)) | begun;
}

} // namespace frontend
