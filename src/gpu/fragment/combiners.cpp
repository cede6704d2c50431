/*
 * Turns the registers of the combiner stages into a `CombinerConfig`. Each stage is split into a
 * colour and an alpha function, and a stage that merely hands on the previous result is marked as
 * skipped. `combiner_config` gets the config through a cache, and `tev_uses_fragment_lighting`
 * tells from a decoded config whether a stage reads lighting.
 */
#include "gpu/fragment/combiners.h"

#include <algorithm>

#include "gpu/fragment/output_merger.h"
#include "gpu/registers.h"

namespace gpu {

namespace {

/// The registers of a combiner stage, counted from its first.
enum StageRegister : u32 { sources, operands, operations, constant, scales };

/// Only the first four stages can write to the buffer.
constexpr u32 buffer_writing_stages = 4;

// Codes up to `procedural` equal the enum's values; 13 and 14 are special, and the rest count as
// `previous`.
CombinerSource combiner_source(u32 code) {
    if (code <= static_cast<u32>(CombinerSource::procedural)) return static_cast<CombinerSource>(code);
    if (code == 13) return CombinerSource::buffer;
    return code == 14 ? CombinerSource::constant : CombinerSource::previous;
}

CombinerFunction decode_function(const u32* stage, bool alpha) {
    constexpr f32 scale_of_code[] = {1, 2, 4, 1};
    const u32 low = alpha ? 16 : 0;
    CombinerFunction function;
    for (u32 k = 0; k < 3; ++k) {
        function.sources[k] = combiner_source(bits(stage[sources], low + 4 * k, 4));
        // Operands are packed unlike the other fields, whose alpha half starts at bit 16: colour
        // has 4 bits each from bit 0, alpha 3 bits each from bit 12. Alpha operand 1 is thus in
        // bits 16 to 18.
        function.operands[k] =
            static_cast<u8>(alpha ? bits(stage[operands], 12 + 4 * k, 3) : bits(stage[operands], 4 * k, 4));
    }
    // Codes above `add_multiply` act like it, just as scale code 3 acts like code 0.
    function.operation = std::min(static_cast<CombinerOperation>(bits(stage[operations], low, 4)),
                                  CombinerOperation::add_multiply);
    function.scale = scale_of_code[bits(stage[scales], low, 2)];
    return function;
}

bool hands_on_previous(const CombinerFunction& function) {
    return function.operation == CombinerOperation::replace &&
           function.sources[0] == CombinerSource::previous && function.operands[0] == 0 &&
           function.scale == 1;
}

// Slots past the operation's source count may still name a lighting source, but the operation does
// not use them.
bool reads_lighting(const CombinerFunction& function) {
    const auto first = function.sources.begin();
    return std::any_of(first, first + source_count(function.operation), [](CombinerSource source) {
        return source == CombinerSource::fragment_primary || source == CombinerSource::fragment_secondary;
    });
}

} // namespace

size_t source_count(CombinerOperation operation) {
    switch (operation) {
    case CombinerOperation::replace: return 1;
    case CombinerOperation::interpolate:
    case CombinerOperation::multiply_add:
    case CombinerOperation::add_multiply: return 3;
    default: return 2;
    }
}

CombinerConfig decode_combiner_stages(const Registers& registers) {
    const u32 updates = registers[reg::combiner_update];
    CombinerConfig config;
    config.buffer_color = unpack_color_register(registers[reg::combiner_buffer_color]);
    for (u32 number = 0; number < combiner_stage_count; ++number) {
        const u32* words = &registers[reg::combiner_stage[number]];
        CombinerStage& stage = config.stages[number];
        stage.color = decode_function(words, false);
        stage.alpha = decode_function(words, true);
        stage.constant = unpack_color_register(words[constant]);
        // Without the limit, stage 4 would take its colour flag from bit 12, which is the alpha
        // flag of stage 0.
        stage.updates_buffer_color = number < buffer_writing_stages && bit(updates, 8 + number);
        stage.updates_buffer_alpha = number < buffer_writing_stages && bit(updates, 12 + number);
        // Looks only at the two functions, so a skipped stage can still have a buffer flag set.
        stage.skipped = hands_on_previous(stage.color) && hands_on_previous(stage.alpha);
    }
    return config;
}

const CombinerConfig& combiner_config(CombinerCache& cache, const Registers& registers) {
    const auto stage = [](u32 number) {
        return RegisterRange{reg::combiner_stage[number], reg::combiner_stage_size};
    };
    // These ranges must cover every register that `decode_combiner_stages` reads; one that is
    // newly read there has to be added here.
    return cache.get(registers,
                     {stage(0),
                      stage(1),
                      stage(2),
                      stage(3),
                      stage(4),
                      stage(5),
                      {reg::combiner_update},
                      {reg::combiner_buffer_color}},
                     decode_combiner_stages);
}

// A stage counts even if a later one discards its result. When the colour operation is
// `dot3_alpha`, the alpha function is left out. Skipped stages need no test, as they read only
// `previous`.
bool tev_uses_fragment_lighting(const CombinerConfig& config) {
    return std::any_of(config.stages.begin(), config.stages.end(), [](const CombinerStage& stage) {
        return reads_lighting(stage.color) ||
               (stage.color.operation != CombinerOperation::dot3_alpha && reads_lighting(stage.alpha));
    });
}

} // namespace gpu
