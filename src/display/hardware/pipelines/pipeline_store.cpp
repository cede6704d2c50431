/*
 * Keeps the vertex programs and pipelines made so far and decides what a draw uses while a better
 * one is being built. A draw first asks `find_vertex_program`, puts the source and module into its
 * key, and passes `building` on to `find_pipeline`. Missing work goes through `schedule_build` to
 * the pool, and its results enter the maps when `install_compiled_programs` polls for them. The
 * maps have no lock, so they belong to the emulation thread; the workers use the context and the
 * cache.
 */
#include "display/hardware/pipelines/pipeline_store.h"

#include "base/machine.h"
#include "display/hardware/log.h"
#include "display/hardware/pipelines/cache_file.h"
#include "display/hardware/pipelines/log.h"
#include "display/vulkan/spirv.h"
#include "display/vulkan/step.h"

namespace display {

namespace {

constexpr VertexProgram interpreted{.source = VertexSource::generic_program};
constexpr VertexProgram being_translated{.source = VertexSource::generic_program, .building = true};

} // namespace

base::Result<std::unique_ptr<PipelineStore>>
PipelineStore::create(const RendererDevice& device, const RendererSettings& settings,
                      std::optional<std::filesystem::path> cache_path) {
    auto shaders = create_draw_shaders(device);
    TRY(shaders);
    auto cache =
        create_pipeline_cache(device, cache_path ? load_pipeline_cache(*cache_path) : std::vector<u8>{});
    TRY(cache);
    return std::unique_ptr<PipelineStore>(
        new PipelineStore(device, settings, std::move(*shaders), std::move(*cache), std::move(cache_path)));
}

// `context` refers to the members `shaders` and `cache`, not to the moved-from parameters, so both
// must be declared before it. The device and the settings are held by reference and must outlive
// the store.
PipelineStore::PipelineStore(const RendererDevice& device, const RendererSettings& chosen, DrawShaders made,
                             Owned<VkPipelineCache> loaded, std::optional<std::filesystem::path> path)
    : settings(chosen), shaders(std::move(made)), cache(std::move(loaded)),
      cache_path(std::move(path)), context{device, shaders, *cache, settings.depth_format} {
    // The pool starts in the body, when the other members are ready, because its threads may use
    // them through `this` at once.
    workers.emplace(
        BuildPool::Work{.build = [this](const BuildJob& job) { return build_program_pipeline(context, job); },
                        .save = [this] { save_cache(); }},
        build_thread_count(base::usable_cores()));

    // With blending compiled in, there are too many generic pipelines to guess.
    if (!device.dynamic_blend || settings.wait_for_shaders) return;
    // These keys are not put into `pending_keys`. A draw that needs one before it is ready
    // compiles it itself, and the later duplicate is dropped on installation.
    for (const PipelineKey& key : list_pipeline_keys(settings.gpu_shading))
        workers->queue_pipeline_job({key});
}

PipelineStore::~PipelineStore() {
    // The pool ends first, so that a save of its own cannot overlap the last one.
    workers.reset();
    save_cache();
}

void PipelineStore::save_cache() const {
    if (cache_path) save_pipeline_cache(context.device, *cache, *cache_path);
}

// When building at once, the result is already in the maps on return. Callers must therefore have
// made their placeholder or pending entry before they call this.
void PipelineStore::schedule_build(BuildJob job) {
    if (settings.wait_for_shaders || !workers->has_threads())
        install_program(build_program_pipeline(context, job));
    else
        workers->queue(std::move(job));
}

void PipelineStore::install_compiled_programs() {
    while (auto result = workers->poll()) install_program(std::move(*result));
}

void PipelineStore::install_program(BuildResult result) {
    if (auto* program = std::get_if<ProgramBuilt>(&result)) {
        // This overwrites the placeholder in its map node, so `last_program` sees the new value
        // without being reset.
        programs[program->key] = load_translation(std::move(program->spirv));
        return;
    }
    auto& [key, pipeline] = std::get<PipelineBuilt>(result);
    // The key stays in `pending_keys`, so the failed compile is not tried again.
    if (!pipeline)
        return hardware_log.warn("could not compile a pipeline, {}, drawing through the generic one",
                                 pipeline.error());
    // If this is a generic pipeline, a draw that could not wait may have made it already. That one stays,
    // since it may be in use.
    pipelines.try_emplace(key, std::move(*pipeline));
    pending_keys.erase(key);
}

VertexProgram PipelineStore::load_translation(base::Result<std::vector<u32>> spirv) {
    if (!spirv) {
        hardware_log.warn("a translated vertex shader could not be used, {}, interpreting it", spirv.error());
        return interpreted;
    }
    // Equal SPIR-V gives the same module handle, hence equal pipeline keys.
    auto known = modules.find(*spirv);
    if (known == modules.end()) {
        Owned<VkShaderModule> module;
        if (const VkResult result = create_shader_module(module, context.device, *spirv);
            result != VK_SUCCESS) {
            hardware_log.warn("could not create a translated program's module, {}, interpreting it",
                              result_text(result));
            return interpreted;
        }
        // Inserted only once the module exists, so a failure leaves no empty entry, and the words
        // are moved only after their last use.
        known = modules.emplace(std::move(*spirv), std::move(module)).first;
    }
    return {.source = VertexSource::translated_program, .module = *known->second};
}

VertexProgram PipelineStore::find_vertex_program(const gpu::ShaderUnit& unit,
                                                 const gpu::OutputMapTable& outputs) {
    if (!settings.translate_programs) return interpreted;
    const ProgramKey key{gpu::program_identity(unit), unit.entry_point, outputs};
    if (last_program && last_program->first == key) return last_program->second;
    // At 512 unfinished builds a new program gets no entry, so a later draw asks again. Reporting
    // it as building keeps `find_pipeline` from requesting a pipeline meanwhile.
    if (is_behind() && !programs.contains(key)) return being_translated;

    // The entry goes in before the build is scheduled, so each key is scheduled once. Without
    // `program_info` there is nothing to translate, and the program stays interpreted.
    const auto [entry, is_new] =
        programs.try_emplace(key, unit.program_info ? being_translated : interpreted);
    if (is_new && unit.program_info)
        schedule_build(ProgramJob{key, unit.program_info});
    else if (is_new)
        programs_log.debug("program {:016x} from {} stays interpreted, it was not prepared", key.program_hash,
                           key.entry_point);
    last_program = &*entry;
    // Read after scheduling: a build done at once has already replaced the placeholder.
    return entry->second;
}

VkPipeline PipelineStore::known_pipeline(const PipelineKey& key) {
    if (!last_pipeline || last_pipeline->first != key) {
        const auto entry = pipelines.find(key);
        if (entry == pipelines.end()) return VK_NULL_HANDLE;
        // The pointer survives later insertions, as an `unordered_map` does not move its elements
        // when it rehashes, and nothing is erased from this one.
        last_pipeline = &*entry;
    }
    return *last_pipeline->second;
}

void PipelineStore::request_pipeline(const PipelineKey& key) {
    if (context.device.cache_control) {
        const Stopwatch stopwatch;
        // Any failure here, mostly that the cache lacks the pipeline, just leads on to a normal
        // build.
        if (auto cached =
                create_pipeline(context, key, VK_PIPELINE_CREATE_FAIL_ON_PIPELINE_COMPILE_REQUIRED_BIT)) {
            pipelines.emplace(key, std::move(*cached));
            return pipelines_log.debug("took pipeline {} from the cache in {:.1f} ms", pipelines.size(),
                                       stopwatch.milliseconds());
        }
    }
    // Noted first, because a build done at once takes the key out again in `install_program`.
    pending_keys.insert(key);
    schedule_build(PipelineJob{key});
}

base::Result<VkPipeline> PipelineStore::get_pipeline_now(const PipelineKey& key) {
    if (const VkPipeline known = known_pipeline(key)) return known;
    const Stopwatch stopwatch;
    auto pipeline = create_pipeline(context, key);
    TRY(pipeline);
    // Copied before the owner moves into the map. The handle stays valid because pipelines are
    // kept for the store's life.
    const VkPipeline handle = **pipeline;
    pipelines.emplace(key, std::move(*pipeline));
    pipelines_log.debug("compiled pipeline {} on the draw in {:.1f} ms", pipelines.size(),
                        stopwatch.milliseconds());
    return handle;
}

base::Result<VkPipeline> PipelineStore::find_pipeline(const PipelineKey& key, bool program_building) {
    if (settings.generic_shaders) return get_pipeline_now(generic_key(key));
    if (const VkPipeline known = known_pipeline(key)) return known;
    if (!program_building && !is_behind() && !pending_keys.contains(key)) {
        request_pipeline(key);
        // Looks again, since the request may have been met from the cache or built at once.
        if (const VkPipeline ready = known_pipeline(key)) return ready;
    }
    if (key.vertex_source == VertexSource::translated_program) {
        const PipelineKey variant = interpreted_key(key);
        // An interpreted pipeline with this draw's own constants is preferred if it is there. When
        // waiting for shaders, this point is reached after the translated pipeline failed, so the
        // interpreted one is compiled now.
        if (settings.wait_for_shaders || pipelines.contains(variant)) return get_pipeline_now(variant);
    }
    // The last resort may itself compile on the draw, but many draws share its result.
    return get_pipeline_now(generic_key(key));
}

} // namespace display
