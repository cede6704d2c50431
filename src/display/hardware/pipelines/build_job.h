// The two kinds of work that take long enough to stall a frame: translating a vertex program, and compiling a
// pipeline. Any thread may do a job. It never fails as a whole: what went wrong is its result.
#pragma once

#include <variant>

#include "display/hardware/pipelines/create.h"
#include "gpu/shader/glsl/translate.h"

namespace display {

/// All that a translation depends on.
struct ProgramKey {
    u64 program_hash = 0;
    u32 entry_point = 0;
    gpu::OutputMapTable output_config{};

    auto operator<=>(const ProgramKey&) const = default;
};

struct ProgramJob {
    ProgramKey key;
    std::shared_ptr<const gpu::ProgramInfo> program;
    decltype(&gpu::translate_to_glsl) translate = gpu::translate_to_glsl;
};

struct PipelineJob {
    PipelineKey key;
};

struct ProgramBuilt {
    ProgramKey key;
    base::Result<std::vector<u32>> spirv;
};

struct PipelineBuilt {
    PipelineKey key;
    base::Result<Owned<VkPipeline>> pipeline;
};

using BuildJob = std::variant<ProgramJob, PipelineJob>;
using BuildResult = std::variant<ProgramBuilt, PipelineBuilt>;

BuildResult build_program_pipeline(const PipelineContext& context, const BuildJob& job);

} // namespace display
