// The system calls that start, end, pause and inspect threads.
#include <algorithm>

#include "core/kernel/calls.h"

namespace core {

namespace {

/// How long a thread that yields stays out of the way, so that less urgent ones get to run too.
constexpr u64 yield_cycles = 20'000;

ThreadRecord* find_thread(Kernel& kernel, Handle handle) {
    if (handle == current_thread_handle) return kernel.current_thread();
    const auto id = kernel.handles.find(handle);
    const Thread* thread = id ? kernel.objects.get<Thread>(*id) : nullptr;
    return thread ? &kernel.threads[thread->slot] : nullptr;
}

/// A title that is late for its next frame may ask to sleep for a negative time, which is over at once. Only
/// -1 never ends.
constexpr bool is_over(u64 nanoseconds) {
    return static_cast<i64>(nanoseconds) < -1;
}

void yield(Kernel& kernel, u64 now) {
    if (kernel.other_thread_ready()) return kernel.sleep(yield_cycles, now);
    const auto deadline = kernel.next_deadline();
    if (deadline && *deadline <= now) return kernel.sleep(0, now);
    if (ThreadRecord* thread = kernel.current_thread()) thread->slice_start = now;
}

} // namespace

CallResult svc::create_thread(const SystemCall& call) {
    Kernel& kernel = call.kernel;
    const ThreadStart start{.entry = call.r[1],
                            .argument = call.r[2],
                            .stack_top = call.r[3],
                            .priority = call.r[0],
                            .processor = static_cast<i32>(call.r[4])};
    const ThreadSlot slot = kernel.create_thread(call.memory, start);
    call.r[1] = kernel.create_handle(kernel.thread_object(slot), "Thread");
    svc_log.debug("svcCreateThread: {} handle 0x{:X} priority {} core {} entry 0x{:08X} arg 0x{:08X} stack "
                  "0x{:08X}",
                  kernel.threads[slot].name, call.r[1], start.priority, start.processor, start.entry,
                  start.argument, start.stack_top);
    return svc_result::success;
}

CallResult svc::exit_thread(const SystemCall& call) {
    if (const ThreadRecord* thread = call.kernel.current_thread()) {
        svc_log.debug("thread {} exited", thread->name);
        call.kernel.exit_thread(thread->slot);
    }
    return std::nullopt;
}

CallResult svc::sleep_thread(const SystemCall& call) {
    if (const u64 nanoseconds = call.pair(1, 0)) {
        call.kernel.sleep(pause_ticks(is_over(nanoseconds) ? 1 : nanoseconds), call.now);
    } else {
        yield(call.kernel, call.now);
    }
    return svc_result::success;
}

CallResult svc::get_thread_priority(const SystemCall& call) {
    const ThreadRecord* thread = find_thread(call.kernel, call.r[1]);
    if (!thread) return call.refuse_handle(call.r[1]);
    call.r[1] = thread->priority;
    return svc_result::success;
}

CallResult svc::set_thread_priority(const SystemCall& call) {
    ThreadRecord* thread = find_thread(call.kernel, call.r[0]);
    if (!thread) return call.refuse_handle(call.r[0]);
    thread->priority = std::min(call.r[1], lowest_priority);
    call.kernel.known_outlook.reset();
    call.kernel.reschedule_requested = true;
    return svc_result::success;
}

CallResult svc::get_processor_number(const SystemCall& call) {
    const ThreadRecord* thread = call.kernel.current_thread();
    return ResultCode{thread ? call.kernel.processor_of(*thread) : 0};
}

CallResult svc::get_thread_id(const SystemCall& call) {
    const ThreadRecord* thread = find_thread(call.kernel, call.r[1]);
    if (!thread) return call.refuse_handle(call.r[1]);
    call.r[1] = thread->id;
    return svc_result::success;
}

} // namespace core
