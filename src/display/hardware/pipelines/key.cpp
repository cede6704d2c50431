/*
 * Hashes pipeline keys and derives the simpler keys that stand in for them. `interpreted_key`
 * drops the translated program, `generic_key` goes on from there and also drops most fragment
 * constants, and `list_pipeline_keys` counts through the results that `generic_key` can give when
 * the output is at its default.
 */
#include "display/hardware/pipelines/key.h"

#include <bit>

#include "gpu/shader/program.h"

namespace display {

size_t PipelineKeyHash::operator()(const PipelineKey& key) const {
    const ColorOutput& output = key.output;
    // A missing blend register hashes like a register of 0. That is only a collision, as the keys
    // still compare unequal.
    u64 hash = u64{output.blend_function.value_or(0)} << 32 | output.write_mask << 24 |
               static_cast<u32>(output.logic_op) << 16 | static_cast<u32>(key.vertex_source) << 8 |
               key.has_depth;
    hash = gpu::fold_state_hash(hash, reinterpret_cast<u64>(key.translated_module));
    // `FragmentWords` has four arrays of equal length and six single words, an even number in
    // total, so the pairs leave no word over.
    for (const u64 pair : std::bit_cast<std::array<u64, sizeof(FragmentWords) / 8>>(key.fragment_words))
        hash = gpu::fold_state_hash(hash, pair);
    return hash;
}

PipelineKey interpreted_key(PipelineKey key) {
    if (key.vertex_source == VertexSource::translated_program)
        key.vertex_source = VertexSource::generic_program;
    key.translated_module = VK_NULL_HANDLE;
    return key;
}

PipelineKey generic_key(const PipelineKey& key) {
    const FragmentWords& words = key.fragment_words;
    PipelineKey generic = interpreted_key(key);
    // What stays still selects a shader variant. The output and `has_depth` are kept too, since
    // the pipeline must fit the same target.
    generic.fragment_words = {.texture_config = words.texture_config & procedural_texture_flag,
                              .lighting = words.lighting,
                              .depth_flags = words.depth_flags & depth_flag::written_by_shader,
                              .generic = 1};
    return generic;
}

std::vector<PipelineKey> list_pipeline_keys(bool gpu_shading) {
    std::vector<PipelineKey> keys;
    for (const VertexSource source : {VertexSource::generic_program, VertexSource::cpu_shaded}) {
        if (source == VertexSource::generic_program && !gpu_shading) continue;
        // Each bit is one choice: variant 5, binary 0101, writes depth in the shader and is lit,
        // without procedural texture and with a depth buffer. That makes 16 keys, or 32 with GPU
        // shading.
        for (u32 variant = 0; variant < 16; ++variant) {
            keys.push_back(
                {.vertex_source = source,
                 .fragment_words = {.texture_config = bit(variant, 1) ? procedural_texture_flag : 0,
                                    .lighting = bit(variant, 2),
                                    .depth_flags = bit(variant, 0) ? depth_flag::written_by_shader : 0,
                                    .generic = 1},
                 .has_depth = !bit(variant, 3)});
        }
    }
    return keys;
}

} // namespace display
