// The interpreter against unicorn: random instructions of every family, each from a random state.
// MORVEK_TEST_ROUNDS=n makes the run n times as long.
#include <set>

#include <doctest/doctest.h>
#include <fmt/format.h>

#include "cpu/step.h"
#include "reference/processor_states.h"
#include "reference/unicorn_cpu.h"
#include "reference/unicorn_differences.h"
#include "support/random_instructions.h"

using namespace memory;
using namespace cpu;

namespace {

constexpr u32 code_page = 0x00100000;
constexpr u32 memory_seed = 1;

std::set<u32> written_addresses(const Memory& memory) {
    std::set<u32> addresses;
    for (const auto& [address, old_byte] : memory.recorder.old_bytes()) {
        if (address - code_page >= page_size) addresses.insert(address);
    }
    return addresses;
}

class LockStep {
public:
    /// A branch to itself follows the instruction, so that unicorn translates no further.
    void prepare(const Cpu& cpu, u32 opcode) {
        const u32 pc = cpu.r[reg_pc];
        bus_write32(our_memory, pc, cpu.cpsr.thumb ? 0xE7FE0000 | opcode : opcode);
        bus_write32(our_memory, pc + 4, 0xEAFFFFFE);
        std::memcpy(bytes_of(their_memory), bytes_of(our_memory), random_memory_size);
        start_write_recording(our_memory);
        start_write_recording(their_memory);
    }

    /// Executes the prepared instruction on both sides and gives what differs, or nothing.
    std::optional<std::string> compare(const Cpu& before, u32 opcode) {
        Cpu ours = before;
        Cpu theirs = before;
        const StepEvent event = step_instruction(ours, our_memory);
        if (unicorn.step(theirs) != event.kind) return "the event";
        if (event) return std::nullopt;

        if (!before.cpsr.thumb) accept_any_nan(ours, theirs, opcode);
        if (comparable(ours) != comparable(theirs)) {
            return fmt::format("the registers\nours: {}\nunicorn's: {}", describe(ours), describe(theirs));
        }
        if (written_addresses(our_memory) != written_addresses(their_memory)) return "the addresses written";
        if (std::memcmp(bytes_of(our_memory), bytes_of(their_memory), random_memory_size) != 0)
            return "the bytes written";
        return std::nullopt;
    }

    Memory our_memory = random_memory(memory_seed);

private:
    static u8* bytes_of(Memory& memory) { return memory.physical.fcram.data(); }

    Memory their_memory = random_memory(memory_seed);
    UnicornCpu unicorn{their_memory, code_page};
};

/// Unicorn takes the first half of BL for an instruction of its own only at the end of one of its 1 KiB
/// pages.
u32 random_place(Random& random, bool thumb, u32 opcode) {
    if (thumb && bits(opcode, 11, 5) == 0b11110) return code_page + 0x3FE;
    return code_page + static_cast<u32>(random() % 1000) * (thumb ? 2 : 4);
}

/// Gives the opcodes that were executed and compared.
std::vector<u32> compare_rows(std::span<const InstructionRow> rows, bool thumb, u32 cases_per_row) {
    LockStep lock_step;
    Random random(thumb);
    std::vector<u32> opcodes;
    for (const InstructionRow& row : rows) {
        u32 compared = 0;
        for (u32 i = 0; i < cases_per_row * rounds(); ++i) {
            Cpu cpu = random_cpu(random, thumb);
            const u32 opcode = random_opcode(random, row);
            cpu.r[reg_pc] = random_place(random, thumb, opcode);
            lock_step.prepare(cpu, opcode);
            if (known_difference(cpu, opcode, lock_step.our_memory)) continue;
            if (const auto difference = lock_step.compare(cpu, opcode)) {
                FAIL_CHECK(fmt::format("{}: 0x{:08X} differs in {}\nbefore: {}", row.name, opcode,
                                       *difference, describe(cpu)));
                break;
            }
            ++compared;
            if (thumb || condition_passes(cpu.cpsr, opcode >> 28)) opcodes.push_back(opcode);
        }
        CHECK_MESSAGE(compared > cases_per_row / 10, row.name);
    }
    return opcodes;
}

/// Fails if a handler was not tried, and names its index, which is made of the opcode's bits that choose it.
template <size_t size>
void check_each_was_tried(const std::array<InstructionHandler, size>& handlers,
                          const std::set<InstructionHandler>& tried) {
    const auto untried =
        std::ranges::find_if_not(handlers, [&](auto handler) { return tried.contains(handler); });
    if (untried != handlers.end())
        FAIL_CHECK(fmt::format("no row of random_instructions.cpp makes handler 0x{:03X}",
                               untried - handlers.begin()));
}

} // namespace

TEST_CASE("ARM and VFP instructions do what unicorn does") {
    std::set<InstructionHandler> reached;
    for (const u32 opcode : compare_rows(arm_rows(), false, 1500)) {
        reached.insert(arm_handlers[bits(opcode, 20, 8) << 4 | bits(opcode, 4, 4)]);
    }
    check_each_was_tried(arm_handlers, reached);
}

TEST_CASE("Thumb instructions do what unicorn does") {
    std::set<InstructionHandler> reached;
    for (const u32 opcode : compare_rows(thumb_rows(), true, 1500))
        reached.insert(thumb_handlers[opcode >> 6]);
    check_each_was_tried(thumb_handlers, reached);
}
