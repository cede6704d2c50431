// The state of the console's kernel for the one running title: objects, handles, threads and their waits.
// System calls and services change it; none of them switches threads, they only ask for a scheduling pass,
// which the run loop makes between two steps. Times are in cycles.
#pragma once

#include <algorithm>
#include <map>
#include <optional>
#include <set>
#include <span>
#include <string>
#include <utility>
#include <vector>

#include "core/guest_time.h"
#include "core/kernel/object.h"
#include "core/kernel/page_pool.h"
#include "core/kernel/thread.h"

namespace memory {
struct Memory;
}

namespace core {

struct System;

/// A thread that has run longer than this lets others of no higher priority run now and then.
inline constexpr u64 time_slice_cycles = 4 * frame_cycles;

inline constexpr u32 heap_base = 0x08000000;
inline constexpr u32 old_linear_base = 0x14000000;
inline constexpr u32 new_linear_base = 0x30000000;

struct NewObject {
    ObjectId id = 0;
    Handle handle = 0;
};

/// What a scan of all threads finds. A waiting title asks for it with every system call.
struct ThreadOutlook {
    std::optional<u64> next_deadline;
    /// The running thread counts too.
    u32 runnable_threads = 0;
    /// Bit `id % 64` for each object that a thread waits for.
    u64 awaited = 0;

    static u64 bit_of(ObjectId id) { return u64{1} << id % 64; }
};

/// The rank of a thread that `first_in_line` passes over.
inline constexpr u32 unranked = ~0u;

struct Kernel {
    ObjectTable objects;
    HandleTable handles;
    /// By slot. An exited thread stays until a new one takes its slot.
    std::vector<ThreadRecord> threads;
    /// The thread whose registers are in the processor; a thread that blocks stays current until the next
    /// pass.
    std::optional<ThreadSlot> current;
    u32 next_tls_slot = 0;
    std::set<u32> free_tls;
    u32 next_thread_id = 0;

    u32 process_id = 0x22;
    u64 program_id = 0;
    /// Where the title's code, heap and linear memory come from.
    FcramRegion application_region = FcramRegion::application;
    u32 heap_end = heap_base;
    u32 linear_end = old_linear_base;
    /// Where the title sees the start of FCRAM.
    u32 linear_base = old_linear_base;
    /// If false, the title's memory blocks come from the base region.
    bool blocks_from_application_region = false;

    bool reschedule_requested = false;
    /// The last pass found no thread to run.
    bool idle = false;
    /// Flips with every pass that finds a time slice used up while others are ready.
    bool rotation_toggle = false;
    /// Each entry, and the process object, holds one reference.
    std::map<ThreadSlot, ObjectId> thread_objects;
    std::optional<ObjectId> process_object;
    /// What the scheduler checks for expiry. May name freed objects until the end of the frame.
    std::vector<ObjectId> timers;
    /// When a service next has something to do, whatever the threads wait for. The scheduling pass at that
    /// time calls it. Never saved: a load sets it again.
    u64 alarm = end_of_time;
    /// The last place in line that a thread got.
    u64 last_place = 0;
    /// A cache, never saved. Whoever changes a thread's state, wait or priority, a mutex's owner or a timer's
    /// deadline resets it; `clear_wait` and `set_owner` do so for their callers.
    mutable std::optional<ThreadOutlook> known_outlook;

    // Objects and handles (kernel.cpp).

    /// Knows the two pseudo-handles, and makes their objects on first use.
    [[gnu::always_inline]] std::optional<ObjectId> resolve_handle(Handle handle) {
        if (handle == current_process_handle) return own_process_object();
        if (handle == current_thread_handle && current) return thread_object(*current);
        return handles.find(handle);
    }
    /// Null for an unknown handle, and for an object of another kind.
    template <class Kind> Kind* resolve(Handle handle) {
        const auto id = resolve_handle(handle);
        return id ? objects.get<Kind>(*id) : nullptr;
    }
    /// Another handle for an object that exists.
    Handle create_handle(ObjectId id, std::string debug_name);
    /// The handle holds the only reference.
    NewObject create_object(KernelObject object, std::string debug_name);
    NewObject create_event(ResetType reset_type, std::string name);
    /// An object without a handle, whose only reference is the calling service's.
    ObjectId create_service_object(KernelObject object);
    ObjectId create_service_event(ResetType reset_type, std::string name);
    /// The object that stands for a thread.
    ObjectId thread_object(ThreadSlot slot);
    ObjectId own_process_object();
    /// Whether all thread slots and free ids that the kernel names exist. Ask before using a state that came
    /// from outside.
    bool valid() const;

    // Threads (lifecycle.cpp).

    ThreadRecord* current_thread() { return current ? &threads[*current] : nullptr; }
    const ThreadRecord* current_thread() const { return current ? &threads[*current] : nullptr; }
    /// For the log: "?" without a current thread.
    std::string_view current_thread_name() const;
    /// The title's own processor is the main thread's. That thread's slot is never used again, so this stays
    /// known.
    u32 own_processor() const { return static_cast<u32>(std::max(threads.front().processor, 0)); }
    /// A thread made for no processor in particular runs on the title's own.
    u32 processor_of(const ThreadRecord& thread) const {
        return thread.processor < 0 ? own_processor() : static_cast<u32>(thread.processor);
    }
    /// Counts the threads that have not exited.
    u32 live_thread_count() const;
    /// The thread is ready to run and has its zeroed thread-local storage.
    ThreadSlot create_thread(memory::Memory& memory, ThreadStart start);
    /// The thread's mutexes go to whoever waits for them.
    void exit_thread(ThreadSlot slot);
    u32 alloc_tls();

    // Waits and signals (waits.cpp). `wait` and `sleep` act on the current thread, if there is one.

    /// Whether the object would end a wait of that thread. A missing object keeps nobody waiting.
    bool object_signaled(ObjectId id, ThreadSlot slot) const;
    /// The position of the first signalled object, which would end that thread's wait now. For a wait for all
    /// objects it is 0, once all are signalled.
    std::optional<u32> signaled_position(std::span<const ObjectId> ids, bool wait_all, ThreadSlot slot) const;
    void acquire_object(ObjectId id, ThreadSlot slot);
    void set_owner(ObjectId id, Mutex& mutex, std::optional<ThreadSlot> owner);
    /// Takes the objects that end the wait, and gives the `signaled_position`.
    std::optional<u32> try_acquire(std::span<const ObjectId> ids, bool wait_all, ThreadSlot slot);
    /// For objects that are not signalled. The outcome reaches the thread's registers only when the caller
    /// also sets its `wait_origin`.
    void wait(std::span<const ObjectId> ids, bool wait_all, std::optional<u64> timeout_ticks, u64 now);
    void sleep(u64 ticks, u64 now);
    void sleep_until(u64 deadline);
    /// Forgets what the thread waited for. Whatever it does next, it does at the end of the line.
    void clear_wait(ThreadSlot slot);
    void end_wait(ThreadSlot slot, WaitResult result);
    /// Does nothing for other objects than events, nor for a pulse event that nobody waits for.
    void signal_event(ObjectId id);
    /// Hands the object to its waiters, the most urgent first, for as long as there is something to take.
    /// Whoever makes an object available calls this.
    void offer(ObjectId id);
    /// Signals an event or a timer. Two signals in a row are not one: the first ends a wait at once, and the
    /// second stays.
    template <class Source> void signal(ObjectId id, Source& source) {
        source.signaled = true;
        offer(id);
        if (source.reset_type == ResetType::pulse) source.signaled = false;
    }
    bool has_waiter(ObjectId id) const;

    /// Of the threads with the lowest rank, the first in line. `rank_of` gives `unranked` for those that do
    /// not count.
    template <class RankOf> ThreadRecord* first_in_line(RankOf rank_of) {
        outlook();
        ThreadRecord* first = nullptr;
        u32 lowest = unranked;
        for (ThreadRecord& thread : threads) {
            const u32 rank = rank_of(std::as_const(thread));
            if (rank > lowest || rank == unranked) continue;
            if (rank < lowest || thread.is_before(*first)) first = &thread;
            lowest = rank;
        }
        return first;
    }

    // Timers (timers.cpp).

    /// Signals the timers that are due.
    void tick_timers(u64 now);
    bool timer_due(u64 now) const;
    void rebuild_timer_list();
    const ThreadOutlook& outlook() const { return known_outlook ? *known_outlook : scan_threads(); }
    const ThreadOutlook& scan_threads() const;
    void set_alarm(u64 time) {
        alarm = time;
        known_outlook.reset();
    }
    /// The first cycle at which a blocked thread may wake by itself, or the alarm goes off.
    std::optional<u64> next_deadline() const { return outlook().next_deadline; }
    /// The first cycle at which a timer fires, whether or not a thread waits for it.
    std::optional<u64> next_timer_deadline() const;

    // Scheduling (schedule.cpp).

    /// Whether any thread but the current one could run.
    bool other_thread_ready() const {
        const ThreadRecord* thread = current_thread();
        return outlook().runnable_threads > (thread && thread->runnable() ? 1 : 0);
    }
    /// Whether the current thread runs within its time slice, and no ended wait or due timer needs a
    /// scheduling pass.
    bool runs_undisturbed(u64 now) const;
    /// Whether the current thread runs undisturbed and no other thread could run.
    bool can_stay_in_place(u64 now) const;
    /// Only says whether a thread waits for the object, or could run ahead of the current one.
    bool pick_ready_thread(ObjectId id) const;
    /// One scheduling pass: fires timers, ends waits, picks a thread and loads it. Says whether the thread
    /// changed. Of every `round` turns, the last belongs to the threads of the other processors.
    bool schedule(cpu::Cpu& cpu, u64 now, u64 round);
};

/// A scheduling pass, after which the thread that runs finds the outcome of its wait in its registers.
void reschedule(System& system);

} // namespace core
