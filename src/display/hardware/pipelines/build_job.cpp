/*
 * Runs one build job on the calling thread and returns the outcome together with its key, so that
 * the two can be matched later. A program is translated to GLSL and then compiled to SPIR-V, while
 * a pipeline goes straight to `create_pipeline`. Both are timed for the log, and a failure travels
 * inside the result.
 */
#include "display/hardware/pipelines/build_job.h"

#include "base/thread.h"
#include "display/hardware/pipelines/log.h"
#include "display/vulkan/spirv.h"

namespace display {

namespace {

base::Result<std::vector<u32>> translate_and_compile(const ProgramJob& job) {
    // Starts out as a failure, because a panic inside `run_guarded` leaves this value as it is.
    // Only a translation that returns replaces it.
    base::Result<std::string> text = base::fail("the translation panicked");
    base::run_guarded(
        [&] { text = job.translate(*job.program, job.key.entry_point, job.key.output_config); });
    TRY(text);
    return compile_glsl(*text, "translated vertex shader");
}

ProgramBuilt build_program(const ProgramJob& job) {
    const Stopwatch stopwatch;
    const ProgramKey& key = job.key;
    auto spirv = translate_and_compile(job);
    if (spirv)
        programs_log.debug("translated program {:016X} from {} in {:.1f} ms", key.program_hash,
                           key.entry_point, stopwatch.milliseconds());
    else
        programs_log.debug("program {:016X} from {} stays interpreted, {}", key.program_hash, key.entry_point,
                           spirv.error());
    return {key, std::move(spirv)};
}

PipelineBuilt build_pipeline(const PipelineContext& context, const PipelineJob& job) {
    const Stopwatch stopwatch;
    auto pipeline = create_pipeline(context, job.key);
    pipelines_log.debug("compiled a pipeline while drawing went on, in {:.1f} ms", stopwatch.milliseconds());
    return {job.key, std::move(pipeline)};
}

} // namespace

BuildResult build_program_pipeline(const PipelineContext& context, const BuildJob& job) {
    if (const auto* program = std::get_if<ProgramJob>(&job)) return build_program(*program);
    return build_pipeline(context, std::get<PipelineJob>(job));
}

} // namespace display
