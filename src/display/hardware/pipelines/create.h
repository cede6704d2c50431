// Turns a key into a graphics pipeline. Any thread may do this, and several at once.
#pragma once

#include "display/hardware/pipelines/draw_shaders.h"
#include "display/hardware/pipelines/key.h"

namespace display {

/// What all pipelines of one renderer are made with.
struct PipelineContext {
    const RendererDevice& device;
    const DrawShaders& shaders;
    VkPipelineCache cache = VK_NULL_HANDLE;
    VkFormat depth_format = VK_FORMAT_UNDEFINED;
};

/// With VK_PIPELINE_CREATE_FAIL_ON_PIPELINE_COMPILE_REQUIRED_BIT it succeeds only from the cache.
base::Result<Owned<VkPipeline>> create_pipeline(const PipelineContext& context, const PipelineKey& key,
                                                VkPipelineCreateFlags flags = 0);

} // namespace display
