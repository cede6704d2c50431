// The tests that a fragment must pass and the ways it is merged into the colour buffer, decoded from the
// registers. The rasterizer and the hardware renderer share these records; their codes go into the renderer's
// pipeline keys.
#pragma once

#include <array>
#include <optional>

#include "gpu/registers.h"

namespace gpu {

enum class CompareFunction : u8 {
    never,
    always,
    equal,
    not_equal,
    less,
    less_or_equal,
    greater,
    greater_or_equal,
    off = 255,
};

enum class StencilAction : u8 {
    keep,
    zero,
    replace,
    increment,
    decrement,
    invert,
    increment_wrap,
    decrement_wrap
};

enum class BlendFactor : u8 {
    zero,
    one,
    source_color,
    one_minus_source_color,
    destination_color,
    one_minus_destination_color,
    source_alpha,
    one_minus_source_alpha,
    destination_alpha,
    one_minus_destination_alpha,
    constant_color,
    one_minus_constant_color,
    constant_alpha,
    one_minus_constant_alpha,
    source_alpha_saturate,
};

enum class BlendEquation : u8 { add, subtract, reverse_subtract, minimum, maximum };

enum class LogicOp : u8 {
    clear,
    bit_and,
    and_reverse,
    copy,
    set,
    copy_inverted,
    no_op,
    invert,
    nand,
    bit_or,
    nor,
    bit_xor,
    equivalence,
    and_inverted,
    or_reverse,
    or_inverted,
    off = 255,
};

struct BlendState {
    std::array<f32, 4> constant{};
    BlendFactor source_rgb{}, destination_rgb{}, source_alpha{}, destination_alpha{};
    BlendEquation rgb_equation{}, alpha_equation{};
};

struct StencilState {
    CompareFunction function{};
    StencilAction fail{}, depth_fail{}, pass{};
    u8 reference = 0, compare_mask = 0, write_mask = 0;
};

/// A colour register's four bytes as red, green, blue and alpha in 0..1.
std::array<f32, 4> unpack_color_register(u32 value);

std::optional<BlendState> blend_state(const Registers& registers);

/// `off` while blending is on, and in place of `copy`.
LogicOp logic_op(const Registers& registers);

/// Also present with the stencil test off, as `always`, when the actions can still change the stencil buffer.
std::optional<StencilState> stencil_config(const Registers& registers, bool writes_allowed);

} // namespace gpu
