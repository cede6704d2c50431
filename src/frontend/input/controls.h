// The console's buttons with their bindings, in the order in which the settings list them. A binding capture
// counts its rows by these.
#pragma once

#include "core/pad_input.h"
#include "frontend/settings/bindings.h"

namespace frontend {

struct ButtonControl {
    u32 bit;
    platform::Key Keys::*key;
    platform::GamepadButton PadButtons::*pad;
};

inline constexpr ButtonControl button_controls[] = {
    {core::button::a, &Keys::a, &PadButtons::a},
    {core::button::b, &Keys::b, &PadButtons::b},
    {core::button::x, &Keys::x, &PadButtons::x},
    {core::button::y, &Keys::y, &PadButtons::y},
    {core::button::l, &Keys::l, &PadButtons::l},
    {core::button::r, &Keys::r, &PadButtons::r},
    {core::button::start, &Keys::start, &PadButtons::start},
    {core::button::select, &Keys::select, &PadButtons::select},
    {core::button::up, &Keys::up, &PadButtons::up},
    {core::button::down, &Keys::down, &PadButtons::down},
    {core::button::left, &Keys::left, &PadButtons::left},
    {core::button::right, &Keys::right, &PadButtons::right},
    {core::button::zl, &Keys::zl, &PadButtons::zl},
    {core::button::zr, &Keys::zr, &PadButtons::zr},
};

/// The keys have more rows: the sticks' directions stand among the buttons.
inline constexpr platform::Key Keys::*key_rows[] = {
    &Keys::a,         &Keys::b,           &Keys::x,           &Keys::y,
    &Keys::l,         &Keys::r,           &Keys::start,       &Keys::select,
    &Keys::up,        &Keys::down,        &Keys::left,        &Keys::right,
    &Keys::circle_up, &Keys::circle_down, &Keys::circle_left, &Keys::circle_right,
    &Keys::zl,        &Keys::zr,          &Keys::c_up,        &Keys::c_down,
    &Keys::c_left,    &Keys::c_right,
};

} // namespace frontend
