// The VFP where unicorn is no guide: strides, flushing, wrapping lists and the NaN trace.
#include <bit>
#include <limits>

#include <doctest/doctest.h>

#include "cpu/machine.h"
#include "support/log_capture.h"

namespace {

constexpr u32 flush_to_zero = 1u << 24;
// The length field holds the number of elements minus one, so 1 means two. For the stride, 0b11
// means two and 0 means one.
constexpr u32 two_elements = 1u << 16;
constexpr u32 stride_of_two = 0b11u << 20;

u32 word_of(f32 value) {
    return std::bit_cast<u32>(value);
}

} // namespace

// Single registers wrap in banks of eight: s14 plus a stride of two would be s16 and becomes s8.
// Double registers wrap in banks of four, so d11 is followed by d9, while the source goes from d12
// to d14. A destination in the first bank makes the operation scalar.
TEST_CASE("short vectors wrap within their bank") {
    Machine machine;
    auto& s = machine.cpu.vfp;
    for (u32 index = 0; index < s.size(); ++index) s[index] = word_of(static_cast<f32>(index));
    auto expected = s;

    machine.cpu.fpscr = two_elements | stride_of_two;
    machine.arm(0xEE277A07); // vmul.f32 s14, s14, s14
    expected[14] = word_of(196);
    expected[8] = word_of(64);
    machine.arm(0xEE381A08); // vadd.f32 s2, s16, s16, which is scalar
    expected[2] = word_of(32);
    machine.arm(0xEEB0BB4C); // vmov.f64 d11, d12
    // Each double is a pair of words: d11 is s22 and s23, d9 is s18 and s19.
    for (const auto& [to, from] : {std::pair{22, 24}, {23, 25}, {18, 28}, {19, 29}})
        expected[to] = expected[from];
    CHECK(s == expected);
}

// A denormal operand keeps its value: 2^-149 times 2^100 gives 2^-49. A product of about -1e-40
// becomes minus zero. With rounding upwards 1 + 1e-10 is still 1, because arithmetic rounds to
// nearest, but 2.25 converts to 3. Invalid operations give the positive default NaN.
TEST_CASE("only results are flushed to zero, and only conversions obey the rounding mode") {
    struct Case {
        const char* text;
        u32 opcode;
        u32 fpscr;
        u32 s1;
        u32 s2;
        u32 s0_after;
    };
    constexpr u32 round_up = 1u << 22;
    // clang-format off
    const Case cases[] = {
        {"vmul",                0xEE200A81, flush_to_zero, word_of(-1e-20f), word_of(1e-20f),   0x80000000},
        {"vmul of a denormal",  0xEE200A81, flush_to_zero, 1,                word_of(0x1p100f), word_of(0x1p-49f)},
        {"vneg of a denormal",  0xEEB10A60, flush_to_zero, 1,                0,                 0x80000001},
        {"vadd",                0xEE300A81, round_up,      word_of(1),       word_of(1e-10f),   word_of(1)},
        {"vcvtr.s32",           0xEEBD0A60, round_up,      word_of(2.25f),   0,                 3},
        {"vcvtr.s32 of a tie",  0xEEBD0A60, 0,             word_of(2.5f),    0,                 2},
        {"vsqrt below zero",    0xEEB10AE0, 0,             word_of(-4),      0,                 0x7FC00000},
        {"vdiv of zeros",       0xEE800A81, 0,             0,                0,                 0x7FC00000},
    };
    // clang-format on
    for (const Case& example : cases) {
        INFO(std::string(example.text));
        Machine machine;
        machine.cpu.fpscr = example.fpscr;
        machine.cpu.vfp[1] = example.s1;
        machine.cpu.vfp[2] = example.s2;
        machine.arm(example.opcode);
        CHECK(machine.cpu.vfp[0] == example.s0_after);
        // No exception flags are recorded, not even for the invalid operations.
        CHECK(machine.cpu.fpscr == example.fpscr);
    }
}

// The list that starts at s31 goes on at s0 and moves r0 by 8. The empty one loads d1 from there
// but adds its count of zero to r0, which stays at data + 8.
TEST_CASE("register lists wrap, and an empty one moves one register") {
    Machine machine{Machine::data};
    const auto& s = machine.cpu.vfp;
    machine.arm(0xECF0FA02); // vldmia r0!, {s31, s0}
    machine.arm(0xECB01B00); // vldmia r0!, {} from d1
    CHECK(std::array{s[31], s[0], s[1], s[2], s[3], s[4]} ==
          std::array{machine.word(0), machine.word(1), 0u, machine.word(2), machine.word(3), 0u});
    CHECK(machine.cpu.r[0] == Machine::data + 8);
}

TEST_CASE("a NaN is traced where it is born") {
    Machine machine;
    const LogCapture log(base::LogLevel::trace);
    // Infinity times zero makes the first NaN. It lands in s0, which the repeated VMLA reads as
    // its addend, so the second result adds no message. The square root has a number as its
    // operand and is logged again.
    machine.cpu.vfp = {word_of(1.5f), word_of(std::numeric_limits<f32>::infinity()), 0, word_of(-0.1f)};
    machine.arm(0xEE000A81); // vmla.f32 s0, s1, s2
    machine.arm(0xEE000A81); // again, which only hands the NaN on
    machine.arm(0xEEB10AE1); // vsqrt.f32 s0, s3
    CHECK(log.messages() ==
          std::vector<std::string>{
              "NaN from MultiplyAccumulate at 0x00100000 (0xEE000A81): operands [inf, 0.0, 1.5], "
              "fpscr 0x00000000, lr 0x00000000",
              "NaN from VSQRT of -0.1 at 0x00100000, lr 0x00000000",
          });
}
