// What the contract header promises a host, seen through code that a C compiler built against it.
#include <doctest/doctest.h>

#include "support/native_host.h"
#include "support/word_module.h"

using namespace memory;
using namespace cpu;

namespace {

// The stack starts inside the one data page that Guest maps. The caller's address has bit 0 set,
// so a correct return must also switch to Thumb state.
constexpr u32 code_base = 0x00100000, data = 0x08000000, stack = data + 0x800, caller = 0x00200001;
constexpr i32 plenty = 1000;

/// Each routine is two words.
enum Routine : u32 {
    tick = code_base,
    wait = code_base + 0x08,
    release = code_base + 0x10,
    // The odd address marks Thumb code. Guest::call takes the bit off the pc and puts it into the
    // cpsr.
    thumb_tick = code_base + 0x19,
    endless = code_base + 0x20,
    uidivmod = code_base + 0x28,
    idivmod = code_base + 0x30,
    uldivmod = code_base + 0x38,
    ldivmod = code_base + 0x40,
    doubled = code_base + 0x48,
    calls_doubled = code_base + 0x50,
};

/// What the guest's own version of an overridden routine leaves in r0.
constexpr u32 original_result = 0x77;
// The word for `mov r0, #0x77`, with the value in the low eight bits. A 0x77 in r0 therefore
// proves that the guest's own code ran.
constexpr u32 original = 0xE3A00000 | original_result;

// The C side of the overrides, parsed for its markers and also compiled. In the 32-bit tables the
// cases below use the entry for the number of bits in the quotient: 55 / 7 = 7 has three bits and
// costs [3] = 28. Negative quotients start at 33, so -7 / 2 = -3 costs [33 + 2] = 62. Gaps are
// zero by C's rules, and a division that lands on one is left to the original.
constexpr std::string_view hand_written = R"(#include "overrides.h"
RECOMP_EXPORT uint8_t recomp_natives = 1;
static const uint16_t uidivmod_costs[] = {[0] = 19, [2] = 21, [3] = 28, [32] = 124};
RECOMP_OVERRIDE(0x100028) { RECOMP_NATIVE(0x100028u, uidivmod, uidivmod_costs, RECOMP_ORIGINAL(0x100028)); }
static const uint16_t idivmod_costs[] = {[0] = 29, [1] = 26, [33 + 2] = 62, [33 + 32] = 195};
RECOMP_OVERRIDE(0x100030) { RECOMP_NATIVE(0x100030u, idivmod, idivmod_costs, RECOMP_ORIGINAL(0x100030)); }
static const uint16_t uldivmod_costs[] = {[0] = 62, [3] = 95, [6] = 98, [7] = 109};
RECOMP_OVERRIDE(0x100038) { RECOMP_NATIVE(0x100038u, uldivmod, uldivmod_costs, RECOMP_ORIGINAL(0x100038)); }
static const uint16_t ldivmod_costs[] = {[8 + 3] = 115, [24 + 3] = 117};
RECOMP_OVERRIDE(0x100040) { RECOMP_NATIVE(0x100040u, ldivmod, ldivmod_costs, RECOMP_ORIGINAL(0x100040)); }
RECOMP_OVERRIDE(0x100048) {
    BUDGET(0x100048u, 10);
    CALL(RECOMP_ORIGINAL(0x100048));
    ctx->r[0] *= 2;
    vfp_set_s(ctx, 3, vfp_s(ctx, 2) / 2);
    vfp_set_d(ctx, 3, vfp_d(ctx, 2) / 2);
    RETURN();
}
)";

/// The module: `mov r4, lr; bl inner; bx r4; inner: add r0, pc, #0; bx lr`.
constexpr u32 module_start = 0x180;

// Assembles a tiny executable and a module and has both translated to C. The words stand in the
// order of Routine, two for each. 0x4770DF28 holds two Thumb instructions, the svc in its low
// half, and 0xEBFFFFFE is a `bl` to itself.
std::vector<recompiler::GeneratedFile> sources() {
    const auto executable = word_module(
        code_base,
        {0xEF000028, arm_return, 0xEF000025, arm_return, 0xEF000014, arm_return, 0x4770DF28, 0,
         0xEBFFFFFE, arm_return, original,   arm_return, original,   arm_return, original,   arm_return,
         original,   arm_return, original,   arm_return, 0xEAFFFFFC, 0},
        {tick, wait, release, thumb_tick, endless, uidivmod, idivmod, uldivmod, ldivmod, doubled});
    const auto module = word_module(
        module_start, {0xE1A0400E, 0xEB000000, 0xE12FFF14, 0xE28F0000, arm_return}, {module_start});
    auto functions = recompiler::discover_functions(executable).functions;
    // calls_doubled is not among the entry points above, so it is put into the map by hand. Its
    // one instruction branches to doubled: 0x50 + 8 - 16 = 0x48.
    functions[calls_doubled] = {{calls_doubled}, {calls_doubled}};
    const auto module_functions = recompiler::discover_functions(module).functions;
    const recompiler::CodeUnit units[] = {{executable, functions, std::nullopt},
                                          {module, module_functions, "Field"}};
    // The same text is parsed here and added as hand.c below, so the names that the generated code
    // calls are those that the C file defines.
    auto files = recompiler::write_unit(units, *recompiler::parse_overrides(hand_written));
    files.push_back({"hand.c", std::string(hand_written)});
    return files;
}

// Built once and shared by all the tests in this file. A test that changes the library's state,
// such as stale or natives, has to put it back.
const contract::LoadedCode& library() {
    static const NativeLibrary built(sources());
    return built.code;
}

struct Guest {
    Guest() {
        memory.map_physical(data, fcram_base, page_size, permission::read_write, MemoryState::Private);
    }

    /// Gives the exit reason.
    u32 call(u32 routine, std::initializer_list<u32> arguments = {}, i32 budget = plenty) {
        // Fills r0 upwards with the arguments given. Other registers keep what the last call left
        // in them.
        std::copy(arguments.begin(), arguments.end(), cpu.r.begin());
        cpu.r[reg_sp] = stack;
        cpu.r[reg_lr] = caller;
        cpu.r[reg_pc] = routine & ~1u;
        cpu.cpsr.thumb = routine & 1;
        context.budget = budget;
        return host.enter();
    }

    // 32-bit operands go into r0 and r1, 64-bit ones into r0:r1 and r2:r3 with the low word first.
    // The quotient and remainder come back in the same places.
    u32 divide(Routine routine, u64 n, u64 d, i32 budget = plenty) {
        if (routine == uidivmod || routine == idivmod) return call(routine, {u32(n), u32(d), 0, 0}, budget);
        return call(routine, {u32(n), u32(n >> 32), u32(d), u32(d >> 32)}, budget);
    }

    u64 pair(u32 low) const { return u64{cpu.r[low + 1]} << 32 | cpu.r[low]; }
    bool returned() const { return (cpu.r[reg_pc] | u32{cpu.cpsr.thumb}) == caller; }

    // The order of these members matters: host is built from cpu and memory, and context refers
    // into host.
    Cpu cpu;
    Memory memory;
    NativeHost host{cpu, memory, library()};
    contract::Context& context = host.context;
};

} // namespace

TEST_CASE_FIXTURE(Guest, "the code answers the clock at one site, above the floor") {
    // The clock reads tick_end minus the budget that is left. The svc itself costs 1, so 999
    // remain and the guest sees tick_end - 999. In the end the budget has paid for two
    // instructions and tick_cost: 1000 - 2 - 150 = 848.
    context.tick_end = 0x1'0000'0400;
    context.tick_cost = 150;
    context.tick_floor = plenty - 2;
    context.tick_at = tick + 4;
    REQUIRE(call(tick) == contract::EXIT_NONE);
    CHECK(pair(0) == context.tick_end - (plenty - 1));
    CHECK(context.tick_last == pair(0));
    CHECK(context.budget == plenty - 2 - 150);

    // One less in the budget leaves 998 at the svc, which equals the floor and is not above it.
    // The host must then answer, with pc after the svc.
    CHECK(call(tick, {}, plenty - 1) == contract::EXIT_SVC);
    CHECK(context.svc == 0x28);
    CHECK(cpu.r[reg_pc] == tick + 4);
    // The budget suffices here, but tick_at names the other site.
    CHECK(call(thumb_tick) == contract::EXIT_SVC);

    context.tick_at = thumb_tick + 2;
    // The trail is a ring. The first answer sits in slot 0 and stays there until a full round of
    // further answers has been written; the last call of the loop replaces it. That makes 1 + 64 =
    // 65 answers.
    for (u32 i = 0; i < contract::recomp_trail; ++i) {
        CHECK(context.trail[0] == tick + 4);
        call(thumb_tick);
    }
    CHECK(context.trail[0] == thumb_tick + 2);
    CHECK(context.done == 65);
    CHECK(context.ticks == 65);
}

TEST_CASE_FIXTURE(Guest, "the code takes and drops the lent mutex, and nothing else") {
    constexpr u32 handle = 0x18003, unreachable = data + page_size;
    context.wait_at = wait + 4;
    context.release_at = release + 4;
    context.held = handle;
    bus_write32(memory, data, handle);
    // Everything fits except held_floor, which still has its first value. The same call succeeds
    // below once it is 0.
    CHECK(call(wait, {9, data, 1}) == contract::EXIT_SVC);

    context.held_floor = 0;
    // Each of these differs from the good case in one way: a release of what is not held, two
    // handles in place of one, another word in the list, and a list that cannot be read, which
    // must not fault. None may count as done.
    CHECK(call(release, {handle}) == contract::EXIT_SVC);
    CHECK(call(wait, {9, data, 2}) == contract::EXIT_SVC);
    CHECK(call(wait, {9, data + 4, 1}) == contract::EXIT_SVC);
    CHECK(call(wait, {9, unreachable, 1}) == contract::EXIT_SVC);
    CHECK(context.done == 0);

    CHECK(call(wait, {9, data, 1}) == contract::EXIT_NONE);
    // The wait replaces both the 9 in r0 and the address in r1 with zero.
    CHECK(pair(0) == 0);
    CHECK(context.holding == 1);
    // Holding the mutex does not help another handle, which is still the host's to release.
    CHECK(call(release, {handle + 1}) == contract::EXIT_SVC);
    CHECK(call(release, {handle}) == contract::EXIT_NONE);
    CHECK(cpu.r[0] == 0);
    CHECK(context.holding == 0);
    CHECK(context.trail[1] == release + 4);
}

TEST_CASE_FIXTURE(Guest, "endless recursion unwinds instead of overflowing the host's stack") {
    // Each guest `bl` nests a call on the host's stack. The budget is large enough that depth ends
    // the run first, and pc stays at the routine so that it can be entered again.
    CHECK(call(endless, {}, 100'000'000) == contract::EXIT_UNWIND);
    CHECK(cpu.r[reg_pc] == endless);
    CHECK(context.budget > 0);
}

TEST_CASE_FIXTURE(Guest, "a stale function hands its entries back untouched") {
    // Marks the function that holds tick as stale. Both its start and the entry in its middle must
    // then leave before anything runs, with pc and budget as they were.
    const contract::Origins& origins = library().origins[0];
    origins.stale[0] = 1;
    origins.starts[0] = contract::no_start;
    for (const u32 entry : {u32{tick}, tick + 4}) {
        CHECK(call(entry) == contract::EXIT_UNWIND);
        CHECK(cpu.r[reg_pc] == entry);
        CHECK(context.budget == plenty);
    }
    // The library is shared with the other tests, so the function is made valid again.
    origins.stale[0] = 0;
    origins.starts[0] = tick;
    CHECK(call(tick + 4) == contract::EXIT_NONE);
}

TEST_CASE_FIXTURE(Guest, "a module's code runs wherever it is loaded") {
    for (const u32 base : {0x00400000u, 0x0A7F3000u}) {
        host.place_module(base);
        call(base + module_start);
        CHECK(returned());
        // The `add` sits at offset 12 and ARM reads pc as 8 further on, hence 20. The `bl` at
        // offset 4 leaves 8 in lr.
        CHECK(cpu.r[0] == base + module_start + 20);
        CHECK(cpu.r[reg_lr] == base + module_start + 8);
        // `mov` and `bl` use two of the three, and inner needs two more. Its cost is checked as a
        // whole, so the run ends at its first instruction, offset 12.
        CHECK(call(base + module_start, {}, 3) == contract::EXIT_BUDGET);
        CHECK(cpu.r[reg_pc] == base + module_start + 12);
    }
}

TEST_CASE_FIXTURE(Guest, "an override charges its budget, wraps the original and flushes its floats") {
    constexpr u32 flush_to_zero = 1 << 24;
    // The smallest normal single, negative, and the high word of the smallest normal double.
    cpu.vfp[2] = 0x80800000;
    // d2 overlaps vfp[4] and vfp[5], and d3 overlaps vfp[6] and vfp[7], so the high words are at 5
    // and 7.
    cpu.vfp[5] = 0x00100000;
    // 13 is exact: 1 for the branch, 10 for the override and 2 for the original.
    CHECK(call(calls_doubled, {}, 13) == contract::EXIT_NONE);
    CHECK(returned());
    CHECK(cpu.r[0] == 2 * original_result);
    CHECK(cpu.vfp[3] == 0x80400000);
    CHECK(cpu.vfp[7] == 0x00080000);
    CHECK(context.budget == 0);

    // Half of the smallest normal number is subnormal. With this bit set it becomes zero but keeps
    // its sign, hence 0x80000000 for the single.
    cpu.fpscr = flush_to_zero;
    call(doubled);
    CHECK(cpu.vfp[3] == 0x80000000);
    CHECK(cpu.vfp[7] == 0);

    // BUDGET needs 10 and finds 9, so the override leaves before it changes anything or calls the
    // original.
    CHECK(call(doubled, {}, 9) == contract::EXIT_BUDGET);
    CHECK(context.budget == 9);
    CHECK(cpu.r[reg_pc] == doubled);
}

TEST_CASE_FIXTURE(Guest, "native divisions cost what their way through the library's code does") {
    const struct {
        Routine routine;
        // Operands are cut to the routine's width, so -1 means 0xFFFFFFFF to uidivmod. Signed
        // results round towards zero: -7 / 2 is -3, remainder -1.
        i64 n, d, quotient, remainder;
        i32 cost;
    } cases[] = {
        {uidivmod, 5, 7, 0, 5, 19},
        {uidivmod, 55, 7, 7, 6, 28},
        {uidivmod, 27, 7, 3, 6, 21},
        {uidivmod, -1, 1, -1, 0, 124},
        {idivmod, 0, 3, 0, 0, 29},
        {idivmod, 3, 3, 1, 0, 26},
        {idivmod, -7, 2, -3, -1, 62},
        {idivmod, INT32_MIN, 1, INT32_MIN, 0, 195},
        {uldivmod, 1, 1LL << 40, 0, 1, 62},
        {uldivmod, 1LL << 40, 1LL << 38, 4, 0, 95},
        {uldivmod, 1LL << 60, 3, (1LL << 60) / 3, 1, 98},
        {uldivmod, INT64_MIN, (1LL << 33) + 1, (1LL << 30) - 1, (7LL << 30) + 1, 109},
        {ldivmod, -(1LL << 40) - 1, 1LL << 38, -4, -1, 115},
    };
    for (const auto& [routine, n, d, quotient, remainder, cost] : cases) {
        const bool wide = routine == uldivmod || routine == ldivmod;
        // A budget of exactly the cost is enough and ends at 0. With one less the native is not
        // used and the original's 0x77 appears.
        divide(routine, n, d, cost);
        CHECK(returned());
        CHECK(context.budget == 0);
        CHECK((wide ? i64(pair(0)) : i32(cpu.r[0])) == quotient);
        CHECK((wide ? i64(pair(2)) : i32(cpu.r[1])) == remainder);
        divide(routine, n, d, cost - 1);
        CHECK(cpu.r[0] == original_result);
    }
}

TEST_CASE_FIXTURE(Guest, "what a native cannot do exactly is left to the original") {
    const auto runs_original = [&](Routine routine, i64 n, i64 d) {
        divide(routine, n, d);
        return cpu.r[0] == original_result;
    };
    for (const Routine routine : {uidivmod, idivmod, uldivmod, ldivmod}) CHECK(runs_original(routine, 1, 0));
    // The true quotient, 2 to the 31st, does not fit in a signed word. The next check is the same
    // for 64 bits.
    CHECK(runs_original(idivmod, INT32_MIN, -1));
    CHECK(runs_original(ldivmod, INT64_MIN, -1));
    // The cost of this division varies, so there is none in the table.
    CHECK(runs_original(uidivmod, 1, 1));
    *library().natives = 0;
    // 6 / 3 = 2 has two bits and therefore a cost in the table, so only the switch can send it to
    // the original.
    CHECK(runs_original(uidivmod, 6, 3));
    *library().natives = 1;
}

TEST_CASE_FIXTURE(Guest, "64-bit natives leave the library's words below the stack pointer") {
    // Gives the words just under the stack pointer, lowest address first.
    const auto below_stack = [&](u32 count) {
        std::vector<u32> words;
        for (u32 i = 0; i < count; ++i) words.push_back(read_word(memory, stack - 4 * count, i));
        return words;
    };
    // r4 to r6 get values that can be told apart, as the library's routine would save them
    // together with lr.
    std::copy_n(std::array{4u, 5u, 6u}.begin(), 3, &cpu.r[4]);
    divide(uldivmod, 9, 2);
    CHECK(below_stack(5) == std::vector<u32>{0, 4, 5, 6, caller});
    divide(ldivmod, -9, -2);
    // Here r4 is stored next to lr, and ldivmod + 0x2C is the return address of an inner call,
    // although the routine in this test is only two words long.
    CHECK(below_stack(6) == std::vector<u32>{0x80000000, 5, 6, ldivmod + 0x2C, 4, caller});
}
