// What ordinary runs and probes share: the processor's state as translated code sees it, and the callbacks
// that serve both.
#pragma once

#include <limits>

#include "core/recompiled/registry.h"
#include "cpu/cpu.h"
#include "recompiler/abi/contract.h"

namespace memory {
struct Memory;
}

namespace core {

struct System;

/// The system calls that a waiting loop makes.
inline constexpr u32 svc_sleep = 0x0A;
inline constexpr u32 svc_release_mutex = 0x14;
inline constexpr u32 svc_wait_one = 0x24;
inline constexpr u32 svc_wait_many = 0x25;
inline constexpr u32 svc_get_tick = 0x28;

/// A `tick_floor` or `held_floor` that no budget is above, so that the code answers no calls itself.
inline constexpr i32 unreachable_floor = std::numeric_limits<i32>::max();

/// The first part of the record that `Context::user` points to.
struct HostLink {
    System& system;
    CodeRegistry& registry;
    /// Saves every call through a pointer one dependent load.
    const EntryCache::Slot* cache_slots = registry.cache.data();
};

template <class Link = HostLink> Link& link_of(const contract::Context* context) {
    return static_cast<Link&>(*static_cast<HostLink*>(context->user));
}

/// Looks a key up in the cache. For the hottest callers, which keep `registry.cache.data()` at hand.
inline const EntryCache::Slot& cached_slot(CodeRegistry& registry, const EntryCache::Slot* slots, u32 key) {
    const EntryCache::Slot& slot = slots[EntryCache::index_of(key)];
    if (slot.key != key) [[unlikely]] {
        return lookup_and_cache(registry, key);
    }
    return slot;
}

/// The key of the code that runs next.
inline u32 key_of(const contract::Context& context) {
    return context.r[cpu::reg_pc] | context.thumb;
}
inline u32 key_of(const cpu::CpuRegisters& cpu) {
    return cpu.r[cpu::reg_pc] | u32{cpu.cpsr.thumb};
}

/// Starts from the processor's state, without a budget, and lets the code answer no calls itself. The VFP
/// registers are not copied: the code works on those in `cpu`.
void start_context(contract::Context& context, cpu::Cpu& cpu, const contract::Host& host, HostLink& link);

void load_registers(contract::Context& context, const cpu::CpuRegisters& cpu);
void store_registers(const contract::Context& context, cpu::CpuRegisters& cpu);

/// How deep translated code that is called from here may go into the computer's stack.
uintptr_t stack_limit_from_here();

inline void call_code(contract::Code code, contract::Context& context, uintptr_t stack_limit) {
    context.exit = contract::EXIT_NONE;
    context.depth = 0;
    context.stack_limit = stack_limit;
    code(&context);
}

/// Runs the instruction at `address` on `cpu`, for translated code that cannot run it. The code is told to
/// unwind unless it can go on with the instruction that follows.
cpu::StepEvent interpret_for_code(contract::Context& context, cpu::Cpu& cpu, u32 address);

/// The word, unless it is unmapped or a watcher would have to be told.
std::optional<u32> peek_word(const memory::Memory& memory, u32 address);

u8 host_read8(contract::Context* context, u32 address);
u16 host_read16(contract::Context* context, u32 address);
u32 host_read32(contract::Context* context, u32 address);
contract::Code host_lookup(contract::Context* context, u32 key);

} // namespace core
