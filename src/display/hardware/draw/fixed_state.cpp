/*
 * Turns a draw's guest state into viewport, scissor, cull, depth, stencil and blend values,
 * without touching a Vulkan object. `depth_flags` decides whether the viewport's range or the
 * shader maps depth, and `place_draw` follows the same decision through `guest_viewport`.
 * `color_output` gives a draw's whole blend state, from which `compiled_output` clears what the
 * device can set while recording.
 */
#include "display/hardware/draw/fixed_state.h"

#include <cmath>

#include "display/hardware/pipelines/codes.h"

namespace display {

namespace {

/// The bits of the blend function's register that mean something.
constexpr u32 blend_function_bits = 0xFFFF0707;

bool in_unit_range(f32 value) {
    return value >= 0 && value <= 1;
}

/// Image rows count up as window y does. To Vulkan, front faces are therefore clockwise.
VkCullModeFlags cull_mode(u32 mode, bool flipped) {
    if (mode == 0) return VK_CULL_MODE_NONE;
    // Mode 1 culls front faces in an unflipped buffer and back faces in a flipped one, as a flip
    // turns the winding round. Other modes but 0 do the opposite.
    return (mode == 1) == flipped ? VK_CULL_MODE_BACK_BIT : VK_CULL_MODE_FRONT_BIT;
}

VkViewport guest_viewport(const gpu::HardwareDrawInput& input, const gpu::Viewport& guest) {
    const gpu::FragmentState& state = input.fragments;
    VkViewport viewport{guest.x, guest.y, guest.width, guest.height, 0, 1};
    // A negative height mirrors the picture. In a buffer 240 high, a guest viewport with y 0 and
    // height 240 becomes y 240 and height -240.
    if (state.area.flipped) {
        viewport.y = static_cast<f32>(state.area.height) - guest.y;
        viewport.height = -guest.height;
    }
    // The console's z/w runs from 0 to -1, where Vulkan's runs from 0 to 1.
    if (!(depth_flags(input) & depth_flag::written_by_shader)) {
        // An offset of 0 and a scale of -1 give the range 0 to 1.
        viewport.minDepth = state.depth_map.offset;
        viewport.maxDepth = state.depth_map.offset - state.depth_map.scale;
    }
    return viewport;
}

bool within_limits(const VkViewport& viewport, const VkPhysicalDeviceLimits& limits) {
    // A flipped viewport has a negative size, so either end can be the lower one: origin 240 with
    // size -240 covers 0 to 240.
    const auto fits = [&](f32 origin, f32 size, u32 axis) {
        const auto [low, high] = limits.viewportBoundsRange;
        return std::abs(size) <= static_cast<f32>(limits.maxViewportDimensions[axis]) &&
               std::min(origin, origin + size) >= low && std::max(origin, origin + size) <= high;
    };
    return fits(viewport.x, viewport.width, 0) && fits(viewport.y, viewport.height, 1);
}

bool has_alpha(gpu::ColorFormat format) {
    return format != gpu::ColorFormat::Rgb8 && format != gpu::ColorFormat::Rgb565;
}

} // namespace

u32 depth_flags(const gpu::HardwareDrawInput& input) {
    const gpu::DepthMap& map = input.fragments.depth_map;
    const u32 flags = map.w_buffer ? depth_flag::w_buffer | depth_flag::written_by_shader : 0;
    // Vertices from the CPU get scale and offset in `in_clip_space`, so the viewport's range does
    // not matter to them.
    if (!std::holds_alternative<gpu::GpuShadedVertices>(input.vertices)) return flags;
    // Both ends must fit. Offset 0.5 with scale -1 ends at 1.5, so there the shader does the
    // mapping. A NaN counts as outside.
    const bool viewport_can_map = in_unit_range(map.offset) && in_unit_range(map.offset - map.scale);
    return flags | depth_flag::shaded_on_gpu | (viewport_can_map ? 0 : depth_flag::written_by_shader);
}

base::Result<Placement> place_draw(const gpu::HardwareDrawInput& input, u32 y_offset, u32 scale,
                                   const VkPhysicalDeviceLimits& limits) {
    const gpu::DrawArea& area = input.fragments.area;
    const gpu::PixelRectangle& scissor = area.rectangle;
    const auto signed_scale = static_cast<i32>(scale);
    Placement placement{
        .viewport = {0, 0, static_cast<f32>(area.width), static_cast<f32>(area.height), 0, 1},
        .scissor = {{scissor.x0 * signed_scale, (scissor.y0 + static_cast<i32>(y_offset)) * signed_scale},
                    {static_cast<u32>(scissor.x1 - scissor.x0) * scale,
                     static_cast<u32>(scissor.y1 - scissor.y0) * scale}}};
    VkViewport& viewport = placement.viewport;
    if (const auto* vertices = std::get_if<gpu::GpuShadedVertices>(&input.vertices)) {
        viewport = guest_viewport(input, vertices->viewport);
        placement.cull_mode = cull_mode(vertices->cull_mode, area.flipped);
    }
    // The offset counts unscaled pixels, so it goes in before the scale: y 240 with offset 16 and
    // scale 2 becomes 512.
    viewport.y += static_cast<f32>(y_offset);
    for (f32* value : {&viewport.x, &viewport.y, &viewport.width, &viewport.height})
        *value *= static_cast<f32>(scale);
    if (!within_limits(viewport, limits))
        return base::fail("a viewport of {}x{} is more than the GPU takes", viewport.width,
                          std::abs(viewport.height));
    return placement;
}

DepthStencilState depth_stencil_state(const std::optional<gpu::DepthBufferState>& buffer) {
    if (!buffer) return {};
    // Vulkan writes depth only with the depth test on.
    DepthStencilState state{.depth_test =
                                buffer->function != gpu::CompareFunction::off || buffer->depth_write,
                            .depth_write = buffer->depth_write,
                            .depth_compare = compare_op(buffer->function)};
    // Where writes are not allowed, the stencil test still runs and only its write mask drops to
    // 0.
    if (const auto& stencil = buffer->stencil) {
        state.stencil_test = true;
        state.stencil = {.failOp = stencil_op(stencil->fail),
                         .passOp = stencil_op(stencil->pass),
                         .depthFailOp = stencil_op(stencil->depth_fail),
                         .compareOp = compare_op(stencil->function),
                         .compareMask = stencil->compare_mask,
                         .writeMask = buffer->writes_allowed ? stencil->write_mask : 0u,
                         .reference = stencil->reference};
    }
    return state;
}

ColorOutput color_output(const gpu::HardwareDrawInput& input, const RendererDevice& device) {
    const gpu::ColorBufferState& buffer = input.fragments.color;
    ColorOutput output{.write_mask = 0, .logic_op = buffer.logic};
    // Without the mask, draws that differ only in meaningless bits would count as different blend
    // states. An empty value means that blending is off.
    if (buffer.blend) output.blend_function = input.registers[gpu::reg::blend_function] & blend_function_bits;

    // The image has alpha whatever the format. Where the format has none, blending must find 1 there.
    const u32 channels = has_alpha(buffer.format) ? 4 : 3;
    // Bit k stands for channel k, in Vulkan's order of red, green, blue, alpha. With all channels
    // on, a format without alpha gives 7 and the others 15.
    for (u32 k = 0; k < channels; ++k) output.write_mask |= static_cast<u8>(buffer.write_mask[k] << k);

    // A `no_op` leaves the buffer as it is, which an empty write mask does as well. The other
    // operations have no such substitute here and are dropped.
    if (!device.logic_op_supported) {
        if (output.logic_op == gpu::LogicOp::no_op) output.write_mask = 0;
        output.logic_op = gpu::LogicOp::off;
    }
    return output;
}

ColorOutput compiled_output(ColorOutput output, const RendererDevice& device) {
    // Blend function and write mask go back to their defaults, so draws that differ only in these
    // give equal results.
    if (device.dynamic_blend) output = {.logic_op = output.logic_op};
    if (device.dynamic_logic_op) output.logic_op = gpu::LogicOp::off;
    return output;
}

} // namespace display
