// The kernel's saved record, with those of its objects and threads.
#pragma once

#include "core/kernel/kernel.h"
#include "core/state/records/processor.h"

namespace core {

// Only the slot is saved with the object. Registers, priority and waits are in the `ThreadRecord`
// below.
template <class A, Like<Thread> T> void fields(A& a, T& thread) {
    auto& [slot] = thread;
    a.u32(slot);
}

template <class A, Like<Event> T> void fields(A& a, T& event) {
    auto& [name, reset_type, signaled] = event;
    a.text(name);
    // The second argument is the highest value that the tag may have. An enumerator added after
    // `pulse` has to be named here and in the timer's record.
    a.tag(reset_type, ResetType::pulse);
    a.flag(signaled);
}

template <class A, Like<Mutex> T> void fields(A& a, T& mutex) {
    auto& [name, owner, lock_count] = mutex;
    a.text(name);
    // A mutex that nobody holds has no owner, which differs from being owned by number 0.
    a.opt(owner, base::as::u32);
    a.u32(lock_count);
}

template <class A, Like<Semaphore> T> void fields(A& a, T& semaphore) {
    auto& [name, count, maximum] = semaphore;
    a.text(name);
    a.z32(count);
    a.z32(maximum);
}

template <class A, Like<Timer> T> void fields(A& a, T& timer) {
    auto& [name, reset_type, signaled, deadline, interval] = timer;
    a.text(name);
    a.tag(reset_type, ResetType::pulse);
    a.flag(signaled);
    // Optional, so that a timer without a deadline is not taken for one that is due at time 0.
    a.opt(deadline, base::as::u64);
    a.u64(interval);
}

template <class A, Like<AddressArbiter::Waiter> T> void fields(A& a, T& waiter) {
    auto& [slot, address] = waiter;
    a.u32(slot);
    a.u32(address);
}

template <class A, Like<AddressArbiter> T> void fields(A& a, T& arbiter) {
    // The waiters are saved in the order of the list, each with the address it waits on.
    auto& [name, waiters] = arbiter;
    a.text(name);
    a.seq(waiters);
}

template <class A, Like<SharedMemory> T> void fields(A& a, T& block) {
    auto& [name, address, size, physical_address, mapped_at] = block;
    a.text(name);
    saved::all(a, base::as::u32, address, size, physical_address);
    // A block that is not mapped has no value here; 0 would be an address.
    a.opt(mapped_at, base::as::u32);
}

template <class A, Like<ClientSession> T> void fields(A& a, T& session) {
    auto& [name, session_id] = session;
    a.text(name);
    a.u32(session_id);
}

template <class A, Like<ClientPort> T> void fields(A& a, T& port) {
    auto& [name] = port;
    a.text(name);
}

template <class A, Like<ObjectTable::Slot> T> void fields(A& a, T& slot) {
    auto& [object, references] = slot;
    // The object can be of several types, so a tag goes before its record and tells a reader which
    // of the `fields` above to use.
    a.tag(object);
    a.u32(references);
}

template <class A, Like<ObjectTable> T> void fields(A& a, T& objects) {
    auto& [slots, free_ids] = objects;
    // Empty slots are saved too, as absent values. Leaving them out would move the later objects
    // to other positions, and the numbers that refer to them would no longer fit.
    a.seq(slots, base::as::opt());
    a.seq(free_ids, base::as::u32);
}

template <class A, Like<HandleTable> T> void fields(A& a, T& handles) {
    auto& [targets, next_handle, names] = handles;
    saved::hash_map(a, targets, base::as::u32, base::as::u32);
    // Goes along so that the next handle given out after a load is the one that the saved console
    // would have given.
    a.u32(next_handle);
    saved::hash_map(a, names, base::as::u32, base::as::text);
}

template <class A, Like<ThreadContext> T> void fields(A& a, T& context) {
    auto& [r, cpsr, vfp, fpscr, fpexc, tls_register] = context;
    a.array(r, base::as::u32);
    // The status register has a record of its own and is not saved as a plain word like its
    // neighbours.
    fields(a, cpsr);
    a.array(vfp, base::as::u32);
    saved::all(a, base::as::u32, fpscr, fpexc, tls_register);
}

template <class A, Like<WaitSignaled> T> void fields(A& a, T& outcome) {
    auto& [position] = outcome;
    a.u64(position);
}

template <class A, Like<ThreadRecord> T> void fields(A& a, T& thread) {
    // `place_saved_apart`, `unsaved_urgency` and `unsaved_hint_recorded` are bound but not saved
    // in this record. Reading leaves them as they were, so whoever loads a thread must not take
    // them for values of the state.
    auto& [slot, name, context, priority, state, entry, stack_top, tls_address, processor, waiting_on,
           wait_all, deadline, slice_start, fresh_slice, arbiter_address, wait_result, wait_origin, id,
           place_saved_apart, unsaved_urgency, unsaved_hint_recorded] = thread;
    a.u32(slot);
    a.text(name);
    fields(a, context);
    a.u32(priority);
    a.tag(state, ThreadState::exited);
    saved::all(a, base::as::u32, entry, stack_top, tls_address);
    a.z32(processor);

    a.seq(waiting_on, base::as::u32);
    a.flag(wait_all);
    a.opt(deadline, base::as::u64);
    a.u64(slice_start);
    a.flag(fresh_slice);
    // Present only with an arbiter address to keep, so address 0 remains distinct from none.
    a.opt(arbiter_address, base::as::u32);
    a.opt(wait_result, base::as::tag);
    // The format has a fourth origin. Such a wait ends like one for a single object.
    a.opt(wait_origin, [](auto& each, auto& origin) { each.tag(origin, WaitOrigin{3}); });
    a.u32(id);
}

template <class A, Like<Kernel> T> void fields(A& a, T& kernel) {
    // The last three members from `unsaved_alarm` on are bound but not saved here, and reading
    // does not touch them. All others are saved, in the order of the binding.
    auto& [objects, handles, threads, current, next_tls_slot, free_tls, next_thread_id, process_id,
           program_id, application_region, heap_end, linear_end, linear_base, blocks_from_application_region,
           reschedule_requested, idle, rotation_toggle, thread_objects, process_object, timers, unsaved_alarm,
           last_place_saved_apart, unsaved_known_outlook] = kernel;
    fields(a, objects);
    fields(a, handles);

    a.seq(threads);
    // Absent when no thread is current, which is not the same as thread 0.
    a.opt(current, base::as::u32);
    a.u32(next_tls_slot);
    // With the next TLS slot and the next thread id, the freed slots decide what a new thread
    // gets. All three are saved, so that threads made after a load get the same numbers as in the
    // saved console.
    a.set(free_tls, base::as::u32);
    a.u32(next_thread_id);

    a.u32(process_id);
    a.u64(program_id);
    // The highest valid region, as with the other tags.
    a.tag(application_region, FcramRegion::base);
    saved::all(a, base::as::u32, heap_end, linear_end, linear_base);
    a.flag(blocks_from_application_region);

    saved::all(a, base::as::flag, reschedule_requested, idle, rotation_toggle);
    a.map(thread_objects, base::as::u32, base::as::u32);
    a.opt(process_object, base::as::u32);
    a.seq(timers, base::as::u32);
    saved::nothing(a); // Pulse events that are still signalled: here a pulse ends at once.
}

} // namespace core
