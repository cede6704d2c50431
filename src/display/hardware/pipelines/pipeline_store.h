// Finds the pipeline for a draw without making the draw wait for a compiler. What is not there yet is built
// in the background, and until then a generic pipeline draws the same picture. Everything stays for the
// renderer's life. Emulation thread.
//
//     key.h            what names a pipeline        create.h       makes one
//     draw_shaders.h   the shaders that all share   cache_file.h   keeps them from one run to the next
//     build_job.h      one translation or compile   build_pool.h   the threads that do those
#pragma once

#include <filesystem>
#include <map>
#include <unordered_map>
#include <unordered_set>

#include "display/hardware/pipelines/build_pool.h"
#include "display/hardware/settings.h"
#include "gpu/shader/unit.h"

namespace display {

/// How a draw's vertices are shaded for now.
struct VertexProgram {
    VertexSource source = VertexSource::cpu_shaded;
    VkShaderModule module = VK_NULL_HANDLE; ///< of a translated program
    bool building = false;                  ///< its translation is under way
};

/// With so many builds under way no draw asks for another: each waiting translation holds its whole program.
inline constexpr u64 max_unfinished_builds = 512;

class PipelineStore {
public:
    /// Without a path the pipelines are not kept for the next start.
    static base::Result<std::unique_ptr<PipelineStore>>
    create(const RendererDevice& device, const RendererSettings& settings,
           std::optional<std::filesystem::path> cache_path);

    /// Saves the cache. The GPU must be done with all pipelines.
    ~PipelineStore();

    VkPipelineLayout layout() const { return *shaders.pipeline_layout; }
    VkPipelineCache pipeline_cache() const { return *cache; }

    /// Takes over what the background has finished.
    void install_compiled_programs();

    VertexProgram find_vertex_program(const gpu::ShaderUnit& unit, const gpu::OutputMapTable& outputs);

    /// While the program is building, no pipeline is compiled for its interpreted form, which would soon be
    /// of no use.
    base::Result<VkPipeline> find_pipeline(const PipelineKey& key, bool program_building);

private:
    using Pipelines = std::unordered_map<PipelineKey, Owned<VkPipeline>, PipelineKeyHash>;
    using Programs = std::map<ProgramKey, VertexProgram>;

    PipelineStore(const RendererDevice& device, const RendererSettings& chosen, DrawShaders made,
                  Owned<VkPipelineCache> loaded, std::optional<std::filesystem::path> path);

    void save_cache() const;
    bool is_behind() const { return workers->unfinished() >= max_unfinished_builds; }
    void schedule_build(BuildJob job);
    void install_program(BuildResult result);
    VertexProgram load_translation(base::Result<std::vector<u32>> spirv);

    VkPipeline known_pipeline(const PipelineKey& key);
    void request_pipeline(const PipelineKey& key);
    base::Result<VkPipeline> get_pipeline_now(const PipelineKey& key);

    const RendererSettings& settings;
    const DrawShaders shaders;
    const Owned<VkPipelineCache> cache;
    const std::optional<std::filesystem::path> cache_path;
    const PipelineContext context;

    Programs programs;
    const Programs::value_type* last_program = nullptr;
    /// By their SPIR-V: programs that differ only in code that cannot be reached share their pipelines.
    std::map<std::vector<u32>, Owned<VkShaderModule>> modules;

    Pipelines pipelines;
    const Pipelines::value_type* last_pipeline = nullptr;
    /// Pipelines that were asked for and are not there: they are being built, or have failed for good.
    std::unordered_set<PipelineKey, PipelineKeyHash> pending_keys;

    std::optional<BuildPool> workers;
};

} // namespace display
