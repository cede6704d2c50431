// What the files of the system-call dispatcher share: the call being answered, and the body of each call.
#pragma once

#include <algorithm>
#include <array>
#include <optional>
#include <string_view>

#include "base/log/log.h"
#include "core/kernel/kernel.h"
#include "core/kernel/results.h"

namespace core {

inline constexpr base::Log svc_log{"morvek_core::kernel::svc"};

struct SystemCall {
    std::string_view name;
    System& system;
    Kernel& kernel;
    memory::Memory& memory;
    /// Arguments in, results out.
    std::array<u32, 16>& r;
    /// The cycle at which the call was made.
    u64 now;

    /// A 64-bit argument, by the numbers of its two registers.
    u64 pair(u32 high, u32 low) const { return u64{r[high]} << 32 | r[low]; }
    /// Where the call came from, for the log.
    u32 caller() const;
    /// Warns that the handle is wrong, and gives the result that says so.
    ResultCode refuse_handle(Handle handle) const;
    /// Succeeds with a handle for a new object in r1.
    ResultCode hand_out(KernelObject object, std::string debug_name) const;
};

/// Warns, and gives the result of a wait for an object that does not exist.
ResultCode refuse_wait(Handle handle);

/// Nothing for a negative time.
constexpr std::optional<u64> signed_ns_to_ticks(u64 nanoseconds) {
    if (static_cast<i64>(nanoseconds) < 0) return std::nullopt;
    return ns_to_ticks(nanoseconds);
}

/// However short a pause a thread asks for, it lasts long enough for others to run.
constexpr u64 pause_ticks(u64 nanoseconds) {
    constexpr u64 shortest_pause = 250;
    return nanoseconds == 0 ? 0 : std::max(ns_to_ticks(nanoseconds), shortest_pause);
}

/// Nothing for a negative time: the wait then has no time-out.
constexpr std::optional<u64> time_out_ticks(u64 nanoseconds) {
    if (static_cast<i64>(nanoseconds) < 0) return std::nullopt;
    return pause_ticks(nanoseconds);
}

/// What a system call puts into r0. With `nullopt`, the body has set r0 itself, or the end of the wait will.
/// Not a `std::optional`: g++ returns those by way of the stack, which stalls every call.
struct CallResult {
    CallResult(ResultCode result) : r0(result.raw), is_set(true) {}
    CallResult(std::nullopt_t) {}

    u32 r0 = 0;
    bool is_set = false;
};

namespace svc {

using Body = CallResult(const SystemCall& call);

// svc_threads.cpp
Body create_thread, exit_thread, sleep_thread, get_thread_priority, set_thread_priority, get_thread_id;
Body get_processor_number;

// svc_process.cpp
Body exit_process, get_process_id, break_execution, output_debug_string, get_system_tick;
Body close_handle, duplicate_handle, connect_to_port, send_sync_request;

// svc_sync.cpp
Body create_mutex, release_mutex, create_semaphore, release_semaphore;
Body create_event, signal_event, clear_event, create_timer, set_timer, cancel_timer, clear_timer;
Body wait_synchronization_1, wait_synchronization_n;

// svc_arbiter.cpp
Body create_address_arbiter, arbitrate_address;

// svc_memory.cpp
Body control_memory, query_memory, create_memory_block, map_memory_block, unmap_memory_block;

// svc_info.cpp
Body get_system_info, get_process_info, get_resource_limit, get_resource_limits, get_resource_usage;

} // namespace svc

} // namespace core
