// Fetching and bursts, and that no opcode at all can harm the host.
#include <doctest/doctest.h>

#include "cpu/machine.h"
#include "support/random_instructions.h"

using namespace memory;
using namespace cpu;

// The interpreters are called directly, without a fetch, so r15 moves just when an instruction
// branches. Registers are compared, memory is not.
TEST_CASE("any opcode completes, or raises an event and changes nothing") {
    Memory memory = random_memory(1);
    Random random(1);
    for (u32 i = 0; i < 150'000; ++i) {
        // The first 65536 rounds go through each 16-bit Thumb opcode once; the other 84464 take
        // random ARM opcodes.
        const bool thumb = i <= 0xFFFF;
        const u32 opcode = thumb ? i : static_cast<u32>(random());
        Cpu cpu = random_cpu(random, thumb);
        const CpuRegisters before = cpu;
        // If an interpreter left this untouched, the opcode would count as undefined and have to
        // leave the registers as they were.
        StepEvent event{StepKind::Undefined};
        if (thumb) {
            interpret_thumb(event, cpu, memory, static_cast<u16>(opcode));
        } else {
            interpret_arm(event, cpu, memory, opcode);
        }

        const bool is_skipped = event.kind == StepKind::Undefined || event.kind == StepKind::Breakpoint;
        // After a branch, r15 has to be aligned for the new state. Otherwise both r15 and T have
        // to be unchanged.
        const bool pc_is_sound = cpu.branched ? cpu.r[reg_pc] % (cpu.cpsr.thumb ? 2 : 4) == 0
                                              : cpu.r[reg_pc] == before.r[reg_pc] && cpu.cpsr.thumb == thumb;
        if (!pc_is_sound || (is_skipped && (cpu.branched || before != cpu))) FAIL("opcode ", opcode);
    }
}

// Both memories come from the same seed and are kept through all rounds, so a wrong store can also
// surface in a later round or in the final comparison.
TEST_CASE("a burst through random code does what single steps do") {
    Memory stepped_memory = random_memory(2);
    Memory burst_memory = random_memory(2);
    Random random(2);
    for (u32 i = 0; i < 3000; ++i) {
        Cpu stepped = random_cpu(random, i % 2 == 0);
        stepped.r[reg_pc] = random_word(random);
        Cpu burst = stepped;

        InstructionTrail trail;
        // The callback grants at least one step whatever the address, and the limit of i % 50
        // includes zero, where nothing may run.
        const u32 reach = 1 + i % max_stretch_length;
        const BurstResult result = run_burst(burst, burst_memory, trail, i % 50, [&](u32) { return reach; });

        InstructionTrail expected;
        StepEvent event;
        while (!event && expected.count < i % 50) {
            // A trail entry is the address with T in bit 0. It is noted before the step, so an
            // instruction that raises an event is counted too.
            expected.note(stepped.r[reg_pc] | u32{stepped.cpsr.thumb});
            event = step_instruction(stepped, stepped_memory);
        }
        REQUIRE(trail.entries == expected.entries);
        REQUIRE(result.steps == expected.count);
        REQUIRE(result.event == event);
        REQUIRE(burst.cycles == stepped.cycles);
        REQUIRE(static_cast<const CpuRegisters&>(burst) == stepped);
    }
    CHECK(std::memcmp(burst_memory.physical.fcram.data(), stepped_memory.physical.fcram.data(),
                      random_memory_size) == 0);
}

TEST_CASE("where a burst ends") {
    // The page of code is all zeros, which is an AND whose condition fails.
    Machine machine;
    Cpu& cpu = machine.cpu;
    cpu.r[reg_pc] = Machine::code;
    InstructionTrail trail;

    SUBCASE("before the instruction that the caller refuses") {
        // In ARM state the key is the plain address. Twelve bytes remain at the start, enough for
        // three instructions, and none remain at code + 12.
        const auto reach = [](u32 key) { return steps_within(key, Machine::code + 12 - key); };
        CHECK(run_burst(cpu, machine.memory, trail, 100, reach).steps == 3);
        CHECK(cpu.r[reg_pc] == Machine::code + 12);
    }
    SUBCASE("before an unmapped page, but not at a watched one") {
        SUBCASE("watched") {
            add_watch_range(machine.memory, WatchSet::reads, Machine::code, 4);
        }
        SUBCASE("plain") {}
        cpu.r[reg_pc] += 4;
        // Starting at the second word leaves page_size / 4 - 1 instructions. The burst has to stop
        // without trying to fetch from the next page, hence the count of zero below.
        CHECK(run_burst(cpu, machine.memory, trail, 5000, anywhere).steps == page_size / 4 - 1);
        CHECK(cpu.r[reg_pc] == Machine::code + page_size);
        CHECK(machine.memory.unmapped_accesses.total == 0);
    }
}
