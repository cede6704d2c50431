/*
 * Appends the GLSL for single instructions to a `GlslBody`. A computing instruction becomes a
 * braced scope that copies its sources into `a`, `b` and `c` and then stores an expression made of
 * them. A flow instruction becomes code that sets `pc` and, where needed, changes the block stack;
 * closing finished blocks is left to the loop around it. The flow half mirrors `follow` and
 * `condition_holds`, so a change of behaviour must be made in both places.
 */
#include "gpu/shader/glsl/instruction.h"

#include <algorithm>

#include "gpu/shader/flow.h"
#include "gpu/shader/reachable.h"

namespace gpu {

namespace {

using enum PicaOpcode;

constexpr std::string_view letters = "xyzw";

// Naming an input also sets its bit in `used_inputs`, from which the translator decides which `v`
// variables to declare. A register read that bypassed this function could name an undeclared
// variable.
std::string register_text(GlslBody& body, const SourceOperand& source) {
    if (source.index < first_temporary) {
        body.used_inputs |= static_cast<u16>(1 << source.index);
        return fmt::format("v{}", source.index);
    }
    if (source.index < first_uniform) return fmt::format("temps[{}]", source.index - first_temporary);
    const u32 uniform = source.index - first_uniform;
    if (source.relative == Relative::none) return fmt::format("floats[{}]", uniform);
    // `Relative::none` comes before the address components, so subtracting 1 turns the enumerator
    // into an index into `letters`. The third component, `address.z`, holds `aL`.
    return fmt::format("uniform_at({} + address.{})", uniform,
                       letters[static_cast<size_t>(source.relative) - 1]);
}

std::string source_text(GlslBody& body, const SourceOperand& source) {
    std::string text = register_text(body, source), swizzle;
    for (const u8 component : source.swizzle) swizzle += letters[component];
    if (swizzle != letters) text += '.' + swizzle;
    // In GLSL a swizzle binds tighter than the minus sign, so `-v1.yyyy` negates the swizzled
    // vector and needs no parentheses.
    return source.negate ? '-' + text : text;
}

/// The expression for an instruction's result, made of its sources `a`, `b` and `c`.
std::string_view value_text(PicaOpcode opcode) {
    switch (opcode) {
    case Add: return "a + b";
    case Mul: return "multiply4(a, b)";
    case Mad:
    case MadI: return "multiply4(a, b) + c";
    case Dp3: return "vec4(dot3(a, b))";
    case Dp4: return "vec4(dot4(a, b))";
    case Dph:
    case DphI: return "vec4(dot3(a, b) + b.w)";
    case Dst:
    case DstI: return "vec4(1.0, multiply(a.y, b.y), a.z, b.w)";
    case Ex2: return "vec4(exp2(a.x))";
    case Lg2: return "vec4(log2(a.x))";
    case LitP: return "vec4(max(a.x, 0.0), clamp(a.y, -127.9961, 127.9961), 0.0, max(a.w, 0.0))";
    case Sge:
    case SgeI: return "vec4(greaterThanEqual(a, b))";
    case Slt:
    case SltI: return "vec4(lessThan(a, b))";
    case Flr: return "floor(a)";
    // GLSL's own max and min may give either side when one is NaN.
    case Max:
        return "vec4(a.x > b.x ? a.x : b.x, a.y > b.y ? a.y : b.y, a.z > b.z ? a.z : b.z, "
               "a.w > b.w ? a.w : b.w)";
    case Min:
        return "vec4(a.x < b.x ? a.x : b.x, a.y < b.y ? a.y : b.y, a.z < b.z ? a.z : b.z, "
               "a.w < b.w ? a.w : b.w)";
    case Rcp: return "vec4(1.0 / a.x)";
    case Rsq: return "vec4(1.0 / sqrt(a.x))";
    default: return "a";
    }
}

std::string glsl_compare_expr(Comparison comparison, std::string_view a, std::string_view b) {
    switch (comparison) {
    case Comparison::equal: return fmt::format("{} == {}", a, b);
    // Written as the negation of equality, so a NaN on either side makes it true.
    case Comparison::not_equal: return fmt::format("!({} == {})", a, b);
    case Comparison::less: return fmt::format("{} < {}", a, b);
    case Comparison::less_equal: return fmt::format("{} <= {}", a, b);
    case Comparison::greater: return fmt::format("{} > {}", a, b);
    case Comparison::greater_equal: return fmt::format("{} >= {}", a, b);
    default: return "true";
    }
}

// `LitP` and `Cmp` set the condition flags, so they count even with an empty mask. `Mova` has only
// x and y to write. Skipping the rest before their sources are turned into text also keeps inputs
// that are read for nothing out of `used_inputs`.
bool has_effect(const DecodedInstruction& instruction) {
    if (instruction.opcode == LitP || instruction.opcode == Cmp) return true;
    if (instruction.opcode == Mova) return instruction.writes(0) || instruction.writes(1);
    return writes_register(instruction.opcode) && instruction.mask != 0;
}

void write_result(GlslBody& body, const DecodedInstruction& instruction) {
    const std::string destination = instruction.dest < first_temporary
                                        ? fmt::format("outputs[{}]", instruction.dest)
                                        : fmt::format("temps[{}]", instruction.dest - first_temporary);
    const std::string_view value = value_text(instruction.opcode);
    // A full mask assigns the whole vector; any other goes through `result`, so that unselected
    // components keep their old value. The destination may also be a source, because the
    // expression reads the copies `a`, `b` and `c`.
    if (instruction.mask == 0xF) return body.line("    {} = {};", destination, value);
    body.line("    vec4 result = {};", value);
    for (unsigned i = 0; i < letters.size(); ++i)
        if (instruction.writes(i)) body.line("    {}.{} = result.{};", destination, letters[i], letters[i]);
}

// The text form of `condition_holds` for a single invocation: a flag that is wanted false is
// negated before the two are joined.
std::string flags_test(const DecodedInstruction& instruction) {
    const std::string x = instruction.wanted_x() ? "condition.x" : "!condition.x";
    const std::string y = instruction.wanted_y() ? "condition.y" : "!condition.y";
    switch (instruction.join()) {
    case ConditionJoin::either: return fmt::format("({} || {})", x, y);
    case ConditionJoin::both: return fmt::format("({} && {})", x, y);
    case ConditionJoin::x_only: return x;
    default: return y;
    }
}

std::string condition_text(const DecodedInstruction& instruction) {
    if (tests_flags(instruction.opcode)) return flags_test(instruction);
    if (instruction.opcode == Break || instruction.opcode == Call) return "true";
    // Each bool uniform is one bit of `bools`: uniform 3 gives `((bools & 8u) != 0u)`. For `JmpU`,
    // bit 0 of the instruction word negates this, as in `uniform_condition_holds`.
    const std::string set = fmt::format("((bools & {}u) != 0u)", 1u << instruction.bool_uniform());
    return instruction.opcode == JmpU && bit(instruction.word, 0) ? '!' + set : set;
}

std::string enter_text(u32 start, u32 count, u32 resume) {
    return fmt::format("enter({}u, {}u, {}u)", start, count, resume);
}

// Both arms set `pc`, so the dispatch loop has a definite place to go on. Doubled braces in these
// format strings come out as single ones.
void write_choice(GlslBody& body, std::string_view condition, std::string_view pc_if,
                  std::string_view pc_else) {
    body.line("if ({}) {{", condition);
    body.line("    pc = {};", pc_if);
    body.line("}} else {{");
    body.line("    pc = {};", pc_else);
    body.line("}}");
}

// Pops blocks up to and including the innermost loop, then goes on at that loop's return point.
// Calls and branches opened inside the loop are dropped on the way. If there is no loop, the stack
// ends up empty and `next` keeps the following instruction, as in `leave_loop`.
void write_break(GlslBody& body, std::string_view condition, u32 next) {
    body.line("{{");
    body.line("    uint next = {}u;", next);
    body.line("    if ({}) {{", condition);
    body.line("        while (blocks > 0) {{");
    body.line("            blocks--;");
    body.line("            if (block_loop[blocks]) {{");
    body.line("                next = block_return[blocks];");
    body.line("                break;");
    body.line("            }}");
    body.line("        }}");
    body.line("    }}");
    body.line("    pc = next;");
    body.line("}}");
}

void write_loop(GlslBody& body, u32 int_uniform, u32 start, u32 end) {
    body.line("{{");
    body.line("    ivec4 integer = integers[{}];", int_uniform);
    body.line("    address.z = integer.y;");
    // With a full stack the loop is not recorded: `pc` still goes to the body, which is then
    // passed through once without repeating. The fields are filled at index `blocks` before it is
    // raised, so the entry becomes the new top.
    body.line("    if (blocks < {}) {{", max_glsl_blocks);
    body.line("        block_end[blocks] = {}u;", end);
    body.line("        block_return[blocks] = {}u;", end);
    body.line("        block_repeat[blocks] = uint(integer.x);");
    body.line("        block_increment[blocks] = integer.z;");
    body.line("        block_start[blocks] = {}u;", start);
    body.line("        block_loop[blocks] = true;");
    body.line("        blocks++;");
    body.line("    }}");
    body.line("    pc = {}u;", start);
    body.line("}}");
}

} // namespace

void glsl_instruction_expr(GlslBody& body, const DecodedInstruction& instruction) {
    if (!has_effect(instruction)) return;
    const PicaOpcode opcode = instruction.opcode;
    // The braces give each instruction its own scope; without them the second one in a function
    // would declare `a` again.
    body.line("{{");
    const SourceOperand sources[] = {instruction.src1, instruction.src2, instruction.src3};
    for (size_t i = 0; i < source_count(opcode); ++i)
        body.line("    vec4 {} = {};", "abc"[i], source_text(body, sources[i]));

    // `LitP` sets the flags here and still reaches the last branch below, which writes its
    // register.
    if (opcode == LitP) body.line("    condition = bvec2(a.x >= 0.0, a.w >= 0.0);");
    if (opcode == Cmp) {
        body.line("    condition = bvec2({}, {});",
                  glsl_compare_expr(instruction.comparison(0), "a.x", "b.x"),
                  glsl_compare_expr(instruction.comparison(1), "a.y", "b.y"));
    } else if (opcode == Mova) {
        if (instruction.writes(0)) body.line("    address.x = to_int(a.x);");
        if (instruction.writes(1)) body.line("    address.y = to_int(a.y);");
    } else {
        write_result(body, instruction);
    }
    body.line("}}");
}

void glsl_flow_instruction(GlslBody& body, const DecodedInstruction& instruction, u32 next) {
    const u32 target = instruction.target(), length = instruction.length();
    const std::string condition = condition_text(instruction);
    switch (instruction.opcode) {
    case Break:
    case BreakC: return write_break(body, condition, next);
    case Call:
    case CallC:
    case CallU:
        return write_choice(body, condition, enter_text(target, length, next), fmt::format("{}u", next));
    case IfU:
    case IfC:
        // `target` is the start of the else side. With `next` 11, target 14 and length 3, the
        // sides are `enter(11u, 3u, 17u)` and `enter(14u, 3u, 17u)`. The `max` keeps the unsigned
        // difference from wrapping when the target lies before `next`; the first side is then
        // empty.
        return write_choice(body, condition, enter_text(next, std::max(target, next) - next, target + length),
                            enter_text(target, length, target + length));
    // `target` is the last instruction of the body, so the loop ends one past it.
    case Loop: return write_loop(body, instruction.int_uniform(), next, target + 1);
    default: return body.line("pc = {} ? {}u : {}u;", condition, target, next);
    }
}

} // namespace gpu
