/*
 * Writes the C text that instruction translators share: calls, jumps, system calls, the fallback
 * to the interpreter, and memory transfers through spans. Branches with a known target use the
 * most direct route available, from a label in the same function, through another C function of
 * the unit, to a lookup at run time. The context of the instruction collects what was used along
 * the way: functions called, places interpreted and memory accesses. Those accesses are matched
 * against a span plan, if there is one, and the plan's declarations are written separately by
 * address. The returned Flow tells the caller whether control goes on to the next instruction.
 */
#include "recompiler/codegen/emit.h"

#include <algorithm>
#include <array>

#include "recompiler/discover/classify.h"

namespace recompiler {
namespace {

/// The system calls that the code may answer without the host.
constexpr u32 svc_release_mutex = 0x14;
constexpr u32 svc_wait_synchronization_n = 0x25;
constexpr u32 svc_get_system_tick = 0x28;

// The size of a single Thumb or ARM instruction. A Thumb BL takes two halfwords, so emit_call is
// given its link address instead.
u32 next_distance(const Instruction& in) {
    return in.thumb ? 2 : 4;
}

// `link` is odd when the return is to Thumb code, and `code` names the C function to call.
void write_call_returning(const Instruction& in, std::string_view code, u32 link) {
    in.line("CALL_RETURNING({}, {});", code, address_text_thumb(in.context.in_module, link));
}

/// The C function that begins at `key` (odd for Thumb), if the unit has one.
std::optional<std::string_view> find_callee(EmitContext& context, u32 key) {
    // A successful lookup also notes the callee in the context, so look up a function only when
    // the text is going to name it.
    const auto callee = context.function_names.find(key);
    if (callee == context.function_names.end()) return std::nullopt;
    context.callees.push_back(callee->second);
    return callee->second;
}

/// The helper of a `switch` jumps back into its caller, to a place that it has computed from its return
/// address.
bool leads_into_caller(const Instruction& in, u32 target_register) {
    // Bits 15-12 of the previous instruction name its destination; the branch must go through that
    // same register.
    return is_case_from_link(in.previous) && bits(in.previous, 12, 4) == target_register;
}

/// The console has written the call's target into the guest's code. If something else stands there at run
/// time, it is interpreted: the whole word counts as written by the console, so a change there doesn't make
/// the function stale.
Flow emit_linked_call(const Instruction& in, u32 link) {
    const std::string_view state = in.thumb ? "thumb" : "arm";
    // The word is read when the generated code runs, since its target isn't known during
    // translation.
    in.line("{{ uint32_t word = mem_read32(ctx, {});", in.ahead(0));
    in.line("if (LIKELY(recomp_is_{}_call(word))) {{", state);
    // Bit 0 of the target is the new state and the rest is the address, so the two are separated
    // before the call.
    in.line("uint32_t v = recomp_{}_target(word, {}); ctx->r[14] = {}; ctx->thumb = v & 1; "
            "ctx->r[15] = v & ~1u;",
            state, in.ahead(0), address_text_thumb(in.context.in_module, link));
    write_call_returning(in, "recomp_call", link);
    in.line("}} else {{");
    // A Thumb call is two instructions of 16 bits, so they are interpreted one after the other.
    // Memory is little-endian: the first is the low half of the word and the second the high half.
    in.line("INTERPRET({}, word{});", in.ahead(0), in.thumb ? " & 0xFFFF" : "");
    if (in.thumb) in.line("INTERPRET({}, word >> 16);", in.ahead(2));
    in.line("}} }}");
    return Flow::continues;
}

// Asks once for a pointer to the whole range. If it is null, each word is read by itself, with the
// same offsets: 0, 4 and 8 for three registers. Needs `p` in scope.
void write_loads(std::string& out, std::span<const std::string> places) {
    write_indented(out, "{{ const uint8_t *span = mem_read_span(ctx, p, {}u);", places.size() * 4);
    write_indented(out, "if (LIKELY(span)) {{");
    for (size_t i = 0; i < places.size(); ++i)
        write_indented(out, "{} = load32(span + {});", places[i], i * 4);
    write_indented(out, "}} else {{");
    for (size_t i = 0; i < places.size(); ++i)
        write_indented(out, "{} = mem_read32(ctx, p + {}u);", places[i], i * 4);
    write_indented(out, "}} }}");
}

// The counterpart of write_loads. Here `places` holds values to store, which may be expressions as
// well as registers.
void write_stores(std::string& out, std::span<const std::string> places) {
    write_indented(out, "{{ uint8_t *span = mem_write_span(ctx, p, {}u);", places.size() * 4);
    write_indented(out, "if (LIKELY(span)) {{");
    for (size_t i = 0; i < places.size(); ++i)
        write_indented(out, "store32(span + {}, {});", i * 4, places[i]);
    write_indented(out, "}} else {{");
    for (size_t i = 0; i < places.size(); ++i)
        write_indented(out, "mem_write32(ctx, p + {}u, {});", i * 4, places[i]);
    write_indented(out, "}} }}");
}

std::string span_start_text(const SpanDeclaration& span) {
    const std::string base = register_text(span.base_register);
    if (span.first_offset == 0) return base;
    // hex_text takes an unsigned number, so the sign is written apart: -8 from register 4 gives
    // `ctx->r[4] - 0x8u`.
    return fmt::format("{} {} {}", base, span.first_offset < 0 ? '-' : '+',
                       hex_text(static_cast<u32>(std::abs(span.first_offset))));
}

} // namespace

// A module's place is known only at run time, so its addresses are written relative to
// `module_base`.
std::string address_text(bool in_module, u32 address) {
    return in_module ? fmt::format("(module_base + 0x{:X}u)", address) : fmt::format("0x{:08X}u", address);
}

// Bit 0 is taken off and put back with an OR: 0x00100101 outside a module becomes `(0x00100100u |
// 1)`.
std::string address_text_thumb(bool in_module, u32 address) {
    const std::string even = address_text(in_module, address & ~1u);
    return address & 1 ? fmt::format("({} | 1)", even) : even;
}

std::string register_text(u32 number) {
    return fmt::format("ctx->r[{}]", number);
}

std::string hex_text(u32 value) {
    return fmt::format("0x{:X}u", value);
}

std::string_view condition_text(u32 condition) {
    static constexpr std::array<std::string_view, 14> macros = {
        "C_EQ", "C_NE", "C_CS", "C_CC", "C_MI", "C_PL", "C_VS",
        "C_VC", "C_HI", "C_LS", "C_GE", "C_LT", "C_GT", "C_LE",
    };
    // Conditions 14 and 15 have no macro, and at() throws for them, so callers must handle those
    // first.
    return macros.at(condition);
}

// The opcode is written into the text with 4 hex digits for Thumb and 8 for ARM, and the address
// is noted in the context. Callers must not have written part of the instruction already.
Flow emit_interpret(const Instruction& in) {
    in.line("INTERPRET({}, 0x{:0{}X}u);", in.ahead(0), in.opcode, in.thumb ? 4 : 8);
    in.context.interpret_sites.push_back(in.address);
    return Flow::continues;
}

Flow emit_call(const Instruction& in, u32 link, u32 target, bool target_thumb) {
    // Tested first, because the target of a linked call comes from memory at run time and `target`
    // must not be used.
    if (in.linked) return emit_linked_call(in, link);
    EmitContext& context = in.context;
    in.line("ctx->r[14] = {}; ctx->r[15] = {};", address_text_thumb(context.in_module, link),
            address_text(context.in_module, target));
    // The state is written only when the call changes it.
    if (target_thumb != in.thumb) in.line("ctx->thumb = {:d};", target_thumb);
    // Functions are keyed with bit 0 set for Thumb, so Thumb code at 0x100200 is sought as
    // 0x100201. Without a match, recomp_call finds the code from the registers set above.
    write_call_returning(in, find_callee(context, target | u32{target_thumb}).value_or("recomp_call"), link);
    return Flow::continues;
}

Flow emit_exchange(const Instruction& in, u32 target_register, bool with_link) {
    if (with_link) {
        // The target is copied to `v` before the link register is assigned, because it may be the
        // link register itself. Bit 0 selects the state; an ARM target also loses bit 1.
        in.line("{{ uint32_t v = {}; ctx->r[14] = {}{}; ctx->thumb = v & 1; "
                "ctx->r[15] = v & (ctx->thumb ? ~1u : ~3u); }}",
                in.operand(target_register), in.ahead(next_distance(in)), in.thumb ? " | 1" : "");
        write_call_returning(in, "recomp_call", (in.address + next_distance(in)) | u32{in.thumb});
        return Flow::continues;
    }
    // A branch through the link register is a return, and so is the jump back from a `switch`
    // helper. Other registers give an ordinary jump.
    if (target_register == link_register || leads_into_caller(in, target_register))
        in.leave("RETURN_TO_{}({});", in.thumb ? 'T' : 'A', register_text(target_register));
    else
        in.leave("JUMP_TO({});", in.operand(target_register));
    return Flow::leaves;
}

Flow emit_jump(const Instruction& in, u32 target) {
    EmitContext& context = in.context;
    if (in.linked)
        in.leave("JUMP_TO(recomp_arm_target(mem_read32(ctx, {0}), {0}));", in.ahead(0));
    else if (std::binary_search(context.entries.begin(), context.entries.end(), target))
        in.leave("goto L_{:08X};", target);
    else if (const auto callee = find_callee(context, target | u32{in.thumb}))
        in.leave("ctx->r[15] = {}; TAIL_CALL({});", address_text(context.in_module, target), *callee);
    else
        in.leave("target = {}; goto dispatch;", address_text(context.in_module, target));
    return Flow::leaves;
}

Flow emit_supervisor_call(const Instruction& in, u32 number) {
    // Each form passes the address after the instruction and the Thumb state, or the call's number
    // where there is no special macro.
    const std::string next = in.ahead(next_distance(in));
    switch (number) {
    case svc_release_mutex: in.line("SVC_RELEASE({}, {:d}u);", next, in.thumb); break;
    case svc_wait_synchronization_n: in.line("SVC_WAIT({}, {:d}u);", next, in.thumb); break;
    case svc_get_system_tick: in.line("SVC_TICK({}, {:d}u);", next, in.thumb); break;
    default: in.line("SVC({}, {});", next, hex_text(number));
    }
    return Flow::continues;
}

void emit_span_transfer(std::string& out, bool is_load, std::span<const std::string> places) {
    // For one word, a span would save nothing, so it is accessed directly. An empty list writes no
    // text.
    if (places.size() == 1 && is_load)
        write_indented(out, "{} = mem_read32(ctx, p);", places[0]);
    else if (places.size() == 1)
        write_indented(out, "mem_write32(ctx, p, {});", places[0]);
    else if (places.size() > 1)
        is_load ? write_loads(out, places) : write_stores(out, places);
}

void emit_span_declarations(std::string& out, const SpanPlan* plan, u32 address) {
    if (!plan) return;
    // The plan lists declarations by the address they belong to; most often the lookup decides
    // whether there is anything to write.
    const auto spans = plan->declarations.find(address);
    if (spans == plan->declarations.end()) return;
    for (const SpanDeclaration& span : spans->second) {
        write_indented(out, "{}uint8_t *{} = mem_{}_span(ctx, {}, {}u);", span.store ? "" : "const ",
                       span.name, span.store ? "write" : "read", span_start_text(span), span.length);
    }
}

std::optional<SpanUse> record_access(const Instruction& in, u32 base_register, i32 offset, u32 size,
                                     bool store) {
    auto& accesses = in.context.accesses;
    const auto earlier = std::find_if(accesses.rbegin(), accesses.rend(), [&](const MemoryAccess& access) {
        return access.address != in.address;
    });
    // Counts the accesses that this instruction has already recorded at the end of the list: 0 for
    // its first, 1 for the second word of a doubleword. It must be taken before push_back, which
    // would add one and may invalidate the iterator.
    const auto index = static_cast<u32>(earlier - accesses.rbegin());
    // Recorded even without a plan, so a run without one still yields the full list of accesses.
    accesses.push_back({in.address, base_register, offset, size, store});

    const SpanPlan* plan = in.context.span_plan;
    if (!plan) return std::nullopt;
    // The plan uses the same pair of address and number, so accesses must be recorded in the same
    // order as when it was made. An access that the plan doesn't cover gives nullopt.
    const auto use = plan->accesses.find({in.address, index});
    return use != plan->accesses.end() ? std::optional(use->second) : std::nullopt;
}

} // namespace recompiler
