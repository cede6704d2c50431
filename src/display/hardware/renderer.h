// Draws the console's 3D on the computer's GPU, through Vulkan. The front end makes a renderer for each title
// and hands it to the console, which knows it only as a `gpu::Renderer`. parts.h says what it is made of.
#pragma once

#include <memory>
#include <optional>
#include <string>

#include "gpu/renderer.h"

namespace display {

struct RendererDevice;

struct RendererRequest {
    /// How many times the console's resolution to draw at.
    u32 scale = 1;
    /// The presenter's device, through which the screens are shown straight from the GPU. If it is null, the
    /// renderer opens its own.
    std::shared_ptr<RendererDevice> device;
    /// Names the file in which pipelines are kept for the next start. Without it they are not kept.
    std::optional<u64> program_id;
    /// Whether a driver that draws on the processor will do. It is many times slower than our own rasterizer.
    bool accepts_processor = true;
};

struct CreatedRenderer {
    /// Null when the only driver is one that the request does not accept.
    std::unique_ptr<gpu::Renderer> renderer;
    /// For the log: the GPU's name, the scale, and what differs from the usual.
    std::string description;
};

base::Result<CreatedRenderer> create_hardware_renderer(RendererRequest request);

} // namespace display
