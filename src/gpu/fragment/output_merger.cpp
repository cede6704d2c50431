/*
 * Decodes the blend, logic and stencil registers into the records that the header declares.
 * Blending and the logic operation exclude each other: one bit decides between them, and
 * `blend_state` and `logic_op` both ask `blending_is_on`. Register codes are cast straight to the
 * enums, so the enumerators must keep the registers' order.
 */
#include "gpu/fragment/output_merger.h"

#include "gpu/registers.h"

namespace gpu {

namespace {

bool blending_is_on(const Registers& registers) {
    return bit(registers[reg::color_operation], 8);
}

// The codes 0 to 14 have names; 15 acts as a factor of one.
BlendFactor blend_factor(u32 code) {
    return code == 15 ? BlendFactor::one : static_cast<BlendFactor>(code);
}

// The field has three bits, so 5, 6 and 7 can occur and mean `add`.
BlendEquation blend_equation(u32 code) {
    return code > 4 ? BlendEquation::add : static_cast<BlendEquation>(code);
}

} // namespace

std::array<f32, 4> unpack_color_register(u32 value) {
    // Red is the lowest byte: 0x800000FF is full red with an alpha of 128 / 255, about 0.5.
    const auto channel = [&](u32 k) { return static_cast<f32>(bits(value, 8 * k, 8)) / 255; };
    return {channel(0), channel(1), channel(2), channel(3)};
}

std::optional<BlendState> blend_state(const Registers& registers) {
    if (!blending_is_on(registers)) return std::nullopt;
    // 0x76760000, for example, is plain alpha blending: `source_alpha` and
    // `one_minus_source_alpha` for colour and alpha alike, both added.
    const u32 function = registers[reg::blend_function];
    return BlendState{.constant = unpack_color_register(registers[reg::blend_color]),
                      .source_rgb = blend_factor(bits(function, 16, 4)),
                      .destination_rgb = blend_factor(bits(function, 20, 4)),
                      .source_alpha = blend_factor(bits(function, 24, 4)),
                      .destination_alpha = blend_factor(bits(function, 28, 4)),
                      .rgb_equation = blend_equation(bits(function, 0, 3)),
                      .alpha_equation = blend_equation(bits(function, 8, 3))};
}

LogicOp logic_op(const Registers& registers) {
    const auto operation = static_cast<LogicOp>(bits(registers[reg::logic_op], 0, 4));
    // `copy` writes the fragment's colour as it is, which is the same as having no logic
    // operation.
    return blending_is_on(registers) || operation == LogicOp::copy ? LogicOp::off : operation;
}

std::optional<StencilState> stencil_config(const Registers& registers, bool writes_allowed) {
    const u32 test = registers[reg::stencil_test], actions = registers[reg::stencil_actions];
    const bool tests = bit(test, 0);
    // With 0xFF01FF51 the test is on as `less_or_equal`, with reference 1 and both masks 0xFF.
    const StencilState stencil{.function = tests ? static_cast<CompareFunction>(bits(test, 4, 3))
                                                 : CompareFunction::always,
                               .fail = static_cast<StencilAction>(bits(actions, 0, 3)),
                               .depth_fail = static_cast<StencilAction>(bits(actions, 4, 3)),
                               .pass = static_cast<StencilAction>(bits(actions, 8, 3)),
                               .reference = static_cast<u8>(test >> 16),
                               .compare_mask = static_cast<u8>(test >> 24),
                               .write_mask = static_cast<u8>(test >> 8)};
    const bool acts = stencil.fail != StencilAction::keep || stencil.depth_fail != StencilAction::keep ||
                      stencil.pass != StencilAction::keep;
    // With the test on the state is needed even if nothing may be written, since it can still
    // reject fragments.
    if (tests || (writes_allowed && stencil.write_mask != 0 && acts)) return stencil;
    return std::nullopt;
}

} // namespace gpu
