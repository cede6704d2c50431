
// The six stages that mix a fragment's colours and textures into one colour. Each has a function for the
// colour in the low half of its words and one for alpha in the high half.

const uint dot3 = 6u, dot3_alpha = 7u;

vec4 primary_color, previous_color;

// What a stage writes to the buffer can be read from the second stage after it.
vec4 buffer_color, next_buffer_color;

vec4 combiner_source(uint source, vec4 constant) {
    return source == 0u    ? primary_color
           : source == 1u  ? fragment_primary
           : source == 2u  ? fragment_secondary
           : source < 7u   ? texture_color(source - 3u)
           : source == 13u ? buffer_color
           : source == 14u ? constant
                           : previous_color;
}

// An operand's lowest bit asks for one minus the value. The codes without a meaning give the colour as it is.
vec3 color_operand(vec4 source, uint code) {
    uint choice = code >> 1;
    vec3 value = choice == 1u   ? source.aaa
                 : choice == 2u ? source.rrr
                 : choice == 4u ? source.ggg
                 : choice == 6u ? source.bbb
                                : source.rgb;
    return bit(code, 0u) && (choice == 1u || choice % 2u == 0u) ? 1.0 - value : value;
}

float alpha_operand(vec4 source, uint code) {
    uint choice = code >> 1;
    float value = choice == 0u ? source.a : choice == 1u ? source.r : choice == 2u ? source.g : source.b;
    return bit(code, 0u) ? 1.0 - value : value;
}

vec4 combiner_input(CombinerStage stage, uint k) {
    vec4 constant = unpackUnorm4x8(stage.constant);
    vec4 for_color = combiner_source(bits(stage.sources, 4u * k, 4u), constant);
    vec4 for_alpha = combiner_source(bits(stage.sources, 16u + 4u * k, 4u), constant);
    return vec4(color_operand(for_color, bits(stage.operands, 4u * k, 4u)),
                alpha_operand(for_alpha, bits(stage.operands, 12u + 4u * k, 3u)));
}

// The result is not clamped yet: no scale is below 1, so one clamp after scaling is enough.
vec4 operate(uint operation, vec4 a, vec4 b, vec4 c) {
    return operation == 1u   ? a * b
           : operation == 2u ? a + b
           : operation == 3u ? a + b - 0.5
           : operation == 4u ? a * c + b * (1.0 - c)
           : operation == 5u ? a - b
           : operation == 8u ? a * b + c
           : operation > 8u  ? min(a + b, 1.0) * c
                             : a;
}

float combiner_scale(uint code) {
    return float(1u << code % 3u);
}

vec4 stage_result(CombinerStage stage) {
    vec4 a = combiner_input(stage, 0u), b = combiner_input(stage, 1u), c = combiner_input(stage, 2u);
    uint color_operation = bits(stage.operations, 0u, 4u), alpha_operation = bits(stage.operations, 16u, 4u);
    vec4 result = vec4(operate(color_operation, a, b, c).rgb, operate(alpha_operation, a, b, c).a);

    float product = dot(2.0 * a.rgb - 1.0, 2.0 * b.rgb - 1.0);
    if (color_operation == dot3) result.rgb = vec3(product);
    if (color_operation == dot3_alpha) result = vec4(product);

    result.rgb *= combiner_scale(bits(stage.scales, 0u, 2u));
    result.a *= combiner_scale(bits(stage.scales, 16u, 2u));
    return clamp(result, 0.0, 1.0);
}

// Only the first four stages can write to the buffer.
void advance_buffer(uint number) {
    uint updates = number < 4u ? keyed(key_buffer_update, state.buffer_update) : 0u;
    buffer_color = next_buffer_color;
    if (bit(updates, 8u + number)) next_buffer_color.rgb = previous_color.rgb;
    if (bit(updates, 12u + number)) next_buffer_color.a = previous_color.a;
}

void run_stage_from_key(uint number, uint sources, uint operands, uint operations, uint scales) {
    uint constant = state.stages[number].constant;
    previous_color = stage_result(CombinerStage(sources, operands, operations, constant, scales));
    advance_buffer(number);
}

void run_stage_from_block(uint number) {
    CombinerStage stage = state.stages[number];
    bool hands_on = (stage.sources & 0x000F000Fu) == 0x000F000Fu &&
                    ((stage.operands & 0x700Fu) | stage.operations | stage.scales) == 0u;
    if (!hands_on) previous_color = stage_result(stage);
    advance_buffer(number);
}

vec4 combine() {
    previous_color = primary_color;
    buffer_color = vec4(0.0);
    next_buffer_color = unpackUnorm4x8(state.buffer_color);
    if (key_generic != 0u) {
        for (uint number = 0u; number < 6u; ++number) run_stage_from_block(number);
    } else {
        run_stage_from_key(0u, key_sources0, key_operands0, key_operations0, key_scales0);
        run_stage_from_key(1u, key_sources1, key_operands1, key_operations1, key_scales1);
        run_stage_from_key(2u, key_sources2, key_operands2, key_operations2, key_scales2);
        run_stage_from_key(3u, key_sources3, key_operands3, key_operations3, key_scales3);
        run_stage_from_key(4u, key_sources4, key_operands4, key_operations4, key_scales4);
        run_stage_from_key(5u, key_sources5, key_operands5, key_operations5, key_scales5);
    }
    return previous_color;
}
