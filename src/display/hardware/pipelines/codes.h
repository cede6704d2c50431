// The console's codes for tests, blending and logic operations, as Vulkan's.
#pragma once

#include <optional>

#include <volk.h>

#include "gpu/fragment/output_merger.h"

namespace display {

constexpr VkCompareOp compare_op(gpu::CompareFunction function) {
    constexpr VkCompareOp operations[] = {VK_COMPARE_OP_NEVER,   VK_COMPARE_OP_ALWAYS,
                                          VK_COMPARE_OP_EQUAL,   VK_COMPARE_OP_NOT_EQUAL,
                                          VK_COMPARE_OP_LESS,    VK_COMPARE_OP_LESS_OR_EQUAL,
                                          VK_COMPARE_OP_GREATER, VK_COMPARE_OP_GREATER_OR_EQUAL};
    return function == gpu::CompareFunction::off ? VK_COMPARE_OP_ALWAYS
                                                 : operations[static_cast<u8>(function)];
}

/// The console and Vulkan number the actions alike.
constexpr VkStencilOp stencil_op(gpu::StencilAction action) {
    return static_cast<VkStencilOp>(action);
}

constexpr VkLogicOp logic_op(gpu::LogicOp operation) {
    constexpr VkLogicOp operations[] = {
        VK_LOGIC_OP_CLEAR,      VK_LOGIC_OP_AND,          VK_LOGIC_OP_AND_REVERSE,
        VK_LOGIC_OP_COPY,       VK_LOGIC_OP_SET,          VK_LOGIC_OP_COPY_INVERTED,
        VK_LOGIC_OP_NO_OP,      VK_LOGIC_OP_INVERT,       VK_LOGIC_OP_NAND,
        VK_LOGIC_OP_OR,         VK_LOGIC_OP_NOR,          VK_LOGIC_OP_XOR,
        VK_LOGIC_OP_EQUIVALENT, VK_LOGIC_OP_AND_INVERTED, VK_LOGIC_OP_OR_REVERSE,
        VK_LOGIC_OP_OR_INVERTED};
    return operation == gpu::LogicOp::off ? VK_LOGIC_OP_COPY : operations[static_cast<u8>(operation)];
}

/// `function` is the console's register. Its numbers for factors and equations are Vulkan's too, but for the
/// codes without a meaning.
constexpr VkColorBlendEquationEXT blend_equation(std::optional<u32> function) {
    const auto factor = [&](u32 low) {
        const u32 code = bits(function.value_or(0), low, 4);
        return code == 15 ? VK_BLEND_FACTOR_ONE : static_cast<VkBlendFactor>(code);
    };
    const auto operation = [&](u32 low) {
        const u32 code = bits(function.value_or(0), low, 3);
        return code > VK_BLEND_OP_MAX ? VK_BLEND_OP_ADD : static_cast<VkBlendOp>(code);
    };
    return {factor(16), factor(20), operation(0), factor(24), factor(28), operation(8)};
}

} // namespace display
