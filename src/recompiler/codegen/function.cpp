/*
 * Translates a function twice through the same code. The first pass runs on discovery's entries
 * and collects interpreted sites, memory accesses and the place of each instruction's text; from
 * these come the entry list and the span plan for the second pass. In the C that results, control
 * passes the start test or the switch to reach a label, runs on through the blocks, and returns to
 * the switch where the code has a gap. `EmitContext` carries the shared state: its entries set the
 * block borders, and `unspent` has to be current before an instruction is translated.
 */
#include "recompiler/codegen/function.h"

#include <algorithm>

#include "recompiler/codegen/arm.h"
#include "recompiler/codegen/locals.h"
#include "recompiler/codegen/thumb.h"
#include "recompiler/discover/classify.h"

namespace recompiler {
namespace {

struct Emitted {
    Flow flow;
    u32 length;
};

bool is_entry(const EmitContext& context, u32 address) {
    return std::binary_search(context.entries.begin(), context.entries.end(), address);
}

/// A call of the function's start is recognised by a slot that holds its address. To switch the function off,
/// the host overwrites the slot, so the stale flag need only be read when the two differ.
void write_start_test(std::string& out, const EmitContext& context, u32 start, size_t index) {
    std::string expected = fmt::format("{}recomp_starts[{}]", context.prefix, index);
    // A module's starts are offsets, so the base is added before comparing. The local
    // `module_base` is declared here, ahead of the switch that subtracts it.
    if (context.in_module) {
        write_indented(out, "const uint32_t module_base = {}base;", context.prefix);
        expected = fmt::format("(module_base + {})", expected);
    }
    write_indented(out, "uint32_t target = ctx->r[15], resume = 0;");
    // The label is written by `open_block`, which runs only for entries, so the start has to be
    // among them.
    write_indented(out, "if (LIKELY(target == {})) goto L_{:08X};", expected, start);
    write_indented(out, "STALE_CHECK({}recomp_stale[{}])", context.prefix, index);
}

void write_dispatch(std::string& out, const EmitContext& context, bool thumb) {
    write_line(out, "dispatch:");
    // The cases hold only when the context's mode matches the function's. A wrong mode or an
    // address outside the list falls past the switch, and the target goes to `recomp_call` through
    // r15.
    write_indented(out, "if ({}ctx->thumb) switch (target{}) {{", thumb ? "" : "!",
                   context.in_module ? " - module_base" : "");
    for (const u32 entry : context.entries) write_indented(out, "case 0x{0:08X}u: goto L_{0:08X};", entry);
    write_indented(out, "}}");
    write_indented(out, "ctx->r[15] = target;");
    write_indented(out, "TAIL_CALL(recomp_call);");
    write_indented(out, "RETURNED_ELSEWHERE();");
}

// The last halfword of the image has nothing after it, yet the callers read a second one for each
// instruction.
u16 halfword_or_zero(const GuestModule& image, u32 address) {
    return image.contains(address, 2) ? image.halfword(address) : 0;
}

u32 thumb_length(const GuestModule& image, u32 address) {
    return classify_thumb(halfword_or_zero(image, address), true, halfword_or_zero(image, address + 2),
                          address)
        .length;
}

/// What an instruction costs: the processor runs the two halves of a Thumb BL as two instructions.
u32 steps_of(const GuestModule& image, bool thumb, u32 address) {
    // A 4-byte BL costs 2, a 2-byte instruction 1, and an ARM instruction 1.
    return thumb ? thumb_length(image, address) / 2 : 1;
}

/// For each instruction, the cost of those that follow it in its block.
std::vector<u32> steps_to_block_end(const GuestModule& image, const EmitContext& context,
                                    const DiscoveredFunction& function) {
    const std::vector<u32>& instructions = function.instructions;
    std::vector<u32> steps(instructions.size());
    // Works backwards and leaves 0 before an entry, where a new block starts. Four ARM
    // instructions with entries at the first and third get 1, 0, 1, 0.
    for (size_t next = instructions.size(); next-- > 1;) {
        if (!is_entry(context, instructions[next]))
            steps[next - 1] = steps[next] + steps_of(image, function.thumb, instructions[next]);
    }
    return steps;
}

/// The whole block is charged before its first instruction runs. Whatever leaves it early gives the rest
/// back.
void open_block(std::string& out, const EmitContext& context, u32 address, u32 steps) {
    write_line(out, "L_{:08X}:", address);
    write_indented(out, "BLOCK({}, {});", address_text(context.in_module, address), steps);
}

Emitted write_thumb_instruction(std::string& out, const GuestModule& image, EmitContext& context,
                                u32 address) {
    const u16 first = halfword_or_zero(image, address), second = halfword_or_zero(image, address + 2);
    write_indented(out, "/* {:08X} {:04X} */", address, first);
    emit_span_declarations(out, context.span_plan, address);
    return {emit_thumb({out, context, address, first, true, image.is_linked_branch(address)}, second),
            thumb_length(image, address)};
}

Emitted write_arm_instruction(std::string& out, const GuestModule& image, EmitContext& context, u32 address) {
    const auto word_or_zero = [&](u32 place) { return image.contains(place, 4) ? image.word(place) : 0; };
    const Instruction in{out,
                         context,
                         address,
                         word_or_zero(address),
                         false,
                         image.is_linked_branch(address),
                         word_or_zero(address - 4)};
    in.line("/* {:08X} {:08X} */", address, in.opcode);
    // Comes before the condition's brace, so that the declared spans are still in scope for later
    // instructions.
    emit_span_declarations(out, context.span_plan, address);

    const u32 condition = in.field(28, 4);
    if (condition == condition_always) return {emit_arm(in), 4};
    if (condition > condition_always) return {emit_arm_unconditional(in), 4};
    in.line("if ({}) {{", condition_text(condition));
    // The flow is dropped: even when the instruction leaves, a failed condition goes on at the
    // next one.
    emit_arm(in);
    in.line("}}");
    return {Flow::continues, 4};
}

/// The host may stop the code at an interpreted instruction, and must be able to come back after it.
std::vector<u32> entries_with_resumptions(const DiscoveredFunction& function,
                                          std::span<const u32> interpret_sites) {
    std::vector<u32> entries = function.entries;
    for (const u32 site : interpret_sites) {
        // Finds the next listed instruction, which may lie beyond a gap. A site at the function's
        // end adds nothing, and a successor that is already an entry is removed as a duplicate
        // below.
        const auto next = std::upper_bound(function.instructions.begin(), function.instructions.end(), site);
        if (next != function.instructions.end()) entries.push_back(*next);
    }
    std::sort(entries.begin(), entries.end());
    entries.erase(std::unique(entries.begin(), entries.end()), entries.end());
    return entries;
}

// The texts are views into `body`, which must stay unchanged while they are in use.
std::vector<InstructionText> instruction_texts(std::string_view body, std::span<const LineRecord> line_map) {
    std::vector<InstructionText> texts;
    texts.reserve(line_map.size());
    for (const LineRecord& line : line_map)
        texts.push_back({line.address, body.substr(line.begin, line.end - line.begin)});
    return texts;
}

} // namespace

void emit_function(std::string& out, const GuestModule& image, EmitContext& context, const KeptFunction& kept,
                   size_t index, std::vector<LineRecord>* line_map) {
    const DiscoveredFunction& function = *kept.function;
    write_start_test(out, context, kept.start, index);
    write_dispatch(out, context, function.thumb);

    const std::vector<u32> steps = steps_to_block_end(image, context, function);
    for (std::span rest = function.instructions; !rest.empty(); rest = rest.subspan(1)) {
        const u32 address = rest.front();
        // The subtraction gives the index of the present instruction. A block's charge is this
        // value plus the first instruction's own cost.
        context.unspent = steps[steps.size() - rest.size()];
        if (is_entry(context, address))
            open_block(out, context, address, context.unspent + steps_of(image, function.thumb, address));

        const size_t begin = out.size();
        const auto [flow, length] = function.thumb ? write_thumb_instruction(out, image, context, address)
                                                   : write_arm_instruction(out, image, context, address);
        if (line_map) line_map->push_back({address, begin, out.size()});

        // Falling through works in C only when the next text is for the next address. With 4 bytes
        // at 0x1000 and the next instruction listed at 0x1010, the code sets the target to 0x1004
        // and lets the switch find it or pass it on.
        const u32 next = address + length;
        if (flow == Flow::continues && (rest.size() == 1 || rest[1] != next))
            write_indented(out, "target = {}; goto dispatch;", address_text(context.in_module, next));
    }
    write_indented(out, "OUT_OF_BUDGET();");
}

WrittenFunction write_function(const UnitScope& unit, const KeptFunction& kept, size_t index) {
    std::string body;
    std::vector<LineRecord> line_map;
    EmitContext first{kept.function->entries, unit.names, unit.prefix, {}, {}, nullptr, unit.in_module};
    emit_function(body, unit.image, first, kept, index, &line_map);

    WrittenFunction written;
    written.entries = entries_with_resumptions(*kept.function, first.interpret_sites);
    const SpanPlan plan = hoist_spans(written.entries, instruction_texts(body, line_map), first.accesses);

    body.clear();
    // The context only views `written.entries`, so the list must be complete by now and stay
    // unchanged during the pass. The plan was made from the same list, so both see the same
    // blocks.
    EmitContext second{written.entries, unit.names, unit.prefix, {}, {}, &plan, unit.in_module};
    emit_function(body, unit.image, second, kept, index, nullptr);

    write_line(written.text, "uint32_t {}(Context *ctx) {{", kept.name);
    write_indented(written.text, "STACK_CHECK();");
    written.text += keep_in_locals(body);
    write_line(written.text, "}}");
    written.text += default_macros;
    written.callees = std::move(second.callees);
    return written;
}

} // namespace recompiler
