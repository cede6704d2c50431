// The saved records of the three input services.
#pragma once

#include "core/services/input/hid.h"
#include "core/services/input/ir_rst.h"
#include "core/services/input/ir_user.h"
#include "core/state/records/terms.h"

namespace core {

/// Not in the order of its bytes in memory, which is that of recordings and peers' inputs.
template <class A, Like<PadInput> T> void fields(A& a, T& input) {
    a.u32(input.buttons);
    saved::all(a, base::as::f32, input.circle_x, input.circle_y, input.cstick_x, input.cstick_y);

    std::optional<std::array<u16, 2>> touch;
    if (input.touching) touch = {input.touch_x, input.touch_y};
    a.opt(touch, base::as::array(base::as::u16));
    if constexpr (A::reads) {
        const auto [x, y] = touch.value_or(std::array<u16, 2>{});
        input.touching = touch.has_value();
        input.touch_x = x;
        input.touch_y = y;
    }

    saved::all(a, base::as::f32, input.tilt_x, input.tilt_y);
}

template <class A, Like<RingTicks> T> void fields(A& a, T& ticks) {
    a.u64(ticks.latest);
    a.u64(ticks.previous);
}

template <class A, Like<HidState> T> void fields(A& a, T& hid) {
    a.opt(hid.shared_memory, base::as::u32);
    a.u32(hid.shared_memory_address);
    a.u32(hid.shared_memory_physical);
    // Twice: the first places are for the title's handles to them, which nobody needs any more.
    a.seq(hid.event_objects, base::as::u32);
    a.seq(hid.event_objects, base::as::u32);
    saved::all(a, base::as::u32, hid.previous_buttons, hid.pad_index, hid.touch_index,
               hid.accelerometer_users, hid.gyroscope_users, hid.accelerometer_index, hid.gyroscope_index);
    a.array(hid.section_ticks);
    a.opt(hid.previous_tilt, saved::floats);
    fields(a, hid.input);
}

template <class A, Like<IrReceiveBuffer> T> void fields(A& a, T& ring) {
    saved::all(a, base::as::u32, ring.size, ring.capacity, ring.first, ring.next, ring.count);
}

template <class A, Like<IrUserState> T> void fields(A& a, T& ir) {
    a.opt(ir.shared_memory, base::as::u32);
    a.opt(ir.events, saved::words);
    a.opt(ir.receive_buffer);
    a.flag(ir.connected);
    a.opt(ir.report_period, base::as::u64);
    a.u64(ir.next_report);
}

template <class A, Like<ServiceBlock> T> void fields(A& a, T& block) {
    a.u32(block.id);
    a.u32(block.physical_address);
}

template <class A, Like<IrRstState> T> void fields(A& a, T& ir) {
    a.opt(ir.shared_memory);
    a.opt(ir.update_event, base::as::u32);
    a.opt(ir.update_period, base::as::u64);
    a.u64(ir.next_update);
    a.u32(ir.ring_index);
    a.u32(ir.last_buttons);
    fields(a, ir.ring_ticks);
}

} // namespace core
