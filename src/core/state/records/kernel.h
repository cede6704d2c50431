// The kernel's saved record, with those of its objects and threads.
#pragma once

#include "core/kernel/kernel.h"
#include "core/state/records/processor.h"

namespace core {

template <class A, Like<Thread> T> void fields(A& a, T& thread) {
    a.u32(thread.slot);
}

template <class A, Like<Event> T> void fields(A& a, T& event) {
    a.text(event.name);
    a.tag(event.reset_type, ResetType::pulse);
    a.flag(event.signaled);
}

template <class A, Like<Mutex> T> void fields(A& a, T& mutex) {
    a.text(mutex.name);
    a.opt(mutex.owner, base::as::u32);
    a.u32(mutex.lock_count);
}

template <class A, Like<Semaphore> T> void fields(A& a, T& semaphore) {
    a.text(semaphore.name);
    a.z32(semaphore.count);
    a.z32(semaphore.maximum);
}

template <class A, Like<Timer> T> void fields(A& a, T& timer) {
    a.text(timer.name);
    a.tag(timer.reset_type, ResetType::pulse);
    a.flag(timer.signaled);
    a.opt(timer.deadline, base::as::u64);
    a.u64(timer.interval);
}

template <class A, Like<AddressArbiter::Waiter> T> void fields(A& a, T& waiter) {
    a.u32(waiter.slot);
    a.u32(waiter.address);
}

template <class A, Like<AddressArbiter> T> void fields(A& a, T& arbiter) {
    a.text(arbiter.name);
    a.seq(arbiter.waiters);
}

template <class A, Like<SharedMemory> T> void fields(A& a, T& block) {
    a.text(block.name);
    saved::all(a, base::as::u32, block.address, block.size, block.physical_address);
    a.opt(block.mapped_at, base::as::u32);
}

template <class A, Like<ClientSession> T> void fields(A& a, T& session) {
    a.text(session.name);
    a.u32(session.session_id);
}

template <class A, Like<ClientPort> T> void fields(A& a, T& port) {
    a.text(port.name);
}

template <class A, Like<ObjectTable::Slot> T> void fields(A& a, T& slot) {
    a.tag(slot.object);
    a.u32(slot.references);
}

template <class A, Like<ThreadContext> T> void fields(A& a, T& context) {
    a.array(context.r, base::as::u32);
    fields(a, context.cpsr);
    a.array(context.vfp, base::as::u32);
    saved::all(a, base::as::u32, context.fpscr, context.fpexc, context.tls_register);
}

template <class A, Like<WaitSignaled> T> void fields(A& a, T& outcome) {
    a.u64(outcome.position);
}

template <class A, Like<ThreadRecord> T> void fields(A& a, T& thread) {
    a.u32(thread.slot);
    a.text(thread.name);
    fields(a, thread.context);
    a.u32(thread.priority);
    a.tag(thread.state, ThreadState::exited);
    saved::all(a, base::as::u32, thread.entry, thread.stack_top, thread.tls_address);
    a.z32(thread.processor);

    a.seq(thread.waiting_on, base::as::u32);
    a.flag(thread.wait_all);
    a.opt(thread.deadline, base::as::u64);
    a.u64(thread.slice_start);
    a.flag(thread.fresh_slice);
    a.opt(thread.arbiter_address, base::as::u32);
    a.opt(thread.wait_result, base::as::tag);
    // The format has a fourth origin, which nothing sets and which ends as a wait for one object does.
    a.opt(thread.wait_origin, [](auto& each, auto& origin) { each.tag(origin, WaitOrigin{3}); });
    a.u32(thread.id);
}

template <class A, Like<Kernel> T> void fields(A& a, T& kernel) {
    a.seq(kernel.objects.slots, base::as::opt());
    a.seq(kernel.objects.free_ids, base::as::u32);
    saved::hash_map(a, kernel.handles.targets, base::as::u32, base::as::u32);
    a.u32(kernel.handles.next_handle);
    saved::hash_map(a, kernel.handles.names, base::as::u32, base::as::text);

    a.seq(kernel.threads);
    a.opt(kernel.current, base::as::u32);
    a.u32(kernel.next_tls_slot);
    a.set(kernel.free_tls, base::as::u32);
    a.u32(kernel.next_thread_id);

    a.u32(kernel.process_id);
    a.u64(kernel.program_id);
    a.tag(kernel.application_region, FcramRegion::base);
    saved::all(a, base::as::u32, kernel.heap_end, kernel.linear_end, kernel.linear_base);
    a.flag(kernel.blocks_from_application_region);

    saved::all(a, base::as::flag, kernel.reschedule_requested, kernel.idle, kernel.rotation_toggle);
    a.map(kernel.thread_objects, base::as::u32, base::as::u32);
    a.opt(kernel.process_object, base::as::u32);
    a.seq(kernel.timers, base::as::u32);
    // An older state may list pulses here.
    std::vector<ObjectId> pulsed;
    a.seq(pulsed, base::as::u32);
}

} // namespace core
