// What the function emitter and the instruction translators share: the state of one pass over a
// function, the instruction being translated, and the writers of calls, jumps and memory accesses.
//
// Span hoisting and the locals pass read this text back, so its shapes are not free: guest state is
// always named as `ctx->r[3]`, `ctx->z` or `vfp_s(ctx, 4)`, with the index written out.
#pragma once

#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "base/types.h"
#include "recompiler/codegen/select.h"
#include "recompiler/codegen/spans.h"
#include "recompiler/codegen/text.h"

namespace recompiler {

inline constexpr u32 stack_register = 13;
inline constexpr u32 link_register = 14;
inline constexpr u32 pc_register = 15;

/// One pass over one function.
struct EmitContext {
    std::span<const u32> entries; // ascending
    const FunctionNames& function_names;
    std::string_view prefix; // of the unit's symbols
    std::vector<u32> interpret_sites;
    std::vector<MemoryAccess> accesses;
    const SpanPlan* span_plan = nullptr;   // none in the first pass
    bool in_module = false;                // addresses are offsets from `module_base`
    std::vector<std::string_view> callees; // may name one several times
    u32 unspent = 0; // what the block has been charged for the instructions after the present one
};

std::string address_text(bool in_module, u32 address);
/// For a return address: bit 0, set for Thumb, is written as `| 1`.
std::string address_text_thumb(bool in_module, u32 address);
std::string register_text(u32 number);
std::string hex_text(u32 value);
/// The macro for a condition field of 0 to 13.
std::string_view condition_text(u32 condition);

/// The instruction that a translator is given, with the text it appends to.
struct Instruction {
    std::string& out;
    EmitContext& context;
    u32 address = 0;
    u32 opcode = 0; // an ARM word, or a Thumb instruction's first halfword
    bool thumb = false;
    bool linked = false; // the console writes the branch's target into the guest's code
    u32 previous = 0;    // the ARM word before it

    u32 field(u32 low, u32 count) const { return bits(opcode, low, count); }
    bool flag(u32 bit) const { return field(bit, 1) != 0; }
    /// The four bits of a register's number.
    u32 reg(u32 low) const { return field(low, 4); }

    /// The text of the address `distance` bytes after this instruction's.
    std::string ahead(u32 distance) const { return address_text(context.in_module, address + distance); }
    /// A register as an operand. PC reads two instructions ahead.
    std::string operand(u32 number) const {
        return number == pc_register ? ahead(thumb ? 4 : 8) : register_text(number);
    }
    /// For the few ARM operands where PC reads three instructions ahead.
    std::string late_operand(u32 number) const {
        return number == pc_register ? ahead(12) : register_text(number);
    }

    template <class... Args> void line(fmt::format_string<Args...> format, Args&&... args) const {
        write_indented(out, format, std::forward<Args>(args)...);
    }
    /// Writes a line that leaves the block, after giving back the charge for the instructions that it skips.
    template <class... Args> void leave(fmt::format_string<Args...> format, Args&&... args) const {
        if (context.unspent != 0) line("BUDGET_LEFT += {};", context.unspent);
        line(format, std::forward<Args>(args)...);
    }
};

/// Whether execution can go on at the next instruction.
enum class Flow : u8 { continues, leaves };

/// Leaves the instruction to the host's interpreter.
Flow emit_interpret(const Instruction& in);

/// BL, or BLX to an address. `link` has bit 0 set in Thumb code.
Flow emit_call(const Instruction& in, u32 link, u32 target, bool target_thumb);

/// BX, or BLX when `with_link`, through a register.
Flow emit_exchange(const Instruction& in, u32 target_register, bool with_link);

/// B: a goto inside the function, a tail call to a known function, else through dispatch.
Flow emit_jump(const Instruction& in, u32 target);

Flow emit_supervisor_call(const Instruction& in, u32 number);

/// Moves words between `places` and memory from the local `p` upwards, with one page look-up for all of them.
void emit_span_transfer(std::string& out, bool is_load, std::span<const std::string> places);

/// Declares the spans that the plan places before the instruction at `address`.
void emit_span_declarations(std::string& out, const SpanPlan* plan, u32 address);

/// Notes an access at a register plus a constant, and gives its place in a span if it has one.
std::optional<SpanUse> record_access(const Instruction& in, u32 base_register, i32 offset, u32 size,
                                     bool store);

} // namespace recompiler
