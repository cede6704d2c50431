// What the kernel remembers of one thread. The registers of the running thread are in the `Cpu`, not here.
#pragma once

#include <array>
#include <optional>
#include <string>
#include <variant>
#include <vector>

#include "core/kernel/object.h"
#include "cpu/cpu.h"

namespace core {

/// A thread's entry function returns to this address, which ends the thread.
inline constexpr u32 thread_exit_address = 0xFFFFFFF0;
/// The id of the title's first thread, which no other ever gets.
inline constexpr u32 main_thread_id = 0;
/// 0 is the most urgent.
inline constexpr u32 lowest_priority = 63;

/// The numbers are those of a saved state.
enum class ThreadState : u8 {
    running = 0,
    ready = 1,
    sleeping = 2,
    waiting = 3,
    arbitrating = 4,
    exited = 6
};

struct WaitSignaled {
    /// Which object ended the wait, by its position in the list of those waited for.
    u64 position = 0;
};
struct WaitTimedOut {};
using WaitResult = std::variant<WaitSignaled, WaitTimedOut>;

/// The system call that the thread completes when it runs again.
enum class WaitOrigin : u8 { wait_one, wait_many, arbitrate };

struct ThreadContext {
    std::array<u32, 16> r{};
    cpu::Psr cpsr;
    std::array<u32, 32> vfp{};
    u32 fpscr = 0;
    u32 fpexc = 0x40000000;
    u32 tls_register = 0;
};

struct ThreadRecord {
    ThreadSlot slot = 0;
    std::string name;
    ThreadContext context;
    u32 priority = 0;
    ThreadState state = ThreadState::ready;
    /// Bit 0 says Thumb.
    u32 entry = 0;
    u32 stack_top = 0;
    u32 tls_address = 0;
    i32 processor = 0;

    /// The thread holds a reference to each of these objects while the wait lasts.
    std::vector<ObjectId> waiting_on;
    bool wait_all = false;
    /// The cycle at which the sleep or wait ends by itself.
    std::optional<u64> deadline;
    /// When the last time slice began.
    u64 slice_start = 0;
    /// Whether the thread begins a new time slice when it is picked next.
    bool fresh_slice = true;
    std::optional<u32> arbiter_address;
    /// Kept from the end of a wait until the thread runs again.
    std::optional<WaitResult> wait_result;
    std::optional<WaitOrigin> wait_origin;
    /// The id that the title sees.
    u32 id = 0;
    /// Equally urgent threads that wait for the same thing, or for a new time slice, get it in this order.
    u64 place_in_line = 0;
    /// The priority, or that of a more urgent thread that waits for one of this thread's mutexes. A part of
    /// the kernel's `outlook`, never saved.
    mutable u32 urgency = lowest_priority;
    /// False at the thread's start and after translated code: the next instruction that is interpreted is
    /// then worth a hint for the recompiler. Never saved: a restored thread may stand anywhere, so this
    /// starts as true.
    bool hint_recorded = true;

    bool runnable() const { return state == ThreadState::running || state == ThreadState::ready; }
    /// Whether this thread comes before another of the same rank. One that was interrupted goes on before the
    /// others get their turn.
    bool is_before(const ThreadRecord& other) const {
        if (fresh_slice != other.fresh_slice) return other.fresh_slice;
        return fresh_slice ? place_in_line < other.place_in_line : slice_start > other.slice_start;
    }
    bool blocked() const {
        return state == ThreadState::sleeping || state == ThreadState::waiting ||
               state == ThreadState::arbitrating;
    }
};

/// What a new thread starts with.
struct ThreadStart {
    /// If this is empty, the thread is named "thread" and its id.
    std::string name;
    /// Bit 0 says Thumb.
    u32 entry = 0;
    u32 argument = 0;
    u32 stack_top = 0;
    /// Any number above `lowest_priority` counts as that.
    u32 priority = 0;
    i32 processor = 0;
};

} // namespace core
