/*
 * Makes random but repeatable input for testing a processor: opcodes, register states and memory.
 * `random_opcode` fills in one row of the two pattern tables, `random_cpu` fills the registers of
 * every mode, and `random_memory` makes every address readable and writable. Values are drawn with
 * a strong lean towards edge cases, since evenly spread 32-bit numbers would hardly ever hit them.
 * All of it depends on the order of the draws, so adding, removing or moving one changes what a
 * given seed produces from there on.
 */
#include "support/random_instructions.h"

#include <bit>
#include <limits>

using namespace memory;
using namespace cpu;

namespace {

// clang-format off
constexpr InstructionRow arm[] = {
    {"data immediate",          "cccc 0010 xxxx pppp pppp xxxx xxxx xxxx"},
    {"data shifted",            "cccc 0000 xxxx pppp pppp xxxx xxx0 pppp"},
    {"data register-shifted",   "cccc 0000 xxxx rrrr rrrr rrrr 0xx1 rrrr"},
    {"compare immediate",       "cccc 0011 0xx1 pppp 0000 xxxx xxxx xxxx"},
    {"compare shifted",         "cccc 0001 0xx1 pppp 0000 xxxx xxx0 pppp"},
    {"compare register-shifted","cccc 0001 0xx1 rrrr 0000 rrrr 0xx1 rrrr"},
    {"ORR BIC immediate",       "cccc 0011 1x0x pppp pppp xxxx xxxx xxxx"},
    {"ORR BIC shifted",         "cccc 0001 1x0x pppp pppp xxxx xxx0 pppp"},
    {"ORR BIC register-shifted","cccc 0001 1x0x rrrr rrrr rrrr 0xx1 rrrr"},
    {"MOV MVN immediate",       "cccc 0011 1x1x 0000 pppp xxxx xxxx xxxx"},
    {"MOV MVN shifted",         "cccc 0001 1x1x 0000 pppp xxxx xxx0 pppp"},
    {"MOV MVN register-shifted","cccc 0001 1x1x 0000 rrrr rrrr 0xx1 rrrr"},
    {"shift field 0",           "cccc 0001 1x11 0000 rrrr 0000 0xx0 rrrr"},
    {"MUL",                     "cccc 0000 000x rrrr 0000 rrrr 1001 rrrr"},
    {"MLA",                     "cccc 0000 001x rrrr rrrr rrrr 1001 rrrr"},
    {"UMAAL",                   "cccc 0000 0100 rrrr rrrr rrrr 1001 rrrr"},
    {"multiply long",           "cccc 0000 1xxx rrrr rrrr rrrr 1001 rrrr"},
    {"SMLAxy SMLALxy",          "cccc 0001 0x00 rrrr rrrr rrrr 1xx0 rrrr"},
    {"SMLAWy",                  "cccc 0001 0010 rrrr rrrr rrrr 1x00 rrrr"},
    {"SMULWy",                  "cccc 0001 0010 rrrr 0000 rrrr 1x10 rrrr"},
    {"SMULxy",                  "cccc 0001 0110 rrrr 0000 rrrr 1xx0 rrrr"},
    {"QADD QSUB",               "cccc 0001 0xx0 rrrr rrrr 0000 0101 rrrr"},
    {"CLZ",                     "cccc 0001 0110 1111 rrrr 1111 0001 rrrr"},
    {"MRS",                     "cccc 0001 0x00 1111 rrrr 0000 0000 0000"},
    {"MSR register",            "cccc 0001 0x10 xxxx 1111 0000 0000 rrrr"},
    {"MSR immediate",           "cccc 0011 0x10 xxx1 1111 xxxx xxxx xxxx"},
    {"MSR mode",                "cccc 0011 0x10 0001 1111 0000 xx01 xxxx"},
    {"NOP",                     "cccc 0011 0010 0000 1111 0000 0000 0000"},
    {"CPS masks",               "1111 0001 0000 1x00 0000 000x xx00 0000"},
    {"CPS mode",                "1111 0001 0000 0010 0000 0000 0001 xxxx"},
    {"B BL",                    "cccc 101x xxxx xxxx xxxx xxxx xxxx xxxx"},
    {"BLX immediate",           "1111 101x xxxx xxxx xxxx xxxx xxxx xxxx"},
    {"BX",                      "cccc 0001 0010 1111 1111 1111 0001 pppp"},
    {"BLX register",            "cccc 0001 0010 1111 1111 1111 0011 rrrr"},
    {"SVC",                     "cccc 1111 xxxx xxxx xxxx xxxx xxxx xxxx"},
    {"BKPT",                    "1110 0001 0010 xxxx xxxx xxxx 0111 xxxx"},
    {"UDF",                     "cccc 0111 1111 xxxx xxxx xxxx 1111 xxxx"},
    {"PLD",                     "1111 0101 x101 pppp 1111 xxxx xxxx xxxx"},
    {"LDR STR immediate",       "cccc 010x xxxx rrrr rrrr xxxx xxxx xxxx"},
    {"LDR STR register",        "cccc 011x xxxx rrrr rrrr xxxx xxx0 rrrr"},
    {"LDR literal",             "cccc 0101 xx01 1111 rrrr xxxx xxxx xxxx"},
    {"LDR pc",                  "cccc 010x x001 pppp 1111 xxxx xxxx xx00"},
    {"halfword immediate",      "cccc 000x x1xx rrrr rrrr xxxx 1011 xxxx"},
    {"halfword register",       "cccc 000x x0xx rrrr rrrr 0000 1011 rrrr"},
    {"signed load immediate",   "cccc 000x x1x1 rrrr rrrr xxxx 11x1 xxxx"},
    {"signed load register",    "cccc 000x x0x1 rrrr rrrr 0000 11x1 rrrr"},
    {"LDRD STRD immediate",     "cccc 000x x1x0 rrrr xxx0 xxxx 11x1 xxxx"},
    {"LDRD STRD register",      "cccc 000x x0x0 rrrr xxx0 0000 11x1 rrrr"},
    {"LDM",                     "cccc 100x x0x1 rrrr xxxx xxxx xxxx xxxx"},
    {"STM",                     "cccc 100x x0x0 rrrr 0xxx xxxx xxxx xxxx"},
    {"LDM STM user registers",  "cccc 100x x10x rrrr 0xxx xxxx xxxx xxxx"},
    {"LDM exception return",    "cccc 100x x1x1 rrrr 1xxx xxxx xxxx xxxx"},
    {"SWP",                     "cccc 0001 0x00 rrrr rrrr 0000 1001 rrrr"},
    {"LDREX LDREXB",            "cccc 0001 1x01 rrrr rrrr 1111 1001 1111"},
    {"LDREXD LDREXH",           "cccc 0001 1x11 rrrr xxx0 1111 1001 1111"},
    {"STREX",                   "cccc 0001 1xx0 rrrr rrrr 1111 1001 xxx0"},
    {"CLREX",                   "1111 0101 0111 1111 1111 0000 0001 1111"},
    {"parallel add subtract",   "cccc 0110 0xxx rrrr rrrr 1111 xxx1 rrrr"},
    {"PKH",                     "cccc 0110 1000 rrrr rrrr xxxx xx01 rrrr"},
    {"SSAT USAT",               "cccc 0110 1x1x xxxx rrrr xxxx xx01 rrrr"},
    {"SSAT16 USAT16",           "cccc 0110 1x10 xxxx rrrr 1111 0011 rrrr"},
    {"extend",                  "cccc 0110 1xxx pppp rrrr xx00 0111 rrrr"},
    {"SEL",                     "cccc 0110 1000 rrrr rrrr 1111 1011 rrrr"},
    {"REV REV16",               "cccc 0110 1011 1111 rrrr 1111 x011 rrrr"},
    {"REVSH",                   "cccc 0110 1111 1111 rrrr 1111 1011 rrrr"},
    {"SMLAD SMLSD",             "cccc 0111 0000 rrrr pppp rrrr 0xx1 rrrr"},
    {"SMLALD SMLSLD",           "cccc 0111 0100 rrrr rrrr rrrr 0xx1 rrrr"},
    {"SMMLA SMMUL",             "cccc 0111 0101 rrrr pppp rrrr 00x1 rrrr"},
    {"SMMLS",                   "cccc 0111 0101 rrrr rrrr rrrr 11x1 rrrr"},
    {"USAD8",                   "cccc 0111 1000 rrrr pppp rrrr 0001 rrrr"},
    {"thread id",               "cccc 1110 000x 1101 rrrr 1111 01x1 0000"},
    {"VFP arithmetic single",   "cccc 1110 0xxx xxxx xxxx 1010 xxx0 xxxx"},
    {"VFP arithmetic double",   "cccc 1110 00xx xxxx xxxx 1011 0x00 xxxx"},
    {"VDIV single",             "cccc 1110 1x00 xxxx xxxx 1010 x0x0 xxxx"},
    {"VDIV double",             "cccc 1110 1000 xxxx xxxx 1011 0000 xxxx"},
    {"VFP unary single",        "cccc 1110 1x11 000x xxxx 1010 x1x0 xxxx"},
    {"VFP unary double",        "cccc 1110 1011 000x xxxx 1011 x100 xxxx"},
    {"VCMP single",             "cccc 1110 1x11 0100 xxxx 1010 x1x0 xxxx"},
    {"VCMP double",             "cccc 1110 1011 0100 xxxx 1011 x100 xxxx"},
    {"VCMP zero",               "cccc 1110 1011 0101 xxxx 101x x100 0000"},
    {"VCVT to double",          "cccc 1110 1011 0111 xxxx 1010 11x0 xxxx"},
    {"VCVT to single",          "cccc 1110 1x11 0111 xxxx 1011 1100 xxxx"},
    {"VCVT from integer",       "cccc 1110 1011 1000 xxxx 101x x1x0 xxxx"},
    {"VCVT to integer",         "cccc 1110 1x11 110x xxxx 101x x100 xxxx"},
    {"VMOV core single",        "cccc 1110 000x xxxx rrrr 1010 x001 0000"},
    {"VMOV core half a double", "cccc 1110 00xx xxxx rrrr 1011 0001 0000"},
    {"VMOV core two singles",   "cccc 1100 010x rrrr rrrr 1010 00x1 rrrr"},
    {"VMOV core double",        "cccc 1100 010x rrrr rrrr 1011 0001 xxxx"},
    {"VMRS",                    "cccc 1110 1111 0001 pppp 1010 0001 0000"},
    {"VMSR",                    "cccc 1110 1110 0001 rrrr 1010 0001 0000"},
    {"VLDR VSTR single",        "cccc 1101 xx0x rrrr xxxx 1010 xxxx xxxx"},
    {"VLDR VSTR double",        "cccc 1101 x00x rrrr xxxx 1011 xxxx xxxx"},
    {"VLDR literal",            "cccc 1101 x001 1111 xxxx 101x xxxx xxxx"},
    {"VLDM VSTM single",        "cccc 1100 1xxx rrrr xxxx 1010 0000 xxxx"},
    {"VLDM VSTM double",        "cccc 1100 10xx rrrr xxxx 1011 0000 xxxx"},
    {"VLDM VSTM downwards",     "cccc 1101 001x rrrr xxxx 101x 0000 xxxx"},
};

// These patterns have 16 digits. Spaces are only for the eye and may stand anywhere except inside
// a group of four field letters, as in the rows for BX and BLX, where a register field does not
// start at a multiple of four bits.
constexpr InstructionRow thumb[] = {
    {"shift, add, subtract",    "000x xxxx xxxx xxxx"},
    {"shift field 0",           "000x x000 00xx xxxx"},
    {"immediate",               "001x xxxx xxxx xxxx"},
    {"register ALU",            "0100 00xx xxxx xxxx"},
    {"ADD CMP high",            "0100 010x xxxx xxxx"},
    {"MOV high",                "0100 0110 xxxx xxxx"},
    {"BX",                      "0100 0111 0 pppp 000"},
    {"BLX register",            "0100 0111 1 rrrr 000"},
    {"LDR literal",             "0100 1xxx xxxx xxxx"},
    {"register offset",         "0101 xxxx xxxx xxxx"},
    {"immediate offset",        "011x xxxx xxxx xxxx"},
    {"halfword, sp-relative",   "100x xxxx xxxx xxxx"},
    {"address generation",      "1010 xxxx xxxx xxxx"},
    {"adjust sp, extend",       "1011 00x0 xxxx xxxx"},
    {"PUSH POP",                "1011 x10x xxxx xxxx"},
    {"reverse",                 "1011 1010 xxxx xxxx"},
    {"BKPT",                    "1011 1110 xxxx xxxx"},
    {"NOP",                     "1011 1111 0000 0000"},
    {"LDMIA STMIA",             "1100 xxxx xxxx xxxx"},
    {"B conditional, SVC",      "1101 xxxx xxxx xxxx"},
    {"B",                       "1110 0xxx xxxx xxxx"},
    {"BLX second half",         "1110 1xxx xxxx xxx0"},
    {"BL halves",               "1111 xxxx xxxx xxxx"},
};
// clang-format on

constexpr Mode modes[] = {Mode::User,  Mode::Fiq,       Mode::Irq,   Mode::Supervisor,
                          Mode::Abort, Mode::Undefined, Mode::System};

// Takes exactly one number from the generator and keeps its low 32 bits. The remainders taken from
// it elsewhere are slightly uneven, which does no harm to tests that only need variety.
u32 any(Random& random) {
    return static_cast<u32>(random());
}

template <class T, size_t count> T one_of(Random& random, const T (&choices)[count]) {
    return choices[any(random) % count];
}

// A `c` is a condition: three times in four it is 14, so that a good share of instructions is
// carried out and not skipped, and otherwise anything from 0 to 14. The value 15 is kept out
// because it marks the unconditional instructions. Only `p` may name register 15, the program
// counter; the remaining letter, `r`, stops at 14.
u32 random_field(Random& random, char letter) {
    constexpr u32 always = 14;
    if (letter == 'c' && any(random) % 4 != 0) return always;
    return any(random) % (letter == 'p' ? 16 : 15);
}

/// Halves and quarters show how ties are rounded.
template <class F> F random_float(Random& random) {
    using Limits = std::numeric_limits<F>;
    // The values around 2 to the power of 31 and 32 lie at the limits of conversions to signed and
    // unsigned integers. The last two are exact as f64; as f32 they round up to the powers
    // themselves, because neighbouring floats are too far apart there.
    constexpr F edges[] = {0,
                           1,
                           Limits::infinity(),
                           Limits::quiet_NaN(),
                           Limits::max(),
                           Limits::min(),
                           Limits::denorm_min(),
                           F(0x1p31),
                           F(0x1p32),
                           F(0x1p31 - 0.5),
                           F(0x1p32 - 0.5)};
    // Kind 0 takes an edge, kind 1 a quarter step from 0 to 15.75, and kinds 2 and 3 a quotient
    // with a divisor from 1 to 1000, never 0. The sign is drawn last and applies to edges too, so
    // -0 and negative infinity also occur.
    const u32 kind = any(random) % 4;
    const F whole = static_cast<F>(any(random));
    const F magnitude = kind == 0   ? one_of(random, edges)
                        : kind == 1 ? static_cast<F>(any(random) % 64) / 4
                                    : whole / static_cast<F>(any(random) % 1000 + 1);
    return any(random) % 2 == 0 ? magnitude : -magnitude;
}

// Two neighbouring single registers share their bits with one double register. Two draws in five
// therefore make a sensible double, two make a pair of sensible singles, and one makes plain words
// that may be anything in either reading.
std::array<u32, 2> random_vfp_pair(Random& random) {
    using Pair = std::array<u32, 2>;
    switch (any(random) % 5) {
    case 0: return {random_word(random), random_word(random)};
    case 1:
    case 2: return std::bit_cast<Pair>(random_float<f64>(random));
    default: return std::bit_cast<Pair>(std::array{random_float<f32>(random), random_float<f32>(random)});
    }
}

// Half of the draws leave everything but the condition flags at zero, so that ordinary scalar
// arithmetic is tested most often. The length field holds one less than the number of elements:
// case 1 asks for vectors of 1 to 4, case 2 for 1 or 2.
u32 random_fpscr(Random& random) {
    const u32 flags = any(random) & 0xF0000000;
    switch (any(random) % 8) {
    case 0: return flags | any(random) % 4 << 22;              // a rounding mode
    case 1: return flags | any(random) % 4 << 16;              // a vector
    case 2: return flags | 0b11 << 20 | any(random) % 2 << 16; // every second register
    default: return flags;
    }
}

/// E stays clear: memory is little-endian whatever it says.
Psr random_psr(Random& random) {
    Psr psr = unpack_psr(any(random));
    psr.e = false;
    // Replaces the random mode bits, since many of their patterns name no mode at all.
    psr.mode = one_of(random, modes);
    return psr;
}

} // namespace

std::span<const InstructionRow> arm_rows() {
    return arm;
}

std::span<const InstructionRow> thumb_rows() {
    return thumb;
}

// Builds the opcode from its highest bit down, one digit or one field at a time. For "0100 0111 0
// pppp 000" with 15 drawn for the field, the bits are 0100 0111 0111 1000, or 0x4778. A row of 16
// digits leaves the upper half zero.
u32 random_opcode(Random& random, const InstructionRow& row) {
    u32 opcode = 0;
    for (size_t i = 0; i < row.pattern.size(); ++i) {
        const char letter = row.pattern[i];
        if (letter == '0' || letter == '1' || letter == 'x') {
            opcode = opcode << 1 | (letter == 'x' ? any(random) % 2 : letter == '1');
        } else if (letter != ' ') {
            opcode = opcode << 4 | random_field(random, letter);
            // A field is drawn once for its four letters. The other three are skipped here, and
            // the loop's own step moves past the first.
            i += 3;
        }
    }
    return opcode;
}

// One draw in six takes a listed edge, such as the shift counts around 32 or the signed limits.
// Others join two edge halfwords for packed arithmetic, stay below 40, or clear the low three bits
// to give an address aligned for doublewords. The remaining third is left as drawn.
u32 random_word(Random& random) {
    constexpr u32 words[] = {0, 1, 31, 32, 33, 0x100, 0xFFE, 0x40000000, 0x7FFFFFFF, 0x80000000, 0xFFFFFFFF};
    constexpr u32 halves[] = {0, 1, 0x7F80, 0x807F, 0x7FFF, 0x8000, 0xFFFF};
    switch (any(random) % 6) {
    case 0: return one_of(random, words);
    case 1: {
        // Drawn in a statement of its own, because C++ does not say which side of `|` is evaluated
        // first, and a seed should give the same word with every compiler.
        const u32 high = one_of(random, halves);
        return high << 16 | one_of(random, halves);
    }
    case 2: return any(random) % 40;
    case 3: return any(random) & ~7u;
    default: return any(random);
    }
}

Cpu random_cpu(Random& random, bool is_thumb) {
    Cpu cpu;
    // Some registers exist once per mode, and the switch brings those of `mode` into `r` before
    // they are written. Registers that modes share are simply overwritten, so they keep the values
    // of the last round. The loop stops short of the program counter.
    for (const Mode mode : modes) {
        switch_mode(cpu, mode);
        for (u32 index = 0; index < reg_pc; ++index) cpu.r[index] = random_word(random);
        cpu.spsr = random_psr(random);
    }
    const Psr cpsr = random_psr(random);
    // The switch comes before the assignment, while `cpsr` still names the mode being left.
    // Assigning first would hide which mode the current registers belong to.
    switch_mode(cpu, cpsr.mode);
    cpu.cpsr = cpsr;
    // The caller decides this bit, as it has to match the table that the opcode came from.
    cpu.cpsr.thumb = is_thumb;

    // Steps by two so that each pair starts at an even index, where a double register starts.
    for (size_t index = 0; index < cpu.vfp.size(); index += 2) {
        const auto [low, high] = random_vfp_pair(random);
        cpu.vfp[index] = low;
        cpu.vfp[index + 1] = high;
    }
    cpu.fpscr = random_fpscr(random);
    cpu.tpidrurw = any(random);
    cpu.tpidruro = any(random);
    return cpu;
}

// The same seed gives the same bytes. Only the first `random_memory_size` bytes of FCRAM are
// filled, and the whole address space is mapped onto them again and again, so a load or store
// finds memory wherever a random register points. Addresses that lie `random_memory_size` apart
// are the same byte, and a store through one shows through the other.
Memory random_memory(u32 seed) {
    Memory memory;
    Random random(seed);
    for (u8& byte : memory.physical.fcram.span().first(random_memory_size)) byte = static_cast<u8>(random());

    // Needs 64 bits, and so does the loop's counter: 2 to the power of 32 does not fit into a
    // `u32`, and a 32-bit address would wrap to 0 and never reach the end.
    constexpr u64 address_space = u64{1} << 32;
    for (u64 address = 0; address < address_space; address += random_memory_size) {
        // Cuts the last piece short when the size does not divide the address space evenly.
        const u64 size = std::min<u64>(random_memory_size, address_space - address);
        memory.map_physical(static_cast<u32>(address), fcram_base, static_cast<u32>(size),
                            permission::read_write, MemoryState::Private);
    }
    return memory;
}
