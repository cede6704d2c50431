/*
 * Decides which instructions a comparison of the interpreter with unicorn must leave out. The
 * lookup walks the table for the current instruction set and stops at the first row whose bit
 * pattern fits and whose predicate agrees; that row's text is the answer. Predicates judge
 * registers, status and memory as they stand before the instruction runs, so the lookup has to
 * come before either side executes it.
 */
#include "reference/unicorn_differences.h"

#include <bit>

#include "memory/memory.h"

using namespace cpu;

namespace {

struct Case {
    const Cpu& cpu;
    u32 op;
    memory::Memory& memory;

    u32 field(u32 low) const { return bits(op, low, 4); }
    u32 value(u32 low) const { return cpu.r[field(low)]; }
    bool is_unprivileged_bank() const { return cpu.cpsr.mode == Mode::User || cpu.cpsr.mode == Mode::System; }
    // With bit 24 clear the access is post-indexed and writes the base in any case; otherwise bit
    // 21 asks for it.
    bool writes_base() const { return !bit(op, 24) || bit(op, 21); }
    bool lists(u32 index) const { return bit(op, index); }
    // A destination in the first bank, s0 to s7 or d0 to d3, makes an operation scalar whatever
    // length FPSCR sets.
    bool is_vector() const { return bits(cpu.fpscr, 16, 3) != 0 && field(12) >= 4; }
    // Halving drops the lowest bit: r5 is in the pair from r4, since 5 / 2 == 4 / 2.
    bool pair_holds(u32 low) const { return field(low) / 2 == field(12) / 2; }
};

struct Difference {
    std::string_view why;
    u32 mask;
    u32 pattern;
    bool (*applies)(const Case&);
};

bool always(const Case&) {
    return true;
}

bool lacks_spsr(const Case& x) {
    return x.is_unprivileged_bank();
}

bool is_mode(u32 number) {
    return static_cast<u32>(mode_from_number(number)) == bits(number, 0, 5);
}

// Bit 22 selects the SPSR, where a control byte that would change T matters. For the CPSR, User
// mode is left out as soon as the bytes with GE or E are written, other modes only when the
// control byte names no mode.
bool status_write_differs(const Case& x) {
    const u32 value =
        bit(x.op, 25) ? std::rotr(bits(x.op, 0, 8), 2 * static_cast<int>(x.field(8))) : x.value(0);
    const bool writes_ge_or_e = bit(x.op, 18) || bit(x.op, 17);
    if (bit(x.op, 22)) return lacks_spsr(x) || (bit(x.op, 16) && bit(value, 5) != x.cpu.spsr.thumb);
    return x.cpu.cpsr.mode == Mode::User ? writes_ge_or_e : bit(x.op, 16) && !is_mode(value);
}

// r15 is the highest register, so its word is the last one in memory. LDMIA of three registers at
// 0x1000 finds it at 0x1000 + 12 - 4 = 0x1008, LDMDA at 0x1000 itself.
bool return_state_differs(const Case& x) {
    const u32 size = 4 * static_cast<u32>(std::popcount(bits(x.op, 0, 16)));
    const u32 last = x.value(16) + (bit(x.op, 23) ? size : 0) - (bit(x.op, 23) == bit(x.op, 24) ? 0 : 4);
    return bit(bus_read32(x.memory, last), 0) != x.cpu.spsr.thumb;
}

// Counts in single registers: a list of 4 from s30 gives 2 * 15 + 0 + 4 = 34 and passes the end at
// 32. With bit 24 set and bit 21 clear it is a single load or store, which has no list.
bool register_list_wraps(const Case& x) {
    const bool is_double = bit(x.op, 8);
    const u32 words = bits(x.op, 0, 8) & (is_double ? ~1u : ~0u);
    const bool is_list = !bit(x.op, 24) || bit(x.op, 21);
    return is_list && (words == 0 || 2 * x.field(12) + bit(x.op, 22) + words > 32);
}

bool pair_overlaps_address(const Case& x) {
    return (x.writes_base() && x.pair_holds(16)) || (!bit(x.op, 22) && x.pair_holds(0));
}

// The width is not looked at, so the rule for doubleword pairs holds for all stores: a status in
// r1 with a value in r0 is left out too.
bool status_overlaps_operands(const Case& x) {
    return x.field(12) == x.field(16) || x.pair_holds(0) || x.field(0) == reg_lr;
}

// Bit 7, which tells VCVT from VCVTR, is not in the mask, so both conversions to integers stay in
// the comparison.
bool rounds_by_mode(const Case& x) {
    const bool gives_integer = (x.op & 0x00BE0040) == 0x00BC0040;
    return bits(x.cpu.fpscr, 22, 2) != 0 && !gives_integer;
}

bool is_neither_subs_nor_movs(const Case& x) {
    return bits(x.op, 21, 4) != 2 && bits(x.op, 21, 4) != 13;
}

/// Unicorn looks for an overflow after each of the two additions, not in the whole sum.
bool products_overflow(const Case& x) {
    // Each product is then 0x40000000 and their sum 0x80000000, one too many for a signed word. An
    // accumulator of -1 brings the whole sum back into range.
    return x.value(0) == 0x80008000 && x.value(8) == 0x80008000;
}

// clang-format off
constexpr Difference arm_differences[] = {
    // The architecture leaves these open.
    {"exception return without an SPSR",    0x0C10F000, 0x0010F000, lacks_spsr},
    {"MRS without an SPSR",                 0x0FF000F0, 0x01400000, lacks_spsr},
    {"user registers in their own mode",    0x0E400000, 0x08400000, lacks_spsr},
    {"CPS to no mode",                      0xFFF20000, 0xF1020000, [](const Case& x) { return !is_mode(x.op); }},
    {"empty register list",                 0x0E00FFFF, 0x08000000, always},
    {"base in the list, written back",      0x0E200000, 0x08200000, [](const Case& x) { return x.lists(x.field(16)); }},
    {"r15 as a base that is written back",  0x0E4F0000, 0x040F0000, [](const Case& x) { return x.writes_base(); }},
    {"pair that holds its own address",     0x0E1000D0, 0x000000D0, pair_overlaps_address},
    {"pair with P clear and W set",         0x0F3000D0, 0x002000D0, always},
    {"pair from r14",                       0x0E10F0D0, 0x0000E0D0, always},
    {"exclusive pair from r14",             0x0FF0F0F0, 0x01B0E090, always},
    {"STREX status over an operand",        0x0F9000F0, 0x01800090, status_overlaps_operands},
    {"unaligned exclusive load",            0x0F9000F0, 0x01900090, [](const Case& x) { return x.value(16) % 8 != 0; }},
    {"unaligned SWP",                       0x0FF000F0, 0x01000090, [](const Case& x) { return x.value(16) % 4 != 0; }},
    {"VFP list that is empty or wraps",     0x0E800E00, 0x0C800A00, register_list_wraps},
    {"VFP list that is empty or wraps",     0x0FA00E00, 0x0D200A00, register_list_wraps},

    // This system has its own rule for these.
    {"MSR: never T, only flags in User",    0x0FB000F0, 0x01200000, status_write_differs},
    {"MSR: never T, only flags in User",    0x0FB00000, 0x03200000, status_write_differs},
    {"LDM return takes T from the address", 0x0E508000, 0x08508000, return_state_differs},
    {"CP15 is open to User mode",           0x0F100F10, 0x0E000F10, [](const Case& x) { return x.cpu.cpsr.mode == Mode::User; }},
    {"only VCVTR obeys the rounding mode",  0x0F000E10, 0x0E000A00, rounds_by_mode},

    // Unicorn gets these wrong.
    {"it returns only with SUBS and MOVS",  0x0C10F000, 0x0010F000, is_neither_subs_nor_movs},
    {"Q of SMLAD",                          0x0FF000D0, 0x07000010, products_overflow},
    {"it takes a stride of 2 for 4",        0x0F000E10, 0x0E000A00, [](const Case& x) { return x.is_vector() && bit(x.cpu.fpscr, 20); }},
    {"unary vectors of doubles",            0x0FBE0F50, 0x0EB00B40, [](const Case& x) { return x.is_vector(); }},
};

// The first half of BL leaves an even address in r14, so a set bit 0 shows that it did not run
// just before.
constexpr Difference thumb_differences[] = {
    {"empty register list",                 0xF0FF, 0xC000, always},
    {"empty register list",                 0xF7FF, 0xB400, always},
    {"BL without its first half",           0xF800, 0xF800, [](const Case& x) { return bit(x.cpu.r[reg_lr], 0); }},
};
// clang-format on

} // namespace

std::optional<std::string_view> known_difference(const Cpu& cpu, u32 opcode, memory::Memory& memory) {
    using Table = std::span<const Difference>;
    for (const Difference& difference : cpu.cpsr.thumb ? Table(thumb_differences) : Table(arm_differences)) {
        // The pattern is tested first, because a predicate reads fields that have their meaning
        // only in its own encodings.
        if ((opcode & difference.mask) == difference.pattern && difference.applies({cpu, opcode, memory})) {
            return difference.why;
        }
    }
    return std::nullopt;
}
