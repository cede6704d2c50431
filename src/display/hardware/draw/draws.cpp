/*
 * Turns one guest draw into a `RecordedDraw` and records it for the normal picture, queues it for
 * the picture in between, or both. `draw` first drops what cannot show, then makes room, acquires
 * targets, and binds textures; `prepare` uploads the rest and chooses the pipeline. A
 * `RecordedDraw` holds all that the recorder needs, so a queued one can be recorded later, when
 * the passes call `replay` with its ticket. Its ring ranges are valid only within the batch that
 * reserved them.
 */
#include "display/hardware/draw/draws.h"

#include "display/hardware/draw/fixed_state.h"
#include "display/hardware/draw/shaded_vertices.h"
#include "display/hardware/pipelines/cache_file.h"

namespace display {

namespace {

// Vertices shaded by the GPU are judged by their element count, those shaded by the CPU by their
// index list.
bool has_triangles(const gpu::HardwareDrawInput& input) {
    if (const auto* vertices = std::get_if<gpu::GpuShadedVertices>(&input.vertices))
        return drawn_elements(*vertices) != 0;
    return !std::get<const gpu::AssembledTriangles*>(input.vertices)->indices.empty();
}

// A stencil write counts as well: with depth writes off and a stencil write mask of 1 this is
// still true.
bool writes_depth_buffer(const DepthStencilState& state) {
    return state.depth_write || state.stencil.writeMask != 0;
}

} // namespace

base::Result<std::unique_ptr<Draws>> Draws::create(RendererParts& parts, std::optional<u64> program_id) {
    auto store = PipelineStore::create(parts.device, parts.settings,
                                       program_id ? pipeline_cache_path(*program_id) : std::nullopt);
    TRY(store);
    auto cache = VertexArrayCache::create(parts.device);
    TRY(cache);
    // The constructor is private, so `make_unique` could not call it.
    return std::unique_ptr<Draws>(new Draws(parts, std::move(*store), std::move(*cache)));
}

// `recorder` is initialized from `pipelines->layout()`, so `pipelines` must stay declared before
// it. The callback keeps `this`, so the object must stay at its address, and no ticket may be
// replayed once it is gone.
Draws::Draws(RendererParts& renderer, std::unique_ptr<PipelineStore> store, VertexArrayCache cache)
    : parts(renderer), pipelines(std::move(store)), arrays(std::move(cache)) {
    parts.passes.replay = [this](u32 ticket) { recorder.record(inbetween_draws[ticket]); };
}

base::Result<void> Draws::draw(gpu::GpuMemoryView& view, const gpu::HardwareDrawInput& input) {
    const gpu::FragmentState& state = input.fragments;
    if (parts.inbetween.mode != gpu::PictureMode::inbetween)
        vertex_uploads.forget_twin();
    else if (!parts.inbetween.enabled())
        return {};
    const gpu::PixelRectangle& scissor = state.area.rectangle;
    // Checked before anything that may submit the batch or touch a target, so an empty draw costs
    // nothing more.
    if (is_empty(scissor) || !has_triangles(input)) return {};

    // These may submit the batch, and with it the ring, so nothing is uploaded before them.
    TRY(arrays.make_room(parts.submissions));
    TRY(parts.textures.make_room());
    const auto targets =
        parts.targets.acquire(view, state, static_cast<u32>(scissor.y0), static_cast<u32>(scissor.y1),
                              parts.drawn_textures.textures_from_marked_surfaces());
    TRY(targets);
    // Neither picture wants this draw, which is not an error.
    if (!targets->normal && !targets->inbetween) return {};

    const auto placement =
        place_draw(input, targets->y_offset, parts.settings.scale, parts.device.properties.limits);
    TRY(placement);
    const auto textures =
        parts.textures.bind(state.textures, input.surfaces, targets->normal, targets->inbetween);
    TRY(textures);
    const auto prepared = prepare(view, input, *textures, *placement);
    TRY(prepared);

    // Whatever goes through `Submissions::record` ends the open render pass, so the pass is opened
    // only when textures and uploads are ready.
    if (targets->normal) TRY(parts.passes.open(targets->surfaces));
    // Comes before the normal draw is recorded, so that a failure here still leaves nothing drawn.
    if (targets->inbetween) TRY(queue_inbetween(*prepared, textures->inbetween_views, targets->surfaces));
    parts.targets.mark_drawn(view, *targets, prepared->output.write_mask != 0,
                             writes_depth_buffer(prepared->depth_stencil));
    if (targets->normal) recorder.record(*prepared);
    return {};
}

base::Result<RecordedDraw> Draws::prepare(const gpu::GpuMemoryView& view, const gpu::HardwareDrawInput& input,
                                          const BoundTextures& textures, const Placement& placement) {
    const auto tables = lookup_tables.upload_lookup_tables(input);
    TRY(tables);
    const auto vertices = upload_vertices(view, input);
    TRY(vertices);

    const u32 flags = depth_flags(input);
    fill_fragment_block(fragment_blocks.current(), input, textures.mask, flags);
    const ColorOutput output = color_output(input, parts.device);
    // The pipeline must be chosen before the block is uploaded. An upload swaps the two blocks of
    // the cache, after which `current()` is the older one and `fragment_words` would read another
    // draw's state.
    const auto pipeline = choose_pipeline(input, fragment_words(fragment_blocks.current(), flags), output);
    TRY(pipeline);
    const auto block =
        fragment_blocks.reserve_upload_space(parts.submissions, parts.settings.uniform_alignment);
    TRY(block);

    const auto& blend = input.fragments.color.blend;
    return RecordedDraw{.pipeline = *pipeline,
                        .views = textures.views,
                        .samplers = textures.samplers,
                        .fragment_block = *block,
                        .lookup_tables = *tables,
                        .vertex_input = *vertices,
                        .placement = placement,
                        .depth_stencil = depth_stencil_state(input.fragments.depth),
                        .output = output,
                        .blend_constant = blend ? blend->constant : gpu::Vec4{}};
}

base::Result<VertexInput> Draws::upload_vertices(const gpu::GpuMemoryView& view,
                                                 const gpu::HardwareDrawInput& input) {
    // The two kinds take different paths: GPU-shaded vertices go through `vertex_uploads`, while
    // triangles assembled on the CPU are written straight to the ring.
    if (const auto* vertices = std::get_if<gpu::GpuShadedVertices>(&input.vertices))
        return vertex_uploads.prepare_vertex_input(view, *vertices, input.fragments.depth_map,
                                                   parts.inbetween.mode);
    return upload_index_data(parts.submissions.ring(),
                             *std::get<const gpu::AssembledTriangles*>(input.vertices), input.fragments);
}

base::Result<VkPipeline> Draws::choose_pipeline(const gpu::HardwareDrawInput& input,
                                                const FragmentWords& words, const ColorOutput& output) {
    // Comes before the lookups, so that what it installs can already serve this draw.
    pipelines->install_compiled_programs();
    // Stays at its defaults for vertices that the CPU shaded, as no vertex program is looked up
    // for them.
    VertexProgram program;
    if (const auto* vertices = std::get_if<gpu::GpuShadedVertices>(&input.vertices))
        program = pipelines->find_vertex_program(vertices->vertex_unit, vertices->output_map);
    return pipelines->find_pipeline({.vertex_source = program.source,
                                     .translated_module = program.module,
                                     .fragment_words = words,
                                     .output = compiled_output(output, parts.device),
                                     .has_depth = input.fragments.depth.has_value()},
                                    program.building);
}

base::Result<void> Draws::queue_inbetween(const RecordedDraw& draw, const TextureViews& views,
                                          PassTargets targets) {
    const u64 batch = parts.submissions.serial();
    // Tickets count from 0 in each batch: three draws get 0, 1 and 2, and the first of the next
    // batch gets 0 again. The old entries must go then, since their ring ranges are no longer
    // valid. The first call clears too, as `inbetween_batch` starts empty.
    if (std::exchange(inbetween_batch, batch) != batch) inbetween_draws.clear();
    // Only the texture views differ from the normal draw; the copy shares its uploads and its
    // pipeline.
    inbetween_draws.emplace_back(draw).views = views;
    return parts.passes.queue_inbetween(targets, static_cast<u32>(inbetween_draws.size() - 1));
}

} // namespace display
