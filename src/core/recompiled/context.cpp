/*
 * Moves the processor's state between `cpu::Cpu` and the context that translated code works on,
 * and answers that code's callbacks. `start_context` fills a context and ties it to its host;
 * after that `load_registers` and `store_registers` copy the core registers in either direction,
 * as `interpret_for_code` does around a single step. VFP state is shared by pointer and needs no
 * copying. The callbacks reach the system through `context.user`, so that has to be set before any
 * code runs.
 */
#include "core/recompiled/context.h"

#include <algorithm>

#include "base/bytes.h"
#include "base/thread.h"
#include "cpu/step.h"

#include "core/system.h"

namespace core {

// The context keeps pointers into `cpu`, `host`, `link` and the page tables, so all of them must
// outlive its use.
void start_context(contract::Context& context, cpu::Cpu& cpu, const contract::Host& host, HostLink& link) {
    load_registers(context, cpu);
    context.budget = 0;
    context.exit = context.svc = context.depth = 0;
    context.read_pages = link.system.memory.fast_read.data();
    context.write_pages = link.system.memory.fast_write.data();
    context.vfp = cpu.vfp.data();
    context.fpscr = &cpu.fpscr;
    context.host = &host;
    context.user = &link;

    // The trail is left as it is: only its first `done` entries are ever read.
    context.tick_end = context.tick_last = 0;
    context.tick_cost = get_system_tick_cycles;
    // With both floors at the largest `i32`, no budget lies above them.
    context.tick_floor = context.held_floor = unreachable_floor;
    context.tick_at = context.wait_at = context.release_at = 0;
    context.ticks = context.done = context.held = context.holding = 0;
}

void load_registers(contract::Context& context, const cpu::CpuRegisters& cpu) {
    std::memcpy(context.r, cpu.r.data(), sizeof context.r);
    context.n = cpu.cpsr.n;
    context.z = cpu.cpsr.z;
    context.c = cpu.cpsr.c;
    context.v = cpu.cpsr.v;
    context.q = cpu.cpsr.q;
    context.thumb = cpu.cpsr.thumb;
    context.ge = cpu.cpsr.ge;
    // The optional reservation is split into a flag and an address; the address is 0 and means
    // nothing while the flag is clear.
    context.exclusive = cpu.exclusive.has_value();
    context.exclusive_address = cpu.exclusive.value_or(0);
    context.tls = cpu.tpidruro;
}

// Any nonzero flag counts as set. The thread pointer in `tls` is not written back.
void store_registers(const contract::Context& context, cpu::CpuRegisters& cpu) {
    std::memcpy(cpu.r.data(), context.r, sizeof context.r);
    cpu.cpsr.n = context.n != 0;
    cpu.cpsr.z = context.z != 0;
    cpu.cpsr.c = context.c != 0;
    cpu.cpsr.v = context.v != 0;
    cpu.cpsr.q = context.q != 0;
    cpu.cpsr.thumb = context.thumb != 0;
    cpu.cpsr.ge = context.ge;
    cpu.exclusive = context.exclusive ? std::optional(context.exclusive_address) : std::nullopt;
}

uintptr_t stack_limit_from_here() {
    constexpr uintptr_t wanted = 1 << 20;
    // With 8 MiB left the code may use 1 MiB; with 512 KiB left it gets 256 KiB.
    const auto here = reinterpret_cast<uintptr_t>(__builtin_frame_address(0));
    // On a small stack, half of what is left stays for the callbacks, which may run a probe.
    return here - std::min(wanted, (here - base::stack_end()) / 2);
}

cpu::StepEvent interpret_for_code(contract::Context& context, cpu::Cpu& cpu, u32 address) {
    store_registers(context, cpu);
    cpu.r[cpu::reg_pc] = address;
    // Taken before the step, which may change both the address and the Thumb state. From 0x100000
    // in ARM state the next key is 0x100004; in Thumb state key 0x100001 leads to 0x100003. A wide
    // instruction, a taken branch or a change of state gives another key, and the code unwinds.
    const u32 following = key_of(cpu) + (cpu.cpsr.thumb ? 2 : 4);
    const cpu::StepEvent event = step_instruction(cpu, link_of(&context).system.memory);
    load_registers(context, cpu);
    if (event || key_of(cpu) != following) context.exit = contract::EXIT_UNWIND;
    return event;
}

std::optional<u32> peek_word(const memory::Memory& memory, u32 address) {
    const u8* page = memory.fast_read[address >> memory::page_bits];
    const u32 offset = address & memory::page_offset_mask;
    // A word that would run over the page's end is refused, since the next page may lie elsewhere
    // in host memory.
    if (!page || offset > memory::page_size - sizeof(u32)) return std::nullopt;
    return base::load<u32>(page + offset);
}

// Goes through the bus, unlike `peek_word`, which gives up where no direct page exists.
u8 host_read8(contract::Context* context, u32 address) {
    return bus_read8(link_of(context).system.memory, address);
}

u16 host_read16(contract::Context* context, u32 address) {
    return bus_read16(link_of(context).system.memory, address);
}

u32 host_read32(contract::Context* context, u32 address) {
    return bus_read32(link_of(context).system.memory, address);
}

// A miss is looked up in the registry, and the cache is filled on the way.
contract::Code host_lookup(contract::Context* context, u32 key) {
    const HostLink& link = link_of(context);
    return cached_slot(link.registry, link.cache_slots, key).code;
}

} // namespace core
