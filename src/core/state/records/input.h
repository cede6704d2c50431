// The saved records of the three input services.
#pragma once

#include "core/services/input/hid.h"
#include "core/services/input/ir_rst.h"
#include "core/services/input/ir_user.h"
#include "core/state/records/terms.h"

namespace core {

/// The format's order differs from the struct's.
template <class A, Like<PadInput> T> void fields(A& a, T& input) {
    // `unsaved_reserved` is named only because the binding must cover every member; reading leaves
    // it as it was. The tilt comes before the touch in the struct but is saved after it.
    auto& [buttons, circle_x, circle_y, cstick_x, cstick_y, tilt_x, tilt_y, touching, touch_x, touch_y,
           unsaved_reserved] = input;
    a.u32(buttons);
    saved::all(a, base::as::f32, circle_x, circle_y, cstick_x, cstick_y);

    // The struct's flag and two coordinates are one optional pair in the format. A touch at (100,
    // 50) is saved as that pair; without a touch the coordinates are not saved, and they read back
    // as 0.
    std::optional<std::array<u16, 2>> touch;
    if (touching) touch = {touch_x, touch_y};
    a.opt(touch, base::as::array(base::as::u16));
    // Decided at compile time, so that writing, which may be given a constant input, never
    // contains these assignments.
    if constexpr (A::reads) {
        const auto [x, y] = touch.value_or(std::array<u16, 2>{});
        touching = touch.has_value();
        touch_x = x;
        touch_y = y;
    }

    saved::all(a, base::as::f32, tilt_x, tilt_y);
}

// Shared by the records of `HidState` and `IrRstState`, so a change here alters the format of
// both.
template <class A, Like<RingTicks> T> void fields(A& a, T& ticks) {
    auto& [latest, previous] = ticks;
    a.u64(latest);
    a.u64(previous);
}

template <class A, Like<HidState> T> void fields(A& a, T& hid) {
    auto& [shared_memory, shared_memory_address, shared_memory_physical, event_objects, previous_buttons,
           pad_index, touch_index, accelerometer_users, gyroscope_users, accelerometer_index, gyroscope_index,
           section_ticks, previous_tilt, input] = hid;
    a.opt(shared_memory, saved::handle(a));
    a.u32(shared_memory_address);
    a.u32(shared_memory_physical);
    a.seq(event_objects, saved::handle(a));
    // The format holds this list twice, first as handles and then as plain numbers. Both passes go
    // through the same member, so both calls have to stay for the fields after them to be read
    // from the right place.
    a.seq(event_objects, base::as::u32);
    saved::all(a, base::as::u32, previous_buttons, pad_index, touch_index, accelerometer_users,
               gyroscope_users, accelerometer_index, gyroscope_index);
    a.array(section_ticks);
    a.opt(previous_tilt, saved::floats);
    fields(a, input);
}

template <class A, Like<IrReceiveBuffer> T> void fields(A& a, T& ring) {
    // Only the sizes and positions of the ring are saved here, not the bytes in it.
    auto& [size, capacity, first, next, count] = ring;
    saved::all(a, base::as::u32, size, capacity, first, next, count);
}

template <class A, Like<IrUserState> T> void fields(A& a, T& ir) {
    auto& [shared_memory, events, receive_buffer, connected, report_period, next_report] = ir;
    a.opt(shared_memory, base::as::u32);
    a.opt(events, saved::words);
    a.opt(receive_buffer);
    a.flag(connected);
    // An absent period is kept apart from a period of 0. `next_report` is saved in either case, so
    // the record's layout does not depend on it.
    a.opt(report_period, base::as::u64);
    a.u64(next_report);
}

template <class A, Like<ServiceBlock> T> void fields(A& a, T& block) {
    auto& [id, physical_address] = block;
    a.u32(id);
    a.u32(physical_address);
}

template <class A, Like<IrRstState> T> void fields(A& a, T& ir) {
    auto& [shared_memory, update_event, update_period, next_update, ring_index, last_buttons, ring_ticks] =
        ir;
    // An optional `ServiceBlock`, with an id and an address, where `IrUserState` keeps a single
    // number under the same name.
    a.opt(shared_memory);
    a.opt(update_event, base::as::u32);
    a.opt(update_period, base::as::u64);
    a.u64(next_update);
    a.u32(ring_index);
    a.u32(last_buttons);
    fields(a, ring_ticks);
}

} // namespace core
