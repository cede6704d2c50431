#include "recompiler/natives/trial.h"

#include <algorithm>
#include <random>

#include "base/bytes.h"
#include "cpu/step.h"

namespace recompiler {
namespace {

constexpr u32 trials = 4096;
/// Several times what the slowest way of dividing takes.
constexpr u64 max_steps = 2000;
constexpr u32 stack_page = 0x0FFFF000;
constexpr u32 stack_pointer = stack_page + memory::page_size / 2;
/// Nothing is mapped there, which ends the run.
constexpr u32 return_address = 0xFFFF0000;
constexpr u8 untouched = 0xA5;
constexpr u32 first_kept_register = 4;
constexpr u32 last_kept_register = 11;

/// The registers that matter after a call, and the page around the stack pointer.
struct Outcome {
    std::vector<u32> results;
    std::vector<u8> stack = std::vector<u8>(memory::page_size, untouched);
};

u32 low(u64 value) {
    return static_cast<u32>(value);
}

u32 high(u64 value) {
    return static_cast<u32>(value >> 32);
}

/// A division takes its way by the lengths of its operands, so trial n stands for one pair of lengths.
u64 operand(std::mt19937_64& random, u32 length) {
    const u64 top = u64{1} << (length - 1);
    switch (random() % 8) {
    case 0: return top;
    case 1: return top | (top - 1);
    default: return top | (random() & (top - 1));
    }
}

Outcome prepare_idivmod(cpu::Cpu& cpu, std::mt19937_64& random, u32 trial) {
    const auto signed_operand = [&](u32 length, bool negative) {
        const u32 magnitude = low(operand(random, length));
        return static_cast<i32>(negative ? -magnitude : magnitude);
    };
    const i32 divisor = signed_operand(bits(trial, 0, 5) + 1, bit(trial, 10));
    i32 dividend = signed_operand(bits(trial, 5, 5) + 1, bit(trial, 11));
    // The one quotient that overflows is left to the title's own code.
    if (dividend == INT32_MIN && divisor == -1) dividend = 0;

    cpu.r[0] = static_cast<u32>(dividend);
    cpu.r[1] = static_cast<u32>(divisor);
    return {.results = {static_cast<u32>(dividend / divisor), static_cast<u32>(dividend % divisor)}};
}

Outcome prepare_uldivmod(cpu::Cpu& cpu, std::mt19937_64& random, u32 trial) {
    const u64 divisor = operand(random, bits(trial, 0, 6) + 1);
    const u64 dividend = operand(random, bits(trial, 6, 6) + 1);
    std::ranges::copy(std::array{low(dividend), high(dividend), low(divisor), high(divisor)}, cpu.r.begin());

    const u64 quotient = dividend / divisor;
    const u64 remainder = dividend % divisor;
    Outcome outcome{.results = {low(quotient), high(quotient), low(remainder), high(remainder)}};
    const std::array pushed{cpu.r[4], cpu.r[5], cpu.r[6], cpu.r[cpu::reg_lr]};
    base::store(&outcome.stack[stack_pointer - stack_page - sizeof pushed], pushed);
    return outcome;
}

/// Maps the pages around the routine read-only, and one page of stack.
void lay_out(memory::Memory& memory, const GuestModule& module, u32 routine) {
    constexpr u32 window = 2 * memory::page_size;
    const u32 first = routine & ~memory::page_offset_mask;
    std::vector<u8> code(window);
    for (u32 i = 0; i < window; ++i)
        if (module.contains(first + i)) code[i] = module.code[first + i - module.code_base];

    write_physical(memory, memory::fcram_base, code);
    memory.map_physical(first, memory::fcram_base, window,
                        memory::permission::read | memory::permission::execute, memory::MemoryState::Code);
    memory.map_physical(stack_page, memory::fcram_base + window, memory::page_size,
                        memory::permission::read_write, memory::MemoryState::Locked);
}

bool runs_to(const Outcome& expected, cpu::Cpu& cpu, memory::Memory& memory) {
    const auto before = cpu.r;
    Outcome seen;
    memory.write_bytes(stack_page, seen.stack);
    cpu::InstructionTrail trail;
    const cpu::BurstResult run = run_burst(cpu, memory, trail, max_steps, cpu::anywhere);
    memory.read_bytes(stack_page, seen.stack);

    const bool returned =
        !run.event && cpu.r[cpu::reg_pc] == return_address && cpu.r[cpu::reg_sp] == stack_pointer;
    const bool kept_registers = std::equal(&before[first_kept_register], &before[last_kept_register + 1],
                                           &cpu.r[first_kept_register]);
    return returned && kept_registers && memory.unmapped_accesses.total == 0 &&
           seen.stack == expected.stack &&
           std::equal(expected.results.begin(), expected.results.end(), cpu.r.begin());
}

} // namespace

bool divides_like_native(const GuestModule& executable, NativeMatch candidate) {
    memory::Memory memory;
    lay_out(memory, executable, candidate.address);
    const auto prepare = candidate.routine == NativeRoutine::idivmod ? prepare_idivmod : prepare_uldivmod;

    std::mt19937_64 random;
    for (u32 trial = 0; trial < trials; ++trial) {
        cpu::Cpu cpu;
        for (u32& value : cpu.r) value = low(random());
        cpu.r[cpu::reg_sp] = stack_pointer;
        cpu.r[cpu::reg_lr] = return_address;
        cpu.r[cpu::reg_pc] = candidate.address;
        if (!runs_to(prepare(cpu, random, trial), cpu, memory)) return false;
    }
    return true;
}

} // namespace recompiler
