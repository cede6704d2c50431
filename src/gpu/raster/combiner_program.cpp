/*
 * Runs the combiner stages once on symbols instead of numbers. A table gives, for each source and
 * channel, the plane or constant that holds its value at that point. Each stage looks its operands
 * up there, appends the steps that it needs, and its four results become the `previous` source of
 * the next stage. At the end, steps that don't contribute to the final colour are dropped, so the
 * table must be followed in stage order but the steps need not all survive.
 */
#include "gpu/raster/combiner_program.h"

namespace gpu {

namespace {

using Color = std::array<CombinerValue, 4>;
using SourceColors = std::array<Color, static_cast<size_t>(CombinerSource::previous) + 1>;

constexpr u32 alpha = 3;

Color& color_of(SourceColors& sources, CombinerSource source) {
    return sources[static_cast<size_t>(source)];
}

Color constant_color(const std::array<f32, 4>& color) {
    return {{{.offset = color[0]}, {.offset = color[1]}, {.offset = color[2]}, {.offset = color[3]}}};
}

Color planes_from(u32 first) {
    return {{{first}, {first + 1}, {first + 2}, {first + 3}}};
}

// The table as the first stage sees it: `previous` is the primary colour, and the buffer keeps the
// default value, which is zero. The constant is filled in by each stage.
SourceColors initial_sources(const FragmentState& state) {
    const Color opaque_black = constant_color({0, 0, 0, 1});
    const Color primary = planes_from(source_plane(CombinerSource::primary));
    SourceColors sources;
    const auto provide = [&](CombinerSource source, bool computed, const Color& otherwise) {
        color_of(sources, source) = computed ? planes_from(source_plane(source)) : otherwise;
    };
    provide(CombinerSource::fragment_primary, state.lighting != nullptr, primary);
    provide(CombinerSource::fragment_secondary, state.lighting != nullptr, opaque_black);
    provide(CombinerSource::texture0, state.textures[0].enabled, opaque_black);
    provide(CombinerSource::texture1, state.textures[1].enabled, opaque_black);
    provide(CombinerSource::texture2, state.textures[2].enabled, opaque_black);
    provide(CombinerSource::procedural, state.procedural.has_value(), opaque_black);
    color_of(sources, CombinerSource::primary) = primary;
    color_of(sources, CombinerSource::previous) = primary;
    return sources;
}

/// `value` must not be inverted already: 1 - (1 - x) is not always x.
CombinerValue inverted_if(bool invert, CombinerValue value) {
    return invert ? CombinerValue{value.plane, -1, 1 - value.offset} : value;
}

// An odd operand is the inverted form of the even one before it: 2 is alpha and 3 is 1 - alpha. 8
// picks green and 12 picks blue for all three channels. Operands without a case give the channel
// itself, not inverted.
CombinerValue color_operand(const Color& source, u8 operand, u32 channel) {
    const bool invert = operand % 2 == 1;
    switch (operand / 2) {
    case 0: return inverted_if(invert, source[channel]);
    case 1: return inverted_if(invert, source[alpha]);
    case 2: return inverted_if(invert, source[0]);
    case 4: return inverted_if(invert, source[1]);
    case 6: return inverted_if(invert, source[2]);
    default: return source[channel];
    }
}

CombinerValue alpha_operand(const Color& source, u8 operand) {
    // The operand must be below 8, as the table has four entries. For example, 5 gives entry 2 and
    // is odd, so it means 1 - green.
    constexpr u32 channels[] = {alpha, 0, 1, 2};
    return inverted_if(operand % 2 == 1, source[channels[operand / 2]]);
}

// Returns where the result can be found. A plain copy needs no step and hands its input on. An
// inverted input does get a step, so that every value in the source table has a factor of 1, as
// `inverted_if` requires.
CombinerValue append_step(CombinerProgram& program, CombinerStep step) {
    const bool only_copies =
        step.operation == CombinerOperation::replace && step.scale == 1 && step.inputs[0].factor == 1;
    if (only_copies) return step.inputs[0];
    step.result_plane = zero_plane + 1 + program.step_count;
    program.steps[program.step_count++] = step;
    return {step.result_plane};
}

bool is_dot_product(CombinerOperation operation) {
    return operation == CombinerOperation::dot3 || operation == CombinerOperation::dot3_alpha;
}

CombinerStep dot_product_step(const CombinerFunction& color, SourceColors& sources, f32 scale) {
    CombinerStep step{.operation = CombinerOperation::dot3, .inputs = {}, .scale = scale};
    // Inputs 0 to 2 are the channels of the first source and 3 to 5 those of the second: k = 4 is
    // the second source's green.
    for (u32 k = 0; k < step.inputs.size(); ++k)
        step.inputs[k] = color_operand(color_of(sources, color.sources[k / 3]), color.operands[k / 3], k % 3);
    return step;
}

CombinerStep channel_step(const CombinerFunction& function, SourceColors& sources, u32 channel) {
    // A dot product in the alpha function has no meaning for a single channel, so it acts as a
    // copy of the first source.
    const auto operation =
        is_dot_product(function.operation) ? CombinerOperation::replace : function.operation;
    CombinerStep step{.operation = operation, .inputs = {}, .scale = function.scale};
    for (size_t k = 0; k < source_count(operation); ++k) {
        const Color& source = color_of(sources, function.sources[k]);
        step.inputs[k] = channel == alpha ? alpha_operand(source, function.operands[k])
                                          : color_operand(source, function.operands[k], channel);
    }
    return step;
}

Color compile_stage(CombinerProgram& program, const CombinerStage& stage, SourceColors& sources) {
    color_of(sources, CombinerSource::constant) = constant_color(stage.constant);
    Color output;
    if (is_dot_product(stage.color.operation)) {
        output.fill(append_step(program, dot_product_step(stage.color, sources, stage.color.scale)));
    } else {
        for (u32 channel = 0; channel < alpha; ++channel)
            output[channel] = append_step(program, channel_step(stage.color, sources, channel));
    }
    // The combined dot product takes the place of the alpha function, of which only the scale is
    // used. It needs a second step because the two scales may differ.
    output[alpha] = append_step(program, stage.color.operation == CombinerOperation::dot3_alpha
                                             ? dot_product_step(stage.color, sources, stage.alpha.scale)
                                             : channel_step(stage.alpha, sources, alpha));
    return output;
}

// Walks backwards from the result. A step reads only planes of earlier steps, so by the time it is
// reached all its readers have been looked at, and one pass is enough. The mask has 64 bits, so
// plane numbers must stay below 64.
void remove_unread_steps(CombinerProgram& program) {
    const auto is_read = [&](const CombinerStep& step) {
        return (program.planes_read >> step.result_plane & 1) != 0;
    };
    const auto mark_read = [&](const auto& values) {
        for (const CombinerValue& value : values) program.planes_read |= u64{1} << value.plane;
    };
    mark_read(program.result);
    for (u32 k = program.step_count; k-- > 0;) {
        if (is_read(program.steps[k])) mark_read(program.steps[k].inputs);
    }
    u32 kept = 0;
    for (u32 k = 0; k < program.step_count; ++k) {
        // Steps move up but keep their result planes, so inputs that name those planes stay valid.
        if (is_read(program.steps[k])) program.steps[kept++] = program.steps[k];
    }
    program.step_count = kept;
}

} // namespace

CombinerProgram compile_combiners(const FragmentState& state) {
    CombinerProgram program;
    SourceColors sources = initial_sources(state);
    Color& previous = color_of(sources, CombinerSource::previous);
    Color next_buffer = constant_color(state.combiners->buffer_color);
    // A skipped stage leaves `previous` alone but still moves the buffer on. Stage 1 reads the
    // buffer's initial colour, and stage 2 is the first that can see what stage 0 stored.
    for (const CombinerStage& stage : state.combiners->stages) {
        if (!stage.skipped) previous = compile_stage(program, stage, sources);
        // What a stage puts into the buffer can be read only two stages later.
        color_of(sources, CombinerSource::buffer) = next_buffer;
        for (u32 channel = 0; channel < 4; ++channel) {
            if (channel == alpha ? stage.updates_buffer_alpha : stage.updates_buffer_color)
                next_buffer[channel] = previous[channel];
        }
    }
    program.result = previous;
    remove_unread_steps(program);
    return program;
}

} // namespace gpu
