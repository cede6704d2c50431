// How threads begin and end, and their thread-local storage.
#include <algorithm>
#include <ranges>

#include "base/log/log.h"
#include "core/kernel/kernel.h"
#include "memory/memory.h"

namespace core {

namespace {

constexpr base::Log logger{"morvek_core::kernel"};
constexpr base::Log core_logger{"morvek_core"};

constexpr u32 tls_base = 0x1FF82000;
constexpr u32 tls_size = 0x200;
/// Floating-point results that are tiny become zero, so that values which fade come to rest.
constexpr u32 first_fpscr = 0x03C00010;

/// Eight threads share a page; the first of them allocates it.
void prepare_tls(memory::Memory& memory, u32 address) {
    // The page may already be mapped for a neighbour, and this slot may still hold what an exited
    // thread left there. Only these 0x200 bytes are cleared, because the other seven slots can
    // belong to living threads.
    if (memory.is_mapped(address)) return memory.write_bytes(address, std::array<u8, tls_size>{});
    // A new page needs no clearing here, since take_pages hands out zeroed memory.
    const auto page = take_pages(memory, FcramRegion::base, memory::page_size, PageSearch::upwards);
    if (!page) return core_logger.error("out of memory allocating a TLS page");
    // The mapping starts at the page, not at the slot: for 0x1FF82600 it is 0x1FF82000, and the
    // slots beside it come along.
    memory.map_physical(address & ~memory::page_offset_mask, *page, memory::page_size,
                        memory::permission::read_write, memory::MemoryState::Locked);
}

/// The slot of an exited thread that no handle and no wait names any more. The main thread keeps its slot.
std::optional<ThreadSlot> reusable_thread_slot(const Kernel& kernel) {
    for (const ThreadRecord& thread : kernel.threads | std::views::drop(1)) {
        if (thread.state != ThreadState::exited) continue;
        const auto entry = kernel.thread_objects.find(thread.slot);
        // The entry in thread_objects holds one reference itself, so a count of 2 or more means
        // that something else still names the thread. A thread without an entry has no object that
        // could be named.
        if (entry == kernel.thread_objects.end() || kernel.objects.references(entry->second) < 2) {
            return thread.slot;
        }
    }
    return std::nullopt;
}

/// Removes what stood for the slot's last thread, so that it is not taken for the next one.
void drop_thread_object(Kernel& kernel, ThreadSlot slot) {
    if (const auto entry = kernel.thread_objects.extract(slot)) kernel.objects.release(entry.mapped());
    // An arbiter keeps the entry of a wait that timed out, and that entry knows its thread only by
    // slot. Without this sweep the slot's next thread would seem to wait there.
    for (ObjectId id = 0; id < kernel.objects.slots.size(); ++id) {
        if (AddressArbiter* arbiter = kernel.objects.get<AddressArbiter>(id)) {
            std::erase_if(arbiter->waiters,
                          [&](AddressArbiter::Waiter waiter) { return waiter.slot == slot; });
        }
    }
}

// An exited slot is taken over before the list grows, and it is cleared of its old object first. A
// new slot's number is the index of the record just appended.
ThreadSlot vacant_thread_slot(Kernel& kernel) {
    if (const auto slot = reusable_thread_slot(kernel)) {
        drop_thread_object(kernel, *slot);
        return *slot;
    }
    kernel.threads.emplace_back();
    return static_cast<ThreadSlot>(kernel.threads.size() - 1);
}

// Builds the registers with which switch_in first starts the thread. Bit 0 of the entry address
// selects Thumb code and is not part of the address: 0x00100001 gives a pc of 0x00100000 with the
// thumb flag set. The link register holds thread_exit_address, so a thread function that simply
// returns ends up there.
ThreadContext first_context(const ThreadStart& start, u32 tls_address) {
    ThreadContext context;
    context.r[0] = start.argument;
    context.r[cpu::reg_sp] = start.stack_top;
    context.r[cpu::reg_lr] = thread_exit_address;
    context.r[cpu::reg_pc] = start.entry & ~1u;
    context.cpsr.thumb = bit(start.entry, 0);
    context.fpscr = first_fpscr;
    context.tls_register = tls_address;
    return context;
}

} // namespace

std::string_view Kernel::current_thread_name() const {
    return current ? std::string_view{threads[*current].name} : "?";
}

// Exited threads keep their records until the slot is reused, so the length of the list would
// count too many.
u32 Kernel::live_thread_count() const {
    return static_cast<u32>(std::ranges::count_if(
        threads, [](const ThreadRecord& thread) { return thread.state != ThreadState::exited; }));
}

// Addresses of exited threads go out again before new ones are made, which keeps the number of TLS
// pages down. With next_tls_slot at 3 and nothing free, the result is 0x1FF82000 + 3 * 0x200 =
// 0x1FF82600, and the counter moves on to 4.
u32 Kernel::alloc_tls() {
    if (free_tls.empty()) return tls_base + tls_size * next_tls_slot++;
    return free_tls.extract(free_tls.begin()).value();
}

ThreadSlot Kernel::create_thread(memory::Memory& memory, ThreadStart start) {
    const ThreadSlot slot = vacant_thread_slot(*this);
    const u32 id = next_thread_id++;
    const u32 tls_address = alloc_tls();
    known_outlook.reset();
    // The whole record is replaced, so that no wait or state of the slot's last thread survives.
    // The id comes from a counter and differs from the slot, which may be an old one. A priority
    // number above lowest_priority is lowered to it.
    threads[slot] = {
        .slot = slot,
        .name = start.name.empty() ? fmt::format("thread{}", id) : start.name,
        .context = first_context(start, tls_address),
        .priority = std::min(start.priority, lowest_priority),
        .entry = start.entry,
        .stack_top = start.stack_top,
        .tls_address = tls_address,
        .processor = start.processor,
        .id = id,
        .place_in_line = ++last_place,
        .hint_recorded = false,
    };
    logger.debug("created thread {} '{}' entry=0x{:08X} sp=0x{:08X} prio={}", slot, threads[slot].name,
                 start.entry, start.stack_top, start.priority);
    prepare_tls(memory, tls_address);
    // The new thread does not run from here; the next scheduling pass decides whether it goes
    // first.
    reschedule_requested = true;
    return slot;
}

// Ends the thread, then passes on what others wait for. It must count as exited before anything is
// offered, so that it cannot be chosen itself. Its record and object stay until the slot is
// reused, and handles to it remain valid.
void Kernel::exit_thread(ThreadSlot slot) {
    clear_wait(slot);
    ThreadRecord& thread = threads[slot];
    thread.wait_result.reset();
    thread.wait_origin.reset();
    thread.state = ThreadState::exited;
    free_tls.insert(thread.tls_address);
    // With no current thread, the next scheduling pass has nothing to switch out and does not save
    // registers into the dead record.
    if (current == slot) current.reset();
    reschedule_requested = true;

    for (ObjectId id = 0; id < objects.slots.size(); ++id) {
        Mutex* mutex = objects.get<Mutex>(id);
        if (!mutex || mutex->owner != slot) continue;
        logger.debug("thread {} ended holding {}, it goes to whoever waits on it", thread.name, mutex->name);
        // The owner may have locked the mutex several times. All its locks end at once, and the
        // mutex must be without an owner before it is offered to the waiting threads.
        mutex->lock_count = 0;
        set_owner(id, *mutex, std::nullopt);
        offer(id);
    }
    // Wakes those who wait for the thread to end. There may be no object if nothing ever asked for
    // one.
    if (const auto object = thread_objects.find(slot); object != thread_objects.end()) offer(object->second);
}

} // namespace core
