// Whole programs as native code: they print what qemu-arm makes them print, wherever their budget ends.
#include <doctest/doctest.h>

#include "base/process.h"
#include "recompiler/codegen/function.h"
#include "recompiler/codegen/liveness.h"
#include "support/bare_program.h"
#include "support/random_instructions.h"

using namespace cpu;
using namespace recompiler;

namespace {

// One bit for each slot. SlotSet needs a spare bit above them for this subtraction.
constexpr SlotSet all_slots = slot_bit(slot_count) - 1;

/// For each block (odd for Thumb), the guest state that a budget exit there need not store. To find out, a
/// conditional write of the whole state is put before each block: then the exit stores all that is still
/// needed.
std::map<u32, SlotSet> dead_slots(const DiscoveredProgram& program) {
    // This text is only scanned for the slots that it names, and not compiled.
    std::string touch_all = "if (never) {";
    for (u32 slot = 0; slot < slot_count; ++slot) touch_all += local_register_decl(slot).in_context + " = 0;";
    touch_all += "}";

    std::map<u32, SlotSet> dead;
    const Selection selection = select_functions(program.functions, "");
    for (const KeptFunction& kept : selection.kept) {
        const std::vector<u32> entries =
            write_function({program.executable, selection.names, ""}, kept, 0).entries;
        EmitContext context{entries, selection.names, ""};
        std::string body;
        emit_function(body, program.executable, context, kept, 0, nullptr);

        std::vector<ScannedLine> lines;
        SlotSet used = 0;
        ScanState state;
        for (const std::string_view line : base::split_lines(body)) {
            // The scan state and the used slots carry on from line to line, so the added write has
            // to go in at its place in the sequence, just before the block.
            if (line.starts_with("    BLOCK(")) lines.push_back(rewrite_context_uses(touch_all, used, state));
            lines.push_back(rewrite_context_uses(line, used, state));
        }
        // Budget exits are matched with entries by position, so both must come in the same order.
        // Lines without an exit have no value here.
        auto entry = entries.begin();
        for (const LineStores& line : find_stores(lines, used)) {
            if (line.at_budget_exit)
                dead[*entry++ | u32{kept.function->thumb}] |= all_slots & ~*line.at_budget_exit;
        }
    }
    return dead;
}

/// Gives the number of registers and flags that it changed.
u32 scramble(Cpu& cpu, SlotSet slots, Random& random) {
    bool* const flags[] = {&cpu.cpsr.n, &cpu.cpsr.z, &cpu.cpsr.c, &cpu.cpsr.v};
    // The PC stays, since the run goes on from there.
    slots &= ~slot_bit(reg_pc);
    // Clears the lowest bit that is set in each turn: 0b1100 becomes 0b1000.
    for (SlotSet left = slots; left != 0; left &= left - 1) {
        const auto slot = static_cast<u32>(std::countr_zero(left));
        const auto noise = static_cast<u32>(random());
        // Slots are numbered with the core registers first, then the four flags, then the floats.
        // FPSCR is not in the array of floats and is picked out by its own number.
        if (slot < first_flag_slot)
            cpu.r[slot] = noise;
        else if (slot < first_vfp_slot)
            *flags[slot - first_flag_slot] = noise & 1;
        else
            (slot == fpscr_slot ? cpu.fpscr : cpu.vfp[slot - first_vfp_slot]) = noise;
    }
    return static_cast<u32>(std::popcount(slots));
}

std::string output_under_qemu(std::string_view title) {
    const auto finished = base::run_process(
        {"qemu-arm", {"-cpu", "arm11mpcore", title_file(fmt::format("{}.linux.elf", title))}});
    REQUIRE((finished && finished->succeeded()));
    return finished->output;
}

bool same_end(BareProgram& native, BareProgram& interpreted) {
    // The comparison takes its length from the first range alone, so both programs must be of the
    // same title. Cycles are left to the caller, as native code charges them elsewhere.
    const auto ours = native.writable_bytes(), theirs = interpreted.writable_bytes();
    return native.output == interpreted.output && std::equal(ours.begin(), ours.end(), theirs.begin()) &&
           native.cpu.r == interpreted.cpu.r && native.cpu.cpsr == interpreted.cpu.cpsr &&
           native.cpu.vfp == interpreted.cpu.vfp;
}

/// A slice of 1 ends the budget at every block that runs; longer ones end it with other state in the locals.
void check_program(std::string_view title, std::string_view compiler, std::span<const i32> slices) {
    BareProgram interpreted(title);
    interpreted.interpret();
    // Ties the interpreter to qemu first, as the native runs below are measured against the
    // interpreter.
    CHECK(interpreted.output == output_under_qemu(title));

    const DiscoveredProgram program(title);
    const NativeLibrary library(program.sources(), compiler);
    const auto dead = dead_slots(program);
    Random random;
    u64 scrambled = 0;
    for (const i32 slice : slices) {
        BareProgram native(title);
        Cpu& cpu = native.cpu;
        u64 spent = 0;
        const u64 charged = native.run_native(library.code, slice, [&] {
            // Compares what was granted before this call, so a program that loops forever fails
            // once it has had twenty times the cycles it needs.
            if (std::exchange(spent, spent + slice) > 20 * interpreted.cpu.cycles) FAIL("it does not end");
            // Noise in a slot that is still needed would show in the output or the end state. An
            // exit at a place that dead_slots() did not find makes at() throw.
            scrambled += scramble(cpu, dead.at(cpu.r[reg_pc] | u32{cpu.cpsr.thumb}), random);
        });
        REQUIRE(native.output == interpreted.output);
        REQUIRE_MESSAGE(same_end(native, interpreted), "with slices of ", slice);
        REQUIRE_MESSAGE(cpu.cycles < interpreted.cpu.cycles / 100, "too much was interpreted");
        // Each cycle is either charged to native code or counted by the interpreter, and together
        // they make the interpreted total.
        REQUIRE(charged + cpu.cycles == interpreted.cpu.cycles);
    }
    // Without this, a dead_slots() that finds next to nothing would pass unnoticed.
    CHECK(scrambled > 1000);
}

} // namespace

TEST_CASE("the workloads end as under qemu-arm and in the interpreter, at every budget") {
    std::vector<i32> slices = {1'000'000'000};
    // Steps grow with the slice: 1 up to 32, then 2 up to 64, then 3, and so on, which tries short
    // slices one by one and long ones more sparsely.
    for (i32 slice = 1; slice < 400; slice += 1 + slice / 32) slices.push_back(slice);
    check_program("workloads", "gcc", slices);
}

TEST_CASE("compute does too, built by another compiler") {
    check_program("compute", "clang", std::array{1'000'000'000, 37, 211});
}
