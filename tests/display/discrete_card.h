// Lavapipe has one kind of memory, which starts as zeros and which the processor sees at once, and it takes
// nearly any offset. This makes it as demanding as a graphics card.
#pragma once

#include "display/vulkan/renderer_device.h"

/// Works for one device at a time, on which nothing was made yet. Afterwards its images need memory that
/// cannot be mapped, cached memory shows the GPU's writes only once it is invalidated, new memory holds
/// rubbish, and a descriptor's offset that is no multiple of 256 fails the test.
void imitate_discrete_card(display::RendererDevice& device);
