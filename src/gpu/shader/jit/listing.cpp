/*
 * Collects lines of text, each with the offset where its code starts, and prints them beside the
 * bytes. A line's bytes reach up to the next line's offset, so notes must be made in the order of
 * the code.
 */
#include "gpu/shader/jit/listing.h"

#include <fmt/ranges.h>

namespace gpu::jit {

namespace {

// Indexed by `Op`. The assertion below checks the count but not the order, so a new operation
// needs its name at the same position.
constexpr std::string_view op_names[] = {
    "constant",
    "input",
    "uniform",
    "variable",
    "product",
    "add",
    "subtract",
    "divide",
    "square_root",
    "floor",
    "negate",
    "min",
    "max",
    "and",
    "and_not",
    "or",
    "xor",
    "compare",
    "select",
    "truncate",
    "interleave_low",
    "interleave_high",
    "shuffle",
    "bool_uniform",
    "lane_uniform",
    "loop_uniform",
    "from_scratch",
    "to_scratch",
    "call",
    "lane_bits",
    "store",
    "watch",
    "spill",
    "load",
};
static_assert(std::size(op_names) == static_cast<size_t>(Op::load) + 1);

constexpr std::string_view exit_names[] = {
    "finish",      "bail_out",   "jump",     "jump_back", "bool_branch",
    "lane_branch", "loop_start", "loop_end", "set_emit",  "emit",
};
static_assert(std::size(exit_names) == std::variant_size_v<Exit>);

std::string component_text(char file, u32 number) {
    // Number 22 in file c gives c5.z.
    return fmt::format("{}{}.{}", file, number / 4, "xyzw"[number % 4]);
}

std::string variable_text(Variable variable) {
    if (variable < first_temporary_variable) return component_text('o', variable);
    if (variable < address_variables) return component_text('r', variable - first_temporary_variable);
    // The first address and flag variables, 128 and 130, are even, so the remainder picks x for
    // them and y for 129 and 131.
    return fmt::format("{}.{}", variable < flag_variables ? "a0" : "cmp", "xy"[variable % 2]);
}

std::string place_text(Place place) {
    using enum Place::Kind;
    switch (place.kind) {
    case in_register: return fmt::format("xmm{}", place.number);
    case spilled: return fmt::format("slot{}", place.number);
    case constant: return fmt::format("0x{:08X}", place.number);
    case input: return component_text('v', place.number);
    case uniform: return component_text('c', place.number);
    default: return variable_text(place.number);
    }
}

} // namespace

void Listing::note_heading(size_t offset, std::string_view heading) {
    lines.push_back({offset, std::string(heading)});
}

void Listing::note_block(size_t offset, BlockNumber number) {
    lines.push_back({offset, fmt::format("block {}:", number)});
}

void Listing::note_step(size_t offset, const MachineStep& step) {
    std::vector<std::string> operands;
    // The register that receives the value comes first, and effects have none. A `store` names its
    // variable there instead, which is why its detail is left out at the end.
    if (!is_effect(step.op)) operands.push_back(place_text({Place::Kind::in_register, step.target}));
    if (step.op == Op::store) operands.push_back(variable_text(step.detail));
    for (const Place& place : step.operands)
        if (place.kind != Place::Kind::none) operands.push_back(place_text(place));
    // A zero detail is not printed, so a spill into slot 0 shows no slot number.
    if (step.op != Op::store && step.detail != 0) operands.push_back(std::to_string(step.detail));
    lines.push_back(
        {offset, fmt::format("  {} {}", op_names[static_cast<size_t>(step.op)], fmt::join(operands, ", "))});
}

void Listing::note_exit(size_t offset, const Block& block) {
    lines.push_back(
        {offset, fmt::format("  {} {}", exit_names[block.exit.index()], fmt::join(block.successors, ", "))});
}

std::string Listing::text(std::span<const u8> code) const {
    std::string all;
    for (size_t k = 0; k < lines.size(); ++k) {
        // The last line takes everything up to the end of the code. Where two lines share an
        // offset, as a heading and its first block can, the first shows no bytes.
        const size_t start = lines[k].offset, end = k + 1 < lines.size() ? lines[k + 1].offset : code.size();
        all += fmt::format("{:05x}  {:<40}{:02x}\n", start, lines[k].text,
                           fmt::join(code.subspan(start, end - start), " "));
    }
    return all;
}

} // namespace gpu::jit
