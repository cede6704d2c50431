// The system calls that report how much a title uses and may use. Nothing enforces the limits.
#include <algorithm>

#include "core/kernel/calls.h"
#include "memory/memory.h"

namespace core {

namespace {

// The underlying type is fixed, so any number from the title can be converted to these enums. One
// without a name simply matches none of the cases.
enum class SystemInfo : u32 { used_memory = 0, thread_count = 2, kernel_processes = 26 };
enum class ProcessInfo : u32 { used_memory = 2, linear_to_physical = 20 };

// The title's list holds these numbers, counted from 0 for `priority` to 8 for `address_arbiters`,
// so the order must not change.
enum class Resource : u32 {
    priority,
    memory,
    threads,
    events,
    mutexes,
    semaphores,
    timers,
    shared_blocks,
    address_arbiters,
};

// The zeros are answers too: an unknown resource reports both, and a kind whose use is not counted
// reports `current` as 0.
struct ResourceValues {
    u32 limit = 0;
    u32 current = 0;
};

// The title chooses the count, which could be any 32-bit number; this bounds the loop.
constexpr u32 max_resources_in_a_query = 64;

// Only memory and threads are measured. The other limits are constants, and from events to address
// arbiters the current use is reported as 0.
ResourceValues values_of(const SystemCall& call, Resource resource) {
    const FcramRegion region = call.kernel.application_region;
    switch (resource) {
    case Resource::priority: return {24, 24};
    case Resource::memory: return {region_bytes(call.memory, region), used_bytes(call.memory, region)};
    case Resource::threads: return {128, call.kernel.live_thread_count()};
    case Resource::events: return {128};
    case Resource::mutexes: return {64};
    case Resource::semaphores: return {32};
    case Resource::timers: return {16};
    case Resource::shared_blocks: return {32};
    case Resource::address_arbiters: return {8};
    }
    return {};
}

/// One 64-bit value for each name in the title's list.
ResultCode resource_limit_values(const SystemCall& call, u32 ResourceValues::*which) {
    const u32 values = call.r[0];
    const u32 names = call.r[2];
    // Entries past the 64th are left unwritten, and the call still succeeds.
    for (u32 index = 0; index < std::min(call.r[3], max_resources_in_a_query); ++index) {
        const Resource resource{read_word(call.memory, names, index)};
        // Each value takes two words, the low one first, so the value for index 3 goes to words 6
        // and 7.
        write_word(call.memory, values, 2 * index, values_of(call, resource).*which);
        write_word(call.memory, values, 2 * index + 1, 0);
    }
    return svc_result::success;
}

/// The regions count from 1, and 0 is all of them together.
u32 used_memory(const memory::Memory& memory, u32 region) {
    // Region 1 becomes the enumerator with value 0. The caller has already limited the number to
    // 3, so the cast stays within the regions.
    if (region != 0) return used_bytes(memory, static_cast<FcramRegion>(region - 1));
    return used_bytes(memory, FcramRegion::application) + used_bytes(memory, FcramRegion::system) +
           used_bytes(memory, FcramRegion::base);
}

u32 system_info(const SystemCall& call, u32 type, u32 parameter) {
    constexpr u32 region_count = 3;
    const SystemInfo info{type};
    if (info == SystemInfo::used_memory && parameter <= region_count)
        return used_memory(call.memory, parameter);
    if (info == SystemInfo::thread_count && parameter == 0) return call.kernel.live_thread_count();
    // This one type is answered with 0 quietly; other unhandled queries also give 0 but leave a
    // line in the log.
    if (info != SystemInfo::kernel_processes) {
        svc_log.debug("svcGetSystemInfo({}, {}) is not implemented", type, parameter);
    }
    return 0;
}

u32 process_info(const SystemCall& call, ProcessInfo info) {
    switch (info) {
    case ProcessInfo::used_memory: return used_bytes(call.memory, call.kernel.application_region);
    // Added to a linear address, this gives the physical one, the reverse of the sum in
    // `allocate_linear`. The subtraction may wrap, which is harmless because the addition wraps
    // back.
    case ProcessInfo::linear_to_physical: return memory::fcram_base - call.kernel.linear_base;
    }
    return 0;
}

/// Returns the value to the title as 64 bits, in r2:r1.
ResultCode answer_with(const SystemCall& call, u32 value) {
    call.r[1] = value;
    call.r[2] = 0;
    return svc_result::success;
}

} // namespace

CallResult svc::get_system_info(const SystemCall& call) {
    // The arguments are read before `answer_with` overwrites r1 and r2 with the answer.
    return answer_with(call, system_info(call, call.r[1], call.r[2]));
}

CallResult svc::get_process_info(const SystemCall& call) {
    return answer_with(call, process_info(call, ProcessInfo{call.r[2]}));
}

CallResult svc::get_resource_limit(const SystemCall& call) {
    return call.hand_out(ResourceLimit{}, "ResourceLimit");
}

CallResult svc::get_resource_limits(const SystemCall& call) {
    return resource_limit_values(call, &ResourceValues::limit);
}

CallResult svc::get_resource_usage(const SystemCall& call) {
    return resource_limit_values(call, &ResourceValues::current);
}

} // namespace core
