/*
 * Writes the C-stick, ZL and ZR into a ring of eight entries at the period given to Initialize,
 * and signals an event after each entry. ir_rst_periodic does the writing from the input kept in
 * HidState, and does nothing until Initialize has set a period. GetHandles and Initialize may come
 * in either order, since both make the block and the event if they are still wanting. Shutdown
 * only clears the period; the objects and their contents stay.
 */
#include "core/services/input/ir_rst.h"

#include <algorithm>

#include "core/ipc/answers.h"

#include "core/system.h"

namespace core {

namespace {

// The header takes 0x14 bytes, two 8-byte times and the index, and so ends before the entries.
constexpr u32 entries_offset = 0x18, entry_count = 8;
// Right, left, up and down land in bits 24 to 27.
constexpr unsigned stick_direction_shift = 24;

/// False when there is no page for the block.
bool ir_rst_objects(System& system) {
    IrRstState& state = system.ir_rst;
    if (!state.shared_memory)
        state.shared_memory =
            create_service_block(system.kernel.objects, system.memory, "IRRST", memory::page_size);
    // The event is made only once there is a block, so a failed attempt leaves neither and can be
    // repeated.
    if (state.shared_memory && !state.update_event)
        state.update_event = system.kernel.create_service_event(ResetType::one_shot, "IRRST:Update");
    return state.shared_memory.has_value();
}

void get_handles(System& system, CommandBuffer request) {
    if (!ir_rst_objects(system)) return reply_out_of_memory(request);
    reply(request, {}, {},
          {copied_handles(2),
           system.kernel.create_handle(system.ir_rst.shared_memory->id, "ir:rst shared memory"),
           system.kernel.create_handle(*system.ir_rst.update_event, "ir:rst update event")});
}

void initialize(System& system, CommandBuffer request) {
    if (!ir_rst_objects(system)) return reply_out_of_memory(request);
    IrRstState& state = system.ir_rst;
    // At least one millisecond, because take_turn never finds a period of 0 due.
    state.update_period = ms_to_ticks(std::max(request[1], 1u));
    // The first entry comes a full period from now.
    state.next_update = system.cpu.cycles + *state.update_period;
    state.ring_index = 0;
    reply_success(request);
}

void shut_down(System& system, CommandBuffer request) {
    system.ir_rst.update_period.reset();
    reply_success(request);
}

// clang-format off
constexpr Command commands[] = {
    {0x0001, "GetHandles", get_handles},
    {0x0002, "Initialize", initialize},
    {0x0003, "Shutdown",   shut_down},
    {0x0004, {},           answer_zeros<2>},
    {0x0005, {},           answer_zeros<2>},
    {0x0006, {},           answer_zeros<2>},
    {0x0007, {},           answer_zeros<2>},
    {0x0008, {},           answer_zeros<2>},
    {0x0009, {},           answer_zeros<2>},
};
// clang-format on

} // namespace

bool ir_rst_handle(System& system, CommandBuffer request, u32 header) {
    return run_command(commands, system, request, header);
}

void ir_rst_periodic(System& system) {
    IrRstState& state = system.ir_rst;
    if (!state.update_period || !state.shared_memory || !state.update_event) return;
    // Comes after the other checks because it moves next_update. With a period of 10, a turn due
    // at 100 and seen at 125 moves to 130, and one entry is written, not three.
    if (!take_turn(state.next_update, *state.update_period, system.cpu.cycles)) return;

    const PadInput& input = system.hid.input;
    const u32 held = (input.buttons & (button::zl | button::zr)) |
                     stick_directions(input.cstick_x, input.cstick_y, 0.5f) << stick_direction_shift;
    // Each axis is limited by itself, so a corner reads 156 on both.
    const ButtonEntry entry =
        next_button_entry(state.last_buttons, held, std::clamp(input.cstick_x, -1.0f, 1.0f),
                          std::clamp(input.cstick_y, -1.0f, 1.0f));

    const u32 block = state.shared_memory->physical_address, index = state.ring_index % entry_count;
    // The entry is written before the header that names it as newest, and the event follows both,
    // so a woken thread finds them in place.
    write_record(system.memory, block + entries_offset + index * u32{sizeof entry}, entry);
    write_ring_header(system.memory, block, state.ring_ticks, index, system.cpu.cycles);
    state.ring_index = (index + 1) % entry_count;
    system.kernel.signal_event(*state.update_event);
}

} // namespace core
