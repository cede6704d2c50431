// The numbers of the system calls, for `BareConsole::svc`.
#pragma once

#include "base/types.h"

namespace svc_number {

// A name without a value is one more than the name above it, and the written values jump over
// gaps. A name put into a run shifts those after it, up to the next written value.
enum : u32 {
    control_memory = 0x01,
    query_memory,
    exit_process,
    create_thread = 0x08,
    exit_thread,
    sleep_thread,
    get_thread_priority,
    set_thread_priority,
    get_processor_number = 0x11,
    create_mutex = 0x13,
    release_mutex,
    create_semaphore,
    release_semaphore,
    create_event,
    signal_event,
    clear_event,
    create_timer,
    set_timer,
    cancel_timer,
    clear_timer,
    create_memory_block,
    map_memory_block,
    unmap_memory_block,
    create_address_arbiter,
    arbitrate_address,
    close_handle,
    wait_one,
    wait_many,
    // `wait_many` is 0x25 by counting, so this value skips 0x26.
    duplicate_handle = 0x27,
    get_system_tick,
    get_system_info = 0x2A,
    get_process_info,
    connect_to_port = 0x2D,
    send_sync_request = 0x32,
    get_process_id = 0x35,
    get_thread_id = 0x37,
    get_resource_limit,
    get_resource_limits,
    get_resource_usage,
    break_execution = 0x3C,
    output_debug_string,
};

} // namespace svc_number
