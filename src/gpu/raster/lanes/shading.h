// Colours the fragments of a batch: textures, lighting, the combiners, the cut to 8 bits, and fog.
#pragma once

#include "gpu/raster/lanes/lighting.h"
#include "gpu/raster/lanes/procedural.h"
#include "gpu/raster/lanes/sampler.h"
#include "gpu/raster/raster_job.h"

namespace gpu {

namespace {

// Turns a batch's coordinates and planes into packed colours. `shade_batch` fills the texture
// planes first, because lighting may read them, then runs the combiners, and fog comes last since
// it rewrites the packed colours they produce. The steps share nothing but the batch. Combiners
// read planes through an input that scales and offsets each value, so a factor of -1 and an offset
// of 1 read 0.25 as 0.75 without a branch. An input refers to its plane instead of copying it, so
// it sees what earlier steps wrote.
struct CombinerInput {
    const Plane& plane;
    Floats factor, offset;

    CombinerInput(const FragmentBatch& batch, const CombinerValue& value)
        : plane(batch.planes[value.plane]), factor(splat(value.factor)), offset(splat(value.offset)) {}

    Floats operator[](u32 vector) const { return offset + factor * plane[vector]; }
};

// The operation is chosen once, outside the loop over the vectors. Each vector is read before it
// is overwritten, so the result plane may also be one of the inputs.
inline void run_combiner_step(const CombinerStep& step, FragmentBatch& batch) {
    const CombinerInput a(batch, step.inputs[0]), b(batch, step.inputs[1]), c(batch, step.inputs[2]);
    // Some operations should limit their result to 1 before it is scaled. The final clamp does the same,
    // since no scale is below 1.
    const auto compute = [&result = batch.planes[step.result_plane], scale = step.scale,
                          end = batch.vector_count()](auto operation) {
        // The clamp holds the lower end too: subtracting 0.75 from 0.25 stores 0.
        for (u32 k = 0; k < end; ++k) result[k] = saturate(operation(k) * scale);
    };
    switch (step.operation) {
    case CombinerOperation::replace: return compute([&](u32 k) { return a[k]; });
    case CombinerOperation::modulate: return compute([&](u32 k) { return a[k] * b[k]; });
    case CombinerOperation::add: return compute([&](u32 k) { return a[k] + b[k]; });
    case CombinerOperation::add_signed: return compute([&](u32 k) { return a[k] + b[k] - 0.5f; });
    case CombinerOperation::interpolate:
        return compute([&](u32 k) { return a[k] * c[k] + b[k] * (1.0f - c[k]); });
    case CombinerOperation::subtract: return compute([&](u32 k) { return a[k] - b[k]; });
    case CombinerOperation::multiply_add: return compute([&](u32 k) { return a[k] * b[k] + c[k]; });
    // Here the sum must be limited at once, because the product can hide the excess from the final
    // clamp: 0.75 + 0.75 times 0.5 has to give 0.5, not 0.75.
    case CombinerOperation::add_multiply: return compute([&](u32 k) { return min(a[k] + b[k], 1) * c[k]; });
    case CombinerOperation::dot3:
    case CombinerOperation::dot3_alpha:
        // Inputs 0 to 2 are one vector and 3 to 5 the other, paired by position. `term` stretches
        // 0..1 to -1..1, so 0.5 counts as 0, and (0.5, 0.5, 1) with itself gives 1.
        const CombinerInput red(batch, step.inputs[3]), green(batch, step.inputs[4]),
            blue(batch, step.inputs[5]);
        const auto term = [](Floats x, Floats y) { return (2.0f * x - 1.0f) * (2.0f * y - 1.0f); };
        return compute(
            [&](u32 k) { return term(a[k], red[k]) + term(b[k], green[k]) + term(c[k], blue[k]); });
    }
}

// Steps run in order, since a later one can read a plane that an earlier one wrote. With no steps,
// the result is read straight from the planes.
[[gnu::flatten]] inline void evaluate_combiners(const CombinerProgram& program, FragmentBatch& batch) {
    for (u32 step = 0; step < program.step_count; ++step) run_combiner_step(program.steps[step], batch);

    const CombinerInput red(batch, program.result[0]), green(batch, program.result[1]);
    const CombinerInput blue(batch, program.result[2]), alpha(batch, program.result[3]);
    for (u32 k = 0, end = batch.vector_count(); k < end; ++k)
        batch.colors[k] = pack_bytes(unit_to_byte(red[k]), unit_to_byte(green[k]), unit_to_byte(blue[k]),
                                     unit_to_byte(alpha[k]));
}

inline void apply_fog(const FogState& fog, const FogLut& table, FragmentBatch& batch) {
    for (u32 k = 0, end = batch.vector_count(); k < end; ++k) {
        const Floats depth = fog.flip ? 1.0f - batch.depth[k] : batch.depth[k];
        // A clearness of 1 keeps the fragment's own colour, 0 leaves only fog. Both colours are on
        // the scale 0..255: fog 200 over 100 at clearness 0.25 gives 150 + 25 = 175. Alpha stays
        // as it was.
        const Floats clearness = saturate(read_lut(table.entries, depth));
        const Words colors = batch.colors[k];
        const auto fogged = [&](u32 channel) {
            const Floats own = to_floats(Ints(colors >> 8 * channel & 0xFF));
            return truncate_to_byte(fog.color[channel] * (1.0f - clearness) + own * clearness);
        };
        batch.colors[k] = pack_bytes(fogged(0), fogged(1), fogged(2), colors >> 24);
    }
}

/// Stands in for a texture that is switched off, which lighting may still read.
inline void fill_with_opaque_black(u32 unit, FragmentBatch& batch) {
    for (u32 k = 0, end = batch.vector_count(); k < end; ++k)
        batch.set_colors(texture_plane(unit), k, {Floats{}, Floats{}, Floats{}, splat(1)});
}

// The tables that belong to procedural texturing, lighting and fog must be set whenever those are
// in use, as they are dereferenced without a test.
inline void shade_batch(const RasterJob& job, FragmentBatch& batch) {
    const FragmentState& state = job.state;
    for (u32 unit = 0; unit < job.needs.texture.size(); ++unit) {
        if (!job.needs.texture[unit]) continue;
        // Unit 3 never looks into `state.textures`: without a procedural texture it goes to the
        // last branch.
        if (unit == procedural_unit && state.procedural)
            procedural_texture(*state.procedural, *state.proctex_luts, batch);
        else if (unit != procedural_unit && state.textures[unit].enabled)
            sample_texture_unit(state.textures[unit], unit, batch);
        else
            fill_with_opaque_black(unit, batch);
    }
    if (job.needs.lighting) fragment_lighting(*state.lighting, *state.lighting_luts, batch);
    evaluate_combiners(job.combiners, batch);
    if (state.fog) apply_fog(*state.fog, *state.fog_lut, batch);
}

} // namespace

} // namespace gpu
