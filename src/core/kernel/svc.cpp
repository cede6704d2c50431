/*
 * Carries out the system calls that a title makes. The number picks an entry from a table that is
 * indexed at compile time, and its body works on the CPU's registers through a SystemCall. The
 * body's result goes into r0 if it has one, while further results, such as a new handle in r1, are
 * written by the body itself. Numbers without a body are logged, remembered and answered with an
 * error, so the title goes on running.
 */
#include "core/kernel/svc.h"

#include "base/environment.h"
#include "core/kernel/calls.h"
#include "core/system.h"

namespace core {

namespace {

struct Entry {
    u32 number = 0;
    std::string_view name;
    svc::Body* body = nullptr;
};

CallResult succeed(const SystemCall&) {
    return svc_result::success;
}

// The entry with the highest number must come last, because the size of entries_by_number is taken
// from it.
constexpr Entry entries[] = {
    {0x01, "svcControlMemory", svc::control_memory},
    {0x02, "svcQueryMemory", svc::query_memory},
    {0x03, "svcExitProcess", svc::exit_process},
    {0x08, "svcCreateThread", svc::create_thread},
    {0x09, "svcExitThread", svc::exit_thread},
    {0x0A, "svcSleepThread", svc::sleep_thread},
    {0x0B, "svcGetThreadPriority", svc::get_thread_priority},
    {0x0C, "svcSetThreadPriority", svc::set_thread_priority},
    {0x11, "svcGetCurrentProcessorNumber", svc::get_processor_number},
    {0x13, "svcCreateMutex", svc::create_mutex},
    {0x14, "svcReleaseMutex", svc::release_mutex},
    {0x15, "svcCreateSemaphore", svc::create_semaphore},
    {0x16, "svcReleaseSemaphore", svc::release_semaphore},
    {0x17, "svcCreateEvent", svc::create_event},
    {0x18, "svcSignalEvent", svc::signal_event},
    {0x19, "svcClearEvent", svc::clear_event},
    {0x1A, "svcCreateTimer", svc::create_timer},
    {0x1B, "svcSetTimer", svc::set_timer},
    {0x1C, "svcCancelTimer", svc::cancel_timer},
    {0x1D, "svcClearTimer", svc::clear_timer},
    {0x1E, "svcCreateMemoryBlock", svc::create_memory_block},
    {0x1F, "svcMapMemoryBlock", svc::map_memory_block},
    {0x20, "svcUnmapMemoryBlock", svc::unmap_memory_block},
    {0x21, "svcCreateAddressArbiter", svc::create_address_arbiter},
    {0x22, "svcArbitrateAddress", svc::arbitrate_address},
    {0x23, "svcCloseHandle", svc::close_handle},
    {0x24, "svcWaitSynchronization1", svc::wait_synchronization_1},
    {0x25, "svcWaitSynchronizationN", svc::wait_synchronization_n},
    {0x27, "svcDuplicateHandle", svc::duplicate_handle},
    {0x28, "svcGetSystemTick", svc::get_system_tick},
    {0x2A, "svcGetSystemInfo", svc::get_system_info},
    {0x2B, "svcGetProcessInfo", svc::get_process_info},
    {0x2D, "svcConnectToPort", svc::connect_to_port},
    {0x32, "svcSendSyncRequest", svc::send_sync_request},
    {0x35, "svcGetProcessId", svc::get_process_id},
    {0x37, "svcGetThreadId", svc::get_thread_id},
    {0x38, "svcGetResourceLimit", svc::get_resource_limit},
    {0x39, "svcGetResourceLimitLimitValues", svc::get_resource_limits},
    {0x3A, "svcGetResourceLimitCurrentValues", svc::get_resource_usage},
    {0x3C, "svcBreak", svc::break_execution},
    {0x3D, "svcOutputDebugString", svc::output_debug_string},
    {0x54, "svc 0x54", succeed},
    {0x55, "svc 0x55", succeed},
    {0x56, "svc 0x56", succeed},
};

// A direct index by number, with 0x56 + 1 = 87 places. Numbers that are not listed, such as 0x04,
// keep an empty entry whose null body marks them as unimplemented.
constexpr auto entries_by_number = [] {
    std::array<Entry, std::end(entries)[-1].number + 1> table{};
    for (const Entry& entry : entries) table[entry.number] = entry;
    return table;
}();

ResultCode unimplemented(const SystemCall& call, u32 number) {
    svc_log.warn("unimplemented svc 0x{:02X} at 0x{:08X} (r0={:08X} r1={:08X} r2={:08X} r3={:08X})", number,
                 call.caller(), call.r[0], call.r[1], call.r[2], call.r[3]);
    call.system.svc.unimplemented.insert(number);
    return svc_result::not_implemented;
}

} // namespace

// The pc register reads two instructions ahead of the one that is executing: 8 bytes in ARM code
// and 4 in Thumb code. A pc of 0x00100108 in ARM code therefore means a call at 0x00100100.
u32 SystemCall::caller() const {
    return r[cpu::reg_pc] - (system.cpu.cpsr.thumb ? 4 : 8);
}

ResultCode SystemCall::refuse_handle(Handle handle) const {
    svc_log.warn("{}: handle 0x{:X} does not exist (called from 0x{:08X})", name, handle, caller());
    return svc_result::invalid_handle;
}

// The new handle goes to r1 directly, since r holds the CPU's own registers. The success code is
// only returned, and dispatch_svc puts it into r0.
ResultCode SystemCall::hand_out(KernelObject object, std::string debug_name) const {
    r[1] = kernel.create_object(std::move(object), std::move(debug_name)).handle;
    return svc_result::success;
}

void dispatch_svc(System& system, u32 number) {
    // A number past the end of the table gets an empty entry, so it takes the same path as a gap
    // inside it.
    const Entry entry = number < entries_by_number.size() ? entries_by_number[number] : Entry{};
    const SystemCall call{entry.name, system, system.kernel, system.memory, system.cpu.r, system.cpu.cycles};
    // Asked first so that the thread name and the caller are not worked out for every call when
    // nobody traces.
    if (svc_log.enabled(base::LogLevel::trace)) {
        svc_log.trace("[{}] svc 0x{:02X} r0={:08X} r1={:08X} r2={:08X} r3={:08X} @0x{:08X} lr 0x{:08X}",
                      call.kernel.current_thread_name(), number, call.r[0], call.r[1], call.r[2], call.r[3],
                      call.caller(), call.r[cpu::reg_lr]);
    }
    const CallResult result = entry.body ? entry.body(call) : CallResult(unimplemented(call, number));
    // A body that sets no result leaves r0 as it is. A thread whose wait ends later gets its r0
    // from the scheduler's complete_wait.
    if (result.is_set) call.r[0] = result.r0;
}

// The variable is read at the first call and the answer kept, so changing it while the program
// runs has no effect. Only the exact value 0 turns the setting off.
bool svc_in_place_setting() {
    static const bool in_place = base::environment_variable("MORVEK_SVC_IN_PLACE") != "0";
    return in_place;
}

} // namespace core
