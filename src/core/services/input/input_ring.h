// What the rings of the input services have in common: their header, and the entry for buttons with a stick.
#pragma once

#include <cmath>
#include <utility>

#include "base/bytes.h"
#include "base/sat.h"
#include "memory/memory.h"

namespace core {

template <class Record>
void write_record(memory::Memory& memory, u32 physical_address, const Record& record) {
    static_assert(std::has_unique_object_representations_v<Record>, "padding would reach the title");
    write_physical(memory, physical_address, {reinterpret_cast<const u8*>(&record), sizeof record});
}

/// When a ring last wrote its entry 0, and the time before that.
struct RingTicks {
    u64 latest = 0;
    u64 previous = 0;
};

/// Tells the title that entry `index` is the newest.
inline void write_ring_header(memory::Memory& memory, u32 physical_address, RingTicks& ticks, u32 index,
                              u64 now) {
    if (index == 0) ticks = {now & INT64_MAX, ticks.latest};
    write_record(memory, physical_address, ticks);
    write_record(memory, physical_address + sizeof ticks, index);
}

/// Halves are rounded away from zero.
inline i16 round_to_i16(f32 value) {
    return base::sat<i16>(std::round(value));
}

/// What a stick reads when it is pushed all the way.
inline constexpr f32 stick_range = 156;

/// Right, left, up and down in bits 0 to 3, for a stick pushed further than that part of its way.
constexpr u32 stick_directions(f32 x, f32 y, f32 part) {
    return (x > part) << 0 | (x < -part) << 1 | (y > part) << 2 | (y < -part) << 3;
}

struct ButtonEntry {
    u32 held, pressed, released;
    std::array<i16, 2> stick;
};

/// `previous` has the buttons of the entry before, and is set to `held`.
inline ButtonEntry next_button_entry(u32& previous, u32 held, f32 stick_x, f32 stick_y) {
    const u32 before = std::exchange(previous, held);
    return {held,
            held & ~before,
            before & ~held,
            {round_to_i16(stick_x * stick_range), round_to_i16(stick_y * stick_range)}};
}

/// Whether something periodic is due. Its next time then moves past `now`: missed turns are not made up for.
inline bool take_turn(u64& next, u64 period, u64 now) {
    if (now < next || period == 0) return false;
    next += period * ((now - next) / period + 1);
    return true;
}

} // namespace core
