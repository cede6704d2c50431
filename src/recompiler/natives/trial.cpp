#include "recompiler/natives/trial.h"

#include <algorithm>
#include <bit>
#include <random>

#include "base/bytes.h"
#include "cpu/step.h"

namespace recompiler {
namespace {

constexpr u32 trials = 1 << 14;
/// Several times what the slowest way of dividing takes.
constexpr u64 max_steps = 2000;
constexpr u32 stack_page = 0x0FFFF000;
constexpr u32 stack_pointer = stack_page + memory::page_size / 2;
/// Nothing is mapped there, which ends the run.
constexpr u32 return_address = 0xFFFF0000;
constexpr u8 untouched = 0xA5;
constexpr u32 first_kept_register = 4;
constexpr u32 last_kept_register = 11;
/// In the signed 64-bit division, the offset of what follows its call of the unsigned one.
constexpr u32 inner_return = 0x2C;

/// How a division must end.
struct Outcome {
    std::vector<u32> results; // in the registers from r0 on
    std::vector<u32> pushed;  // the words below the stack pointer
    u32 way = 0;
};

u32 low(u64 value) {
    return static_cast<u32>(value);
}

u32 high(u64 value) {
    return static_cast<u32>(value >> 32);
}

u64 magnitude(i64 value) {
    return value < 0 ? -static_cast<u64>(value) : static_cast<u64>(value);
}

/// The random operands of a division. Their lengths and signs decide which way it takes through the routine,
/// so the trial's number chooses those.
struct Operands {
    Operands(std::mt19937_64& random, u32 trial, u32 length_bits)
        : divisor(number(random, bits(trial, 0, length_bits) + 1)),
          dividend(number(random, bits(trial, length_bits, length_bits) + 1)),
          negates_divisor(bit(trial, 2 * length_bits)), negates_dividend(bit(trial, 2 * length_bits + 1)) {}

    static u64 number(std::mt19937_64& random, u32 length) {
        const u64 top = u64{1} << (length - 1);
        switch (random() % 8) {
        case 0: return top;
        case 1: return top | (top - 1);
        default: return top | (random() & (top - 1));
        }
    }

    /// The smallest number divided by -1 overflows. That is left to the title's own code, so it is not tried.
    template <class T> std::pair<T, T> with_signs() const {
        const T n = static_cast<T>(negates_dividend ? -dividend : dividend),
                d = static_cast<T>(negates_divisor ? -divisor : divisor);
        return {n == std::numeric_limits<T>::min() && d == -1 ? 0 : n, d};
    }

    u64 divisor, dividend;
    bool negates_divisor, negates_dividend;
};

u32 quotient_bits(u64 dividend, u64 divisor) {
    return static_cast<u32>(std::bit_width(dividend / divisor));
}

u32 way_of_64(u64 dividend, u64 divisor) {
    const int longer = std::countl_zero(divisor) - std::countl_zero(dividend);
    if (longer < 0) return 0;
    if (longer <= 4) return 1 + static_cast<u32>(longer);
    return high(divisor) != 0 ? 7 : 6;
}

Outcome prepare_uidivmod(cpu::Cpu& cpu, std::mt19937_64& random, u32 trial) {
    const Operands operands(random, trial, 5);
    const u32 n = low(operands.dividend), d = low(operands.divisor);
    cpu.r[0] = n;
    cpu.r[1] = d;
    return {.results = {n / d, n % d}, .pushed = {}, .way = quotient_bits(n, d)};
}

Outcome prepare_idivmod(cpu::Cpu& cpu, std::mt19937_64& random, u32 trial) {
    const auto [n, d] = Operands(random, trial, 5).with_signs<i32>();
    cpu.r[0] = static_cast<u32>(n);
    cpu.r[1] = static_cast<u32>(d);
    return {.results = {static_cast<u32>(n / d), static_cast<u32>(n % d)},
            .pushed = {},
            .way = quotient_bits(magnitude(n), magnitude(d)) + (n < 0 || d < 0 ? 33 : 0)};
}

std::vector<u32> words(u64 first, u64 second) {
    return {low(first), high(first), low(second), high(second)};
}

Outcome prepare_uldivmod(cpu::Cpu& cpu, std::mt19937_64& random, u32 trial) {
    const Operands operands(random, trial, 6);
    const u64 n = operands.dividend, d = operands.divisor;
    std::ranges::copy(words(n, d), cpu.r.begin());
    return {.results = words(n / d, n % d),
            .pushed = {cpu.r[4], cpu.r[5], cpu.r[6], cpu.r[cpu::reg_lr]},
            .way = way_of_64(n, d)};
}

Outcome prepare_ldivmod(cpu::Cpu& cpu, std::mt19937_64& random, u32 trial) {
    const auto [n, d] = Operands(random, trial, 6).with_signs<i64>();
    const auto unsigned_n = static_cast<u64>(n), unsigned_d = static_cast<u64>(d);
    std::ranges::copy(words(unsigned_n, unsigned_d), cpu.r.begin());
    const u32 signs = high(static_cast<u64>(n >> 1)) ^ high(unsigned_d) >> 1;
    return {.results = words(static_cast<u64>(n / d), static_cast<u64>(n % d)),
            .pushed = {signs, cpu.r[5], cpu.r[6], cpu.r[cpu::reg_pc] + inner_return, cpu.r[4],
                       cpu.r[cpu::reg_lr]},
            .way = way_of_64(magnitude(n), magnitude(d)) + 8 * ((n < 0) + 2 * (d < 0))};
}

struct Preparation {
    Outcome (*prepare)(cpu::Cpu& cpu, std::mt19937_64& random, u32 trial);
    size_t ways;
};

/// In the order of `NativeRoutine`.
constexpr Preparation preparations[] = {
    {prepare_uidivmod, 33}, {prepare_idivmod, 66}, {prepare_uldivmod, 8}, {prepare_ldivmod, 32}};

std::vector<u8> stack_with(std::span<const u32> pushed) {
    std::vector<u8> stack(memory::page_size, untouched);
    const size_t place = stack_pointer - stack_page - pushed.size_bytes();
    for (size_t i = 0; i < pushed.size(); ++i) base::store(&stack[place + i * sizeof(u32)], pushed[i]);
    return stack;
}

/// Runs the routine. Gives the number of instructions, or nothing when it does not end as expected.
std::optional<u64> run_to(const Outcome& expected, cpu::Cpu& cpu, memory::Memory& memory) {
    const auto before = cpu.r;
    memory.write_bytes(stack_page, stack_with({}));
    cpu::InstructionTrail trail;
    const cpu::BurstResult run = run_burst(cpu, memory, trail, max_steps, cpu::anywhere);
    std::vector<u8> stack(memory::page_size);
    memory.read_bytes(stack_page, stack);

    const bool returned =
        !run.event && cpu.r[cpu::reg_pc] == return_address && cpu.r[cpu::reg_sp] == stack_pointer;
    const bool kept_registers = std::equal(&before[first_kept_register], &before[last_kept_register + 1],
                                           &cpu.r[first_kept_register]);
    const bool divided = std::equal(expected.results.begin(), expected.results.end(), cpu.r.begin());
    const bool kept_memory = memory.unmapped_accesses.total == 0 && stack == stack_with(expected.pushed);
    return returned && kept_registers && divided && kept_memory ? std::optional(run.steps) : std::nullopt;
}

} // namespace

DivisionTrials::DivisionTrials(const GuestModule& executable) {
    const u32 offset = executable.code_base & memory::page_offset_mask;
    const u32 size = offset + static_cast<u32>(executable.code.size());
    const u32 stack = memory::fcram_base + (size | memory::page_offset_mask) + 1;
    write_physical(memory, memory::fcram_base + offset, executable.code);
    memory.map_physical(executable.code_base - offset, memory::fcram_base, size,
                        memory::permission::read | memory::permission::execute, memory::MemoryState::Code);
    memory.map_physical(stack_page, stack, memory::page_size, memory::permission::read_write,
                        memory::MemoryState::Locked);
}

bool DivisionTrials::measure(NativeMatch& candidate) {
    const auto [prepare, ways] = preparations[static_cast<size_t>(candidate.routine)];
    candidate.costs.assign(ways, 0);
    std::vector<bool> varies(ways);
    memory.unmapped_accesses = {};

    std::mt19937_64 random;
    for (u32 trial = 0; trial < trials; ++trial) {
        cpu::Cpu cpu;
        for (u32& value : cpu.r) value = low(random());
        cpu.r[cpu::reg_sp] = stack_pointer;
        cpu.r[cpu::reg_lr] = return_address;
        cpu.r[cpu::reg_pc] = candidate.address;
        const Outcome expected = prepare(cpu, random, trial);
        const std::optional<u64> steps = run_to(expected, cpu, memory);
        if (!steps) return false;

        u16& cost = candidate.costs[expected.way];
        varies[expected.way] = varies[expected.way] || (cost != 0 && cost != *steps);
        cost = static_cast<u16>(*steps);
    }
    for (size_t way = 0; way < ways; ++way)
        if (varies[way]) candidate.costs[way] = 0;
    return true;
}

} // namespace recompiler
