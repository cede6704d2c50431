// What the GPU's own stages do with a draw, in Vulkan's terms: where it lands, how it is tested, and how it
// is blended. Pure functions.
#pragma once

#include "display/hardware/draw/recorded_draw.h"
#include "gpu/draw/hardware_draw_input.h"

namespace display {

/// The draw's bits of `depth_flag`. The shader writes depth only where the viewport's range cannot do the
/// mapping.
u32 depth_flags(const gpu::HardwareDrawInput& input);

/// `y_offset` is how much taller the surfaces are than the draw's buffer. Fails for a viewport beyond the
/// GPU's limits, which only a draw that the GPU shades can have.
base::Result<Placement> place_draw(const gpu::HardwareDrawInput& input, u32 y_offset, u32 scale,
                                   const VkPhysicalDeviceLimits& limits);

DepthStencilState depth_stencil_state(const std::optional<gpu::DepthBufferState>& buffer);

ColorOutput color_output(const gpu::HardwareDrawInput& input, const RendererDevice& device);

/// The part of `output` that this device needs compiled into the pipeline.
ColorOutput compiled_output(ColorOutput output, const RendererDevice& device);

} // namespace display
