/*
 * Models a tag reader as one state in `system.nfc`, which the commands set and `get_tag_state`
 * reports. No command checks the state it leaves, so they are accepted in any order. The two
 * events are handed out on request, but nothing here signals them.
 */
#include "core/services/nfc.h"

#include "core/ipc/answers.h"

#include "core/system.h"

namespace core {

namespace {

// These index the pair in `NfcState::events` and the names in `get_event`, so all three must keep
// the same order.
enum NfcEvent : size_t { tag_in_range, tag_out_of_range };

constexpr u32 reader_ready = 2;

template <NfcTagState state> void enter(System& system, CommandBuffer request) {
    system.nfc.state = state;
    reply_success(request);
}

template <NfcEvent which> void get_event(System& system, CommandBuffer request) {
    // Both names are passed whichever event is wanted, because `events` holds the whole pair or
    // nothing.
    const auto event = events_on_demand(system.kernel, system.nfc.events,
                                        {"nfc:u:TagInRange", "nfc:u:TagOutOfRange"})[which];
    reply_new_handle(system.kernel, request, event, "nfc:u event");
}

// The title sees the enumerator's number, 2 while scanning for instance, so reordering
// `NfcTagState` would change the reply.
void get_tag_state(System& system, CommandBuffer request) {
    reply_words(request, {static_cast<u32>(system.nfc.state)});
}

// clang-format off
constexpr Command commands[] = {
    {0x0001, "Initialize",             enter<NfcTagState::idle>},
    {0x0002, "Shutdown",               enter<NfcTagState::not_initialized>},
    {0x0003, "StartCommunication",     acknowledge},
    {0x0004, "StopCommunication",      acknowledge},
    {0x0005, "StartTagScanning",       enter<NfcTagState::scanning>},
    {0x0006, "StopTagScanning",        enter<NfcTagState::idle>},
    {0x0008, "ResetTagScanState",      acknowledge},
    {0x000B, "GetTagInRangeEvent",     get_event<tag_in_range>},
    {0x000C, "GetTagOutOfRangeEvent",  get_event<tag_out_of_range>},
    {0x000D, "GetTagState",            get_tag_state},
    {0x000F, "CommunicationGetStatus", answer<reader_ready>},
    {0x0012, "CommunicationGetResult", answer<0>},
};
// clang-format on

} // namespace

bool nfc_handle(System& system, CommandBuffer request, u32 header) {
    return run_command(commands, system, request, header);
}

} // namespace core
