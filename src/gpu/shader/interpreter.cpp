#include "gpu/shader/interpreter.h"

#include <algorithm>
#include <cmath>

#include <fmt/ranges.h>

#include "base/sat.h"
#include "gpu/log.h"
#include "gpu/shader/arithmetic.h"

namespace gpu {

namespace {

using enum PicaOpcode;

enum Component : unsigned { x, y, z, w };

/// Zero times infinity is zero here.
f32 multiply(f32 a, f32 b) {
    const f32 product = a * b;
    return std::isnan(product) && !std::isnan(a) && !std::isnan(b) ? 0.0f : product;
}

f32 dot3(const Vec4& a, const Vec4& b) {
    return multiply(a[x], b[x]) + multiply(a[y], b[y]) + multiply(a[z], b[z]);
}

f32 positive_part(f32 value) {
    return value > 0 ? value : 0.0f;
}

Vec4 all(f32 value) {
    return {value, value, value, value};
}

Vec4 each(auto component) {
    return {component(x), component(y), component(z), component(w)};
}

/// What an instruction that writes a register makes of its sources.
Vec4 compute(PicaOpcode opcode, const Vec4& a, const Vec4& b, const Vec4& c) {
    constexpr f32 limit = specular_exponent_limit;
    switch (opcode) {
    case Add: return each([&](unsigned i) { return a[i] + b[i]; });
    case Mul: return each([&](unsigned i) { return multiply(a[i], b[i]); });
    case Mad:
    case MadI: return each([&](unsigned i) { return multiply(a[i], b[i]) + c[i]; });
    case Dp3: return all(dot3(a, b));
    case Dp4: return all(dot3(a, b) + multiply(a[w], b[w]));
    case Dph:
    case DphI: return all(dot3(a, b) + b[w]);
    case Dst:
    case DstI: return {1, multiply(a[y], b[y]), a[z], b[w]};
    case Ex2: return all(shader_exp2(a[x]));
    case Lg2: return all(shader_log2(a[x]));
    case LitP: return {positive_part(a[x]), std::clamp(a[y], -limit, limit), 0, positive_part(a[w])};
    case Sge:
    case SgeI: return each([&](unsigned i) { return a[i] >= b[i] ? 1.0f : 0.0f; });
    case Slt:
    case SltI: return each([&](unsigned i) { return a[i] < b[i] ? 1.0f : 0.0f; });
    case Flr: return each([&](unsigned i) { return std::floor(a[i]); });
    case Max: return each([&](unsigned i) { return a[i] > b[i] ? a[i] : b[i]; });
    case Min: return each([&](unsigned i) { return a[i] < b[i] ? a[i] : b[i]; });
    case Rcp: return all(1 / a[x]);
    case Rsq: return all(1 / std::sqrt(a[x]));
    default: return a;
    }
}

/// A uniform beyond the last reads as zeros.
Vec4 source_register(const ShaderState& unit, const InterpreterState& state, u32 index, Relative relative) {
    if (index < first_temporary) return state.inputs[index];
    if (index < first_uniform) return state.temporaries[index - first_temporary];
    const i32 offsets[] = {0, state.a0x, state.a0y, state.flow.aL};
    const u32 uniform = index - first_uniform + static_cast<u32>(offsets[static_cast<size_t>(relative)]);
    return uniform < float_uniform_count ? unit.float_uniforms[uniform] : Vec4{};
}

Vec4 fetch(const ShaderState& unit, const InterpreterState& state, const SourceOperand& operand) {
    const Vec4 value = source_register(unit, state, operand.index, operand.relative);
    return each(
        [&](unsigned i) { return operand.negate ? -value[operand.swizzle[i]] : value[operand.swizzle[i]]; });
}

void write_result(InterpreterState& state, const DecodedInstruction& instruction, const Vec4& result) {
    const u32 dest = instruction.dest;
    Vec4& target = dest < first_temporary ? state.outputs[dest] : state.temporaries[dest - first_temporary];
    for (unsigned i = x; i <= w; ++i)
        if (instruction.writes(i)) target[i] = result[i];
}

void execute_arithmetic(const ShaderState& unit, InterpreterState& state,
                        const DecodedInstruction& instruction) {
    const PicaOpcode opcode = instruction.opcode;
    const Vec4 a = fetch(unit, state, instruction.src1);
    const Vec4 b = fetch(unit, state, instruction.src2);
    const Vec4 c = has_three_sources(opcode) ? fetch(unit, state, instruction.src3) : Vec4{};

    if (writes_register(opcode)) write_result(state, instruction, compute(opcode, a, b, c));
    switch (opcode) {
    case LitP:
        state.cmp_x = a[x] >= 0;
        state.cmp_y = a[w] >= 0;
        break;
    case Cmp:
        state.cmp_x = shader_compare(instruction.comparison(x), a[x], b[x]);
        state.cmp_y = shader_compare(instruction.comparison(y), a[y], b[y]);
        break;
    case Mova:
        if (instruction.writes(x)) state.a0x = base::sat<i32>(a[x]);
        if (instruction.writes(y)) state.a0y = base::sat<i32>(a[y]);
        break;
    case Unknown: shader_log.debug("unimplemented shader opcode {}", opcode_text(instruction.word)); break;
    default: break;
    }
}

void execute_flow(const ShaderState& unit, InterpreterState& state, const DecodedInstruction& instruction,
                  EmitBuffer* emit) {
    if (emit && instruction.opcode == SetEmit) set_emit(*emit, instruction);
    if (emit && instruction.opcode == Emit) emit_vertex(*emit, state.outputs);
    const bool holds = tests_flags(instruction.opcode)
                           ? bit(condition_holds(instruction, state.cmp_x, state.cmp_y), 0)
                           : uniform_condition_holds(instruction, unit);
    follow(state.flow, instruction, unit, holds);
}

/// Each source's index as the word has it, and what that register holds.
using TracedOperands = std::vector<std::pair<u32, Vec4>>;

TracedOperands collect_operands(const ShaderState& unit, const InterpreterState& state,
                                const DecodedInstruction& instruction) {
    TracedOperands operands;
    for (const SourceOperand& operand : {instruction.src1, instruction.src2, instruction.src3})
        operands.emplace_back(operand.index, source_register(unit, state, operand.index, Relative::none));
    if (!has_three_sources(instruction.opcode)) operands.pop_back();
    return operands;
}

/// Says whether there was a NaN.
bool report_first_nan(const InterpreterState& state, const DecodedInstruction& instruction,
                      const TracedOperands& operands) {
    if (std::none_of(state.temporaries.begin(), state.temporaries.end(), has_nan) &&
        std::none_of(state.outputs.begin(), state.outputs.end(), has_nan))
        return false;
    nan_log.trace("first NaN at pc {}: 0x{:08x} {}, operands {}, address registers {}, temporaries {}",
                  state.flow.pc, instruction.word, opcode_text(instruction.word), operands,
                  std::tuple(state.a0x, state.a0y, state.flow.aL), state.temporaries);
    return true;
}

} // namespace

void run_interpreter(const ShaderState& unit, InterpreterState& state, EmitBuffer* emit) {
    state.outputs = {};
    state.temporaries.fill(default_vector);
    state.a0x = state.a0y = 0;
    state.cmp_x = state.cmp_y = false;
    state.flow.start(unit.entry_point);

    bool tracing = nan_log.enabled(base::LogLevel::trace);
    while (unwind(state.flow)) {
        const DecodedInstruction& instruction = unit.program_info->instructions[state.flow.pc];
        if (is_flow(instruction.opcode)) {
            execute_flow(unit, state, instruction, emit);
            continue;
        }
        const TracedOperands operands =
            tracing ? collect_operands(unit, state, instruction) : TracedOperands{};
        execute_arithmetic(unit, state, instruction);
        if (tracing && report_first_nan(state, instruction, operands)) tracing = false;
        state.flow.advance(1);
    }
}

} // namespace gpu
