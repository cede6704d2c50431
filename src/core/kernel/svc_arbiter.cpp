// Address arbiters: threads wait on a word of memory, and are woken by its address. A title builds its own
// locks from them and calls the kernel only when one is contended.
#include <algorithm>

#include "core/kernel/calls.h"
#include "memory/memory.h"

namespace core {

namespace {

// Sets the kinds of arbitration apart by the steps they take, so that `arbitrate_address` needs no
// case for each. With all flags false the call wakes threads instead of waiting.
struct ArbitrationType {
    std::string_view name;
    bool waits = false;
    bool decrements = false;
    bool times_out = false;
};

// The type number that the title passes in r2 indexes this table, so the order of the rows must
// stay: 0 signals, and 3 waits with a time-out but does not decrement.
constexpr ArbitrationType arbitration_types[] = {
    {.name = "Signal"},
    {.name = "WaitIfLessThan", .waits = true},
    {.name = "DecrementAndWaitIfLessThan", .waits = true, .decrements = true},
    {.name = "WaitIfLessThanWithTimeout", .waits = true, .times_out = true},
    {.name = "DecrementAndWaitIfLessThanWithTimeout", .waits = true, .decrements = true, .times_out = true},
};

/// A list this long mostly holds entries that were left behind by waits that timed out.
constexpr size_t crowded_waiter_list = 1024;

// The waiter list alone does not prove that a thread waits, since a wait may end without its entry
// being removed. The thread's own state and address decide, so an old entry for another address
// fails here.
bool still_waits(const Kernel& kernel, AddressArbiter::Waiter waiter) {
    const ThreadRecord& thread = kernel.threads[waiter.slot];
    return thread.state == ThreadState::arbitrating && thread.arbiter_address == waiter.address;
}

/// The most urgent first; a negative count wakes all.
void wake_waiters(Kernel& kernel, AddressArbiter& arbiter, u32 address, i32 count) {
    // The thread record holds the address but not the arbiter, so the list has to be searched too.
    // Without that, a signal on one arbiter would wake threads that wait on the same address
    // through another.
    const auto rank_of = [&](const ThreadRecord& thread) {
        const AddressArbiter::Waiter waiter{thread.slot, address};
        const bool waits = still_waits(kernel, waiter) &&
                           std::ranges::find(arbiter.waiters, waiter) != arbiter.waiters.end();
        return waits ? thread.urgency : unranked;
    };
    // A count of 2 with three waiters wakes two, and 0 wakes none. With -1 the loop ends only when
    // nobody is left in line. It relies on `end_wait` taking the thread out of its arbitrating
    // state, or the next search would find it again.
    for (i32 woken = 0; woken != count; ++woken) {
        const ThreadRecord* first = kernel.first_in_line(rank_of);
        if (!first) break;
        kernel.end_wait(first->slot, WaitSignaled{});
    }
    // Removes the threads just woken together with older leftovers for this address. Entries for
    // other addresses stay, even stale ones.
    std::erase_if(arbiter.waiters, [&](AddressArbiter::Waiter waiter) {
        return waiter.address == address && !still_waits(kernel, waiter);
    });
}

void add_waiter(const Kernel& kernel, AddressArbiter& arbiter, AddressArbiter::Waiter newcomer) {
    // Stale entries are cleared only once the list is crowded, which keeps the usual wait cheap.
    // Live waits are kept, so the list can still grow past this length.
    if (arbiter.waiters.size() >= crowded_waiter_list) {
        std::erase_if(arbiter.waiters,
                      [&](AddressArbiter::Waiter waiter) { return !still_waits(kernel, waiter); });
    }
    arbiter.waiters.push_back(newcomer);
}

void begin_wait(const SystemCall& call, ThreadRecord& thread, u32 address, std::optional<u64> timeout_ticks) {
    // Has to come before the fields below are filled in. Without a time-out no deadline is written
    // here, so none may be left from an earlier wait.
    call.kernel.clear_wait(thread.slot);
    thread.arbiter_address = address;
    if (timeout_ticks) thread.deadline = time_after(call.now, *timeout_ticks);
    thread.wait_origin = WaitOrigin::arbitrate;
    thread.state = ThreadState::arbitrating;
    call.kernel.known_outlook.reset();
    call.kernel.reschedule_requested = true;
}

} // namespace

CallResult svc::create_address_arbiter(const SystemCall& call) {
    return call.hand_out(AddressArbiter{}, "AddressArbiter");
}

CallResult svc::arbitrate_address(const SystemCall& call) {
    Kernel& kernel = call.kernel;
    // Guards the table lookup below: 4 is the last type, and 5 is refused.
    if (call.r[2] >= std::size(arbitration_types)) return svc_result::invalid_operation;
    const auto id = kernel.resolve_handle(call.r[0]);
    if (!id) return call.refuse_handle(call.r[0]);

    // The handle may name any object, but only an arbiter remembers who waits.
    AddressArbiter* arbiter = kernel.objects.get<AddressArbiter>(*id);
    const ArbitrationType& type = arbitration_types[call.r[2]];
    const u32 address = call.r[1];
    const i32 value = static_cast<i32>(call.r[3]);
    if (svc_log.enabled(base::LogLevel::trace)) {
        svc_log.trace("svcArbitrateAddress({}) on 0x{:08X} value {} (memory holds {})", type.name, address,
                      value, static_cast<i32>(bus_read32(call.memory, address)));
    }

    if (!type.waits) {
        if (arbiter) wake_waiters(kernel, *arbiter, address, value);
        return svc_result::success;
    }

    const u32 word = bus_read32(call.memory, address);
    // The comparison is signed. With a value of 1, a word of 1 returns at once and is not
    // decremented, while a word of 0 becomes 0xFFFFFFFF, which is -1, and the thread waits.
    if (static_cast<i32>(word) >= value) return svc_result::success;
    if (type.decrements) bus_write32(call.memory, address, word - 1);
    if (ThreadRecord* thread = kernel.current_thread()) {
        // The entry is added while the thread is not yet arbitrating. It survives because
        // `add_waiter` clears stale entries before it appends the new one.
        if (arbiter) add_waiter(kernel, *arbiter, {thread->slot, address});
        begin_wait(call, *thread, address, type.times_out ? time_out_ticks(call.pair(5, 4)) : std::nullopt);
    }
    return svc_result::success;
}

} // namespace core
