// What the comparison with unicorn cannot show: this system's own rules, events and messages.
#include <doctest/doctest.h>

#include "cpu/machine.h"
#include "support/log_capture.h"

using namespace cpu;

namespace {

constexpr u32 code = Machine::code;
constexpr u32 data = Machine::data;
constexpr auto data_word = Machine::data_word;

// Registers that a case does not list are not compared. The T bit is compared in each case, so a
// Thumb case that stays in Thumb state has to set thumb_after.
struct RegisterCase {
    const char* text;
    u32 opcode;
    /// r0 and r1 before; lr is `data + 1`.
    u32 r0;
    u32 r1;
    std::vector<std::pair<u32, u32>> registers_after;
    bool thumb_after = false;
};

// An empty StepEvent means that the instruction completed without an event. Since lr is odd, a
// branch through it enters Thumb state at `data`.
void check_registers(const RegisterCase& example, bool thumb) {
    INFO(std::string(example.text));
    Machine machine{example.r0, example.r1};
    machine.cpu.r[reg_lr] = data + 1;
    CHECK((thumb ? machine.thumb(static_cast<u16>(example.opcode)) : machine.arm(example.opcode)) ==
          StepEvent{});
    for (const auto& [index, value] : example.registers_after) CHECK(machine.cpu.r[index] == value);
    CHECK(machine.cpu.cpsr.thumb == example.thumb_after);
}

} // namespace

// A register-controlled shift makes r15 read as code + 12 instead of code + 8. A loaded value wins
// over the written-back base. An empty LDM loads r15 alone yet moves the base by 64; the word
// 0xD0000003 is odd, so execution goes on in Thumb state at 0xD0000002.
TEST_CASE("ARM forms that the architecture leaves open have one meaning") {
    // LDRH and LDRD into r15 clear the two low bits and stay in ARM state, so 0xD0000103 becomes
    // 0xD0000100.
    const u32 loaded_pc = data_word(1) & ~3u;
    // clang-format off
    const RegisterCase cases[] = {
        {"add r0, pc, pc, lsl r1",  0xE08F011F, 0, 0,           {{0, 2 * (code + 12)}}},
        {"mov pc, r0",              0xE1A0F000, data + 3, 0,    {{reg_pc, data}}},
        {"bx r0",                   0xE12FFF10, data + 2, 0,    {{reg_pc, data}}},
        {"blx lr",                  0xE12FFF3E, 0, 0,           {{reg_pc, data}, {reg_lr, code + 4}}, true},
        {"ldr r1, [r1], #4",        0xE4911004, 0, data,        {{1, data_word(0)}}},
        {"ldrh pc, [r0]",           0xE1D0F0B0, data + 4, 0,    {{reg_pc, loaded_pc & 0xFFFF}}},
        {"ldrd r0, r1, [r0], #8",   0xE0C000D8, data, 0,        {{0, data_word(0)}, {1, data_word(1)}}},
        {"ldrd lr, pc, [r0]",       0xE1C0E0D0, data, 0,        {{reg_lr, data_word(0)}, {reg_pc, loaded_pc}}},
        {"ldrd r1, r2, [r0]",       0xE1C010D0, data, 0,        {{1, data_word(0)}, {2, data_word(1)}}},
        {"ldmia r0!, {r0, r1}",     0xE8B00003, data, 0,        {{0, data_word(0)}, {1, data_word(1)}}},
        {"ldmia r0!, {}",           0xE8B00000, data, 0,        {{0, data + 64}, {reg_pc, data_word(0) - 1}}, true},
        {"ldrex r1, [r0]",          0xE1901F9F, data + 3, 0,    {{1, data_word(1) << 8 | 0xD0}}},
        {"rbit r0, r1",             0xE6FF0F31, 0, 0x80000006,  {{0, 0x60000001}}},
        {"vmrs r0, fpsid",          0xEEF00A10, 1, 0,           {{0, 0x41000000}}},
        {"vmrs r0, mvfr0",          0xEEF70A10, 1, 0,           {{0, 0}}},
        {"vmrs r0, fpexc",          0xEEF80A10, 1, 0,           {{0, 0x40000000}}},
        {"main id",                 0xEE100F10, 1, 0,           {{0, 0x410FB024}}},
        {"cache type",              0xEE100F30, 1, 0,           {{0, 0x0F0D2112}}},
        {"control",                 0xEE110F10, 1, 0,           {{0, 0x00052078}}},
        {"wfi",                     0xE320F003, 0, 0,           {{reg_pc, code + 4}}},
        {"setend be",               0xF1010200, 0, 0,           {{reg_pc, code + 4}}},
    };
    // clang-format on
    for (const RegisterCase& example : cases) check_registers(example, false);
}

// Return addresses have bit 0 set, hence code + 3. The second half of a long branch runs alone
// here and takes its base from lr: BL goes to data + 1 + 4, BLX to data + 1 + 6 rounded down to a
// word. Unlike in ARM state, an empty LDMIA does not load r15.
TEST_CASE("Thumb forms that the architecture leaves open have one meaning") {
    // clang-format off
    const RegisterCase cases[] = {
        {"blx lr",          0x47F0, 0, 0,    {{reg_pc, data}, {reg_lr, code + 3}}, true},
        {"bl, second half", 0xF802, 0, 0,    {{reg_pc, data + 4}, {reg_lr, code + 3}}, true},
        {"blx, second half",0xE803, 0, 0,    {{reg_pc, data + 4}, {reg_lr, code + 3}}},
        {"stmia r0!, {}",   0xC000, data, 0, {{0, data + 64}}, true},
        {"ldmia r0!, {}",   0xC800, data, 0, {{0, data + 64}, {reg_pc, code + 2}}, true},
        {"push {}",         0xB400, 0, 0,    {{reg_sp, 0}}, true},
        {"cpsie i",         0xB662, 0, 0,    {{reg_pc, code + 2}}, true},
        {"wfi",             0xBF30, 0, 0,    {{reg_pc, code + 2}}, true},
    };
    // clang-format on
    for (const RegisterCase& example : cases) check_registers(example, true);
}

// STR and STM store r15 as code + 12, but STRH stores the low half of code + 8 and leaves the
// upper half of the word alone. STM with writeback stores the old base if it is the first register
// in the list, otherwise the new one.
TEST_CASE("stores of r15 and of their own base") {
    struct Case {
        const char* text;
        u32 opcode;
        u32 word_index;
        u32 stored;
        u32 r1_after;
    };
    // This is word 16 of the data page. An empty STMDB moves the base down by 64 bytes and so
    // lands exactly on word 0.
    constexpr u32 base = data + 64;
    // clang-format off
    const Case cases[] = {
        {"str pc, [r1]",        0xE581F000, 16, code + 12,  base},
        {"strh pc, [r1]",       0xE1C1F0B0, 16, 0xD0000008, base},
        {"str r1, [r1], #4",    0xE4811004, 16, base,       base + 4},
        {"stmdb r1!, {}",       0xE9210000, 0,  code + 12,  data},
        {"stmia r1!, {r0, r1}", 0xE8A10003, 17, base + 8,   base + 8},
        {"stmia r1!, {r1, r2}", 0xE8A10006, 16, base,       base + 8},
    };
    // clang-format on
    for (const Case& example : cases) {
        INFO(std::string(example.text));
        Machine machine{0, base};
        machine.arm(example.opcode);
        CHECK(machine.word(example.word_index) == example.stored);
        CHECK(machine.cpu.r[1] == example.r1_after);
    }
}

TEST_CASE("events carry their number, or address and opcode") {
    Machine machine;
    CHECK(machine.arm(0xEF123456) == StepEvent{StepKind::Svc, 0x123456, 0});
    // After an SVC, r15 already points at the next instruction: 4 bytes on in ARM state, 2 in
    // Thumb.
    CHECK(machine.cpu.r[reg_pc] == code + 4);
    CHECK(machine.thumb(0xDF01) == StepEvent{StepKind::Svc, 1, 0});
    CHECK(machine.cpu.r[reg_pc] == code + 2);
    // A breakpoint reports its immediate, not the opcode: the fields 0xABC and 0xD join to 0xABCD.
    CHECK(machine.arm(0xE12ABC7D) == StepEvent{StepKind::Breakpoint, code, 0xABCD});
    CHECK(machine.thumb(0xBE05) == StepEvent{StepKind::Breakpoint, code, 5});

    // MOVW, MLS, BXJ, SRS, CDP p7, UDF, LDRD pc, LDREXD pc, STREXD pc, VMOV immediate
    for (const u32 opcode : {0xE3000001u, 0xE0600291u, 0xE12FFF20u, 0xF96D0513u, 0xEE000700u, 0xE7F000F0u,
                             0xE1C0F0D0u, 0xE1B0FF9Fu, 0xE1A01F9Fu, 0xEEB00A00u}) {
        CHECK(machine.arm(opcode) == StepEvent{StepKind::Undefined, code, opcode});
    }
    // UDF, CBZ, the fourth reversal
    for (const u16 opcode : {0xDE00, 0xB100, 0xBA80}) {
        CHECK(machine.thumb(opcode) == StepEvent{StepKind::Undefined, code, opcode});
    }
}

TEST_CASE("the monitor holds one exact address until CLREX or a store that succeeds") {
    Machine machine{data, 0, 0x55, data + 4};
    constexpr u32 ldrexb = 0xE1D01F9F;
    // STREX stores r2 at the address in the given register and puts its status in r1, 0 for
    // success and 1 for failure.
    const auto strex = [&](u32 base_register) {
        machine.arm(0xE1801F92 | base_register << 16);
        return machine.cpu.r[1];
    };
    machine.arm(ldrexb);
    // r3 holds data + 4, not the address that was loaded from. This failure writes nothing and
    // keeps the monitor, so the next store to r0 succeeds even though LDREXB read a byte and STREX
    // writes a word. That success clears the monitor, and the third store fails.
    CHECK(strex(3) == 1);
    CHECK(machine.word(1) == data_word(1));
    CHECK(strex(0) == 0);
    CHECK(machine.word(0) == 0x55);
    CHECK(strex(0) == 1);

    machine.arm(ldrexb);
    machine.arm(0xF57FF01F); // clrex
    CHECK(strex(0) == 1);
}

TEST_CASE("status registers and modes") {
    // doctest runs the test case anew for each subcase, so none sees registers that another one
    // changed.
    Machine machine{0xFFFFFFFF, data};
    Cpu& cpu = machine.cpu;
    SUBCASE("MSR never writes T, and only the flags in User mode") {
        machine.arm(0xE16FF000); // msr spsr_fsxc, r0
        CHECK(pack_psr(cpu.spsr) == 0xF80F03DF);
        machine.arm(0xF1020015); // cps to a number that names no mode
        CHECK(cpu.cpsr.mode == Mode::User);
        // This has to follow the switch to User mode: now N, Z, C, V and Q are written, while GE,
        // the interrupt masks and the mode keep their values.
        machine.arm(0xE12FF000); // msr cpsr_fsxc, r0
        CHECK(pack_psr(cpu.cpsr) == 0xF8000010);
    }
    SUBCASE("every operation with S and r15 returns from an exception, in System mode too") {
        cpu.spsr = unpack_psr(0x40000033);
        machine.arm(0xE291F003); // adds pc, r1, #3
        CHECK(pack_psr(cpu.cpsr) == 0x40000033);
        // The sum is data + 3. The restored T bit is set, so just bit 0 is cleared; ARM alignment
        // would have given `data`.
        CHECK(cpu.r[reg_pc] == data + 2);
    }
    SUBCASE("a return by LDM takes T from the address") {
        cpu.spsr = unpack_psr(0x80000012);
        machine.arm(0xE8D18000); // ldmia r1, {pc}^
        // The loaded word 0xD0000003 is odd, so T is set although the SPSR has it clear.
        CHECK(pack_psr(cpu.cpsr) == 0x80000032);
    }
    SUBCASE("a dual multiply overflows only as a whole") {
        // Each product of halves is 2^30, so their sum is 2^31. Adding r0, which is -1, gives
        // 0x7FFFFFFF, which fits, so Q stays clear. Without the addend the sum no longer fits, and
        // Q is set.
        cpu.r[1] = 0x80008000;
        machine.arm(0xE7020111); // smlad r2, r1, r1, r0
        CHECK(cpu.r[2] == 0x7FFFFFFF);
        CHECK_FALSE(cpu.cpsr.q);
        machine.arm(0xE702F111); // smuad r2, r1, r1
        CHECK(cpu.cpsr.q);
    }
}

TEST_CASE("coprocessors") {
    Machine machine{0x00101234};
    Cpu& cpu = machine.cpu;
    const LogCapture log(base::LogLevel::debug);
    constexpr u32 invalidate_line = 0xEE070F35;

    SUBCASE("cache maintenance is remembered within bounds") {
        machine.arm(invalidate_line);
        machine.arm(invalidate_line);
        machine.arm(0xEE070F9A); // a barrier
        // The address 0x00101234 is rounded down to its 32-byte line, and the repeated request
        // adds no second entry. The barrier leaves neither an entry nor a message.
        CHECK(cpu.icache_lines == std::vector<CodeRange>{{0x00101220, 32}});
        CHECK_FALSE(cpu.icache_flush);
        CHECK(log.messages().empty());
        // r0 is both the loop counter and the operand, so each pass names a new line. When there
        // are too many, one flush of everything replaces the list.
        for (cpu.r[0] = 0; cpu.r[0] < 4096 * 32; cpu.r[0] += 32) machine.arm(invalidate_line);
        CHECK(cpu.icache_flush);
        CHECK(cpu.icache_lines.empty());
    }
    SUBCASE("MRC to r15 sets the flags") {
        machine.arm(0xEE10FF10);
        // The main ID 0x410FB024 begins with the bits 0100, which sets Z alone.
        CHECK(bits(pack_psr(cpu.cpsr), 28, 4) == 0b0100);
    }
    SUBCASE("what does not exist is logged") {
        // The order matters: the CP15 write logs r0 as 0x00101234, so it has to come before the
        // CP15 read that leaves 0 there.
        for (const u32 opcode : {0xEE100E10u, 0xED900500u, 0xEE220F71u, 0xEE400B10u, 0xEE120F10u}) {
            CHECK(machine.arm(opcode) == StepEvent{});
        }
        CHECK(cpu.r[0] == 0);
        CHECK(log.messages() == std::vector<std::string>{
                                    "access to unimplemented coprocessor p14 at 0x00100000",
                                    "LDC/STC for p5 at 0x00100000",
                                    "CP15 write of unimplemented c2,c1,1,3 = 0x00101234",
                                    "unimplemented VFP register transfer 0xEE400B10 at 0x00100000",
                                    "CP15 read of unimplemented c2,c0,0,0",
                                });
    }
}

TEST_CASE("the register dump") {
    Cpu cpu;
    cpu.r[10] = 0xABC;
    cpu.r[reg_pc] = 0x104;
    cpu.cpsr = unpack_psr(0xA8000033);
    // The pc in the heading is four bytes below r15, as a Thumb instruction sees r15 four bytes
    // ahead of itself.
    CHECK(dump_registers(cpu) == "CPU state (pc=0x00000100):\n"
                                 "  r0 =0x00000000  r1 =0x00000000  r2 =0x00000000  r3 =0x00000000\n"
                                 "  r4 =0x00000000  r5 =0x00000000  r6 =0x00000000  r7 =0x00000000\n"
                                 "  r8 =0x00000000  r9 =0x00000000  r10=0x00000ABC  r11=0x00000000\n"
                                 "  r12=0x00000000  r13=0x00000000  r14=0x00000000  r15=0x00000104\n"
                                 "  cpsr=0xA8000033 [N-C-Q] mode=Supervisor Thumb");
}
