/*
 * Answers the commands from a table, without passing on a message. Starting and stopping store the
 * state and signal an event, yet the state query gives the same constant after either. Both events
 * are made together on first use, be it a title's request for a handle or a change of state.
 */
#include "core/services/cecd.h"

#include "core/ipc/answers.h"

#include "core/system.h"

namespace core {

namespace {

constexpr u32 idle = 1;

// The values are places in `CecdState::events` and in the list of names in `event`, so all three
// must keep the same order.
enum CecdEvent : size_t { info_event, change_state_event };

ObjectId event(System& system, CecdEvent which) {
    return events_on_demand(system.kernel, system.cecd.events,
                            {"cecd:u:InfoEvent", "cecd:u:ChangeStateEvent"})[which];
}

// Signals even if the service was in this state already, so a repeated start or stop is announced
// again.
template <CecdActivity state> void enter(System& system, CommandBuffer request) {
    system.cecd.state = state;
    system.kernel.signal_event(event(system, change_state_event));
    reply_success(request);
}

template <CecdEvent which> void get_event(System& system, CommandBuffer request) {
    reply_new_handle(system.kernel, request, event(system, which), "cecd:u event");
}

// clang-format off
constexpr Command commands[] = {
    {0x0001, "Open",                      refuse<no_such_message_box>},
    {0x0009, "SetData",                   acknowledge},
    {0x000B, "Start",                     enter<CecdActivity::started>},
    {0x000C, "Stop",                      enter<CecdActivity::stopped>},
    {0x000E, "GetCecdState",              answer<idle>},
    {0x000F, "GetCecInfoEventHandle",     get_event<info_event>},
    {0x0010, "GetChangeStateEventHandle", get_event<change_state_event>},
    {0x0011, "OpenAndWrite",              refuse<no_such_message_box>},
    {0x0012, "OpenAndRead",               refuse<no_such_message_box>},
};
// clang-format on

} // namespace

bool cecd_handle(System& system, CommandBuffer request, u32 header) {
    return run_command(commands, system, request, header);
}

} // namespace core
