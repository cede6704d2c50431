// What ordinary runs and probes share: the processor's state as translated code sees it, and the callbacks
// that are the same for both.
#pragma once

#include <limits>

#include "cpu/cpu.h"
#include "recompiler/abi/contract.h"

struct CodeRegistry;
struct Memory;
struct System;

/// The system calls that a waiting loop makes.
inline constexpr u32 svc_release_mutex = 0x14;
inline constexpr u32 svc_wait_many = 0x25;
inline constexpr u32 svc_get_tick = 0x28;

/// As `tick_floor` or `held_floor`: no budget is above it, so the code answers nothing itself.
inline constexpr i32 unreachable_floor = std::numeric_limits<i32>::max();

/// How the record that `Context::user` points to begins.
struct HostLink {
    System& system;
    CodeRegistry& registry;
};

template <class Link = HostLink> Link& link_of(const abi::Context* context) {
    return static_cast<Link&>(*static_cast<HostLink*>(context->user));
}

/// The key of the code that runs next.
inline u32 key_of(const abi::Context& context) {
    return context.r[reg_pc] | context.thumb;
}
inline u32 key_of(const CpuRegisters& cpu) {
    return cpu.r[reg_pc] | u32{cpu.cpsr.thumb};
}

/// Starts from the processor's state, without a budget and with no call to answer. The VFP registers are not
/// copied: the code works on those in `cpu`.
void start_context(abi::Context& context, Cpu& cpu, const abi::Host& host, HostLink& link);

void load_registers(abi::Context& context, const CpuRegisters& cpu);
void store_registers(const abi::Context& context, CpuRegisters& cpu);

/// How deep translated code that is called from here may go into the computer's stack.
uintptr_t stack_limit_from_here();

inline void call_code(abi::Code code, abi::Context& context, uintptr_t stack_limit) {
    context.exit = abi::EXIT_NONE;
    context.depth = 0;
    context.stack_limit = stack_limit;
    code(&context);
}

/// Runs the instruction at `address` on `cpu`, for code that cannot. The code is told to unwind unless the
/// instruction that follows is next.
StepEvent interpret_for_code(abi::Context& context, Cpu& cpu, u32 address);

/// A word that can be read without anybody being told.
std::optional<u32> peek_word(const Memory& memory, u32 address);

u8 host_read8(abi::Context* context, u32 address);
u16 host_read16(abi::Context* context, u32 address);
u32 host_read32(abi::Context* context, u32 address);
abi::Code host_lookup(abi::Context* context, u32 key);
