#include "reference/processor_states.h"

#include <cmath>
#include <cstring>

#include <fmt/format.h>

#include "base/environment.h"

using namespace cpu;

namespace {

/// Leaves out the exception flags and trap enables, which the interpreter only stores, and the bits that do
/// not exist.
constexpr u32 fpscr_compared_bits = 0xF3F70000;

template <class F> bool is_nan_at(const Cpu& cpu, size_t index) {
    F value;
    std::memcpy(&value, &cpu.vfp[index & ~(sizeof(F) / 4 - 1)], sizeof value);
    return std::isnan(value);
}

} // namespace

void accept_any_nan(const Cpu& ours, Cpu& theirs, u32 opcode) {
    const bool is_data_processing = (opcode & 0x0F000E10) == 0x0E000A00;
    const bool only_moves = (opcode & 0x00BE0040) == 0x00B00040 && !(bit(opcode, 16) && bit(opcode, 7));
    const bool gives_integer = (opcode & 0x00BC0040) == 0x00BC0040;
    if (!is_data_processing || only_moves || gives_integer) return;
    const bool changes_precision = (opcode & 0x00BF0040) == 0x00B70040;
    const auto is_nan = bit(opcode, 8) != changes_precision ? is_nan_at<f64> : is_nan_at<f32>;
    for (size_t index = 0; index < ours.vfp.size(); ++index) {
        if (is_nan(ours, index) && is_nan(theirs, index)) theirs.vfp[index] = ours.vfp[index];
    }
}

CpuRegisters comparable(Cpu cpu) {
    const Psr cpsr = cpu.cpsr;
    for (const Mode mode : {Mode::Fiq, Mode::System, Mode::Irq, Mode::Fiq}) switch_mode(cpu, mode);
    cpu.cpsr = cpsr;
    cpu.fpscr &= fpscr_compared_bits;
    cpu.exclusive.reset();
    // Unicorn keeps bit 1 of a branch target in ARM state, which the architecture leaves open.
    if (!cpsr.thumb) cpu.r[reg_pc] &= ~2u;
    return cpu;
}

std::string describe(const Cpu& cpu) {
    return fmt::format("{} spsr={:08X}\n  fpscr={:08X} s={:08X}", dump_registers(cpu), pack_psr(cpu.spsr),
                       cpu.fpscr, fmt::join(cpu.vfp, " "));
}

u32 rounds() {
    return static_cast<u32>(std::stoul(base::environment_variable("MORVEK_TEST_ROUNDS").value_or("1")));
}
