// Blends a triangle's vertices for a group of pixels, with perspective correction, and adds the fragments to
// a batch.
#pragma once

#include "gpu/raster/lanes/batch.h"
#include "gpu/raster/lanes/nearest_texels.h"
#include "gpu/raster/raster_job.h"
#include "gpu/raster/triangle_setup.h"

namespace gpu {

namespace {

/// The weights of a triangle's three vertices.
template <class Weight> struct Weights {
    std::array<Weight, 3> of;

    /// The order of this sum decides the last bit of every attribute.
    Weight blend(f32 first, f32 second, f32 third) const {
        return of[0] * first + of[2] * third + of[1] * second;
    }

    template <class Attribute> Weight blend(const TriangleSetup& triangle, Attribute attribute) const {
        const TriangleVertices& v = triangle.vertices;
        return blend(attribute(*v[0]), attribute(*v[1]), attribute(*v[2]));
    }
};

/// How the weights change from one pixel to the next, along the axis that the edges' `slope` belongs to.
inline Weights<f32> weight_steps(const TriangleSetup& triangle, i64 Edge::*slope, f32 sign) {
    const auto step = [&](u32 k) {
        return sign * subpixels * static_cast<f32>(triangle.edges[k].*slope) * triangle.inverse_area;
    };
    return {step(0), step(1), step(2)};
}

/// The pixels of one group inside one triangle.
struct GroupSample {
    const TriangleSetup& triangle;
    Weights<Floats> weights;
    Floats inv_w, w;

    GroupSample(const TriangleSetup& setup, const std::array<Floats, 3>& edge_values)
        : triangle(setup), weights{{edge_values[0] * setup.inverse_area, edge_values[1] * setup.inverse_area,
                                    edge_values[2] * setup.inverse_area}},
          inv_w(weights.blend(setup, [](const WindowVertex& v) { return v.inv_w; })), w(1.0f / inv_w) {}

    template <class Attribute> Floats interpolate(Attribute attribute) const {
        return weights.blend(triangle, attribute) * w;
    }

    /// The depth, in 0..1 or NaN. The weights do not add up to exactly 1, so they weigh only the differences
    /// from the first corner: flat layers at one depth then get the very same value.
    Floats depth(const DepthMap& map) const {
        const TriangleVertices& v = triangle.vertices;
        const f32 first = v[0]->depth;
        const Floats z =
            first + (weights.of[1] * (v[1]->depth - first) + weights.of[2] * (v[2]->depth - first));
        Floats mapped = z * map.scale + map.offset;
        if (map.w_buffer) mapped *= w;
        return min(splat(1), max(Floats{}, mapped));
    }
};

/// Appends the chosen lanes of a group to a batch, one plane at a time.
class BatchAppender {
public:
    BatchAppender(const RasterJob& job, const GroupSample& sample,
                  const std::array<NearestTexels, texture_unit_count>& nearest, LaneBits chosen,
                  FragmentBatch& batch)
        : job(job), sample(sample), nearest(nearest), packer(chosen), batch(batch),
          first_fragment(batch.size) {}

    void append(Floats depth) {
        const FragmentState& state = job.state;
        if (job.needs.primary) append_primary_color();
        if (job.needs.texture[0] && state.textures[0].enabled)
            append_texture_unit(0, 0, state.unit0_projective);
        if (job.needs.texture[1] && state.textures[1].enabled) append_texture_unit(1, 1, false);
        if (job.needs.texture[2] && state.textures[2].enabled)
            append_texture_unit(2, state.unit2_uses_coordinate1 ? 1 : 2, false);
        if (job.needs.texture[3] && state.procedural) {
            put(batch.coordinates[3].u, sample.interpolate(coordinate(state.procedural->coordinate_set, 0)));
            put(batch.coordinates[3].v, sample.interpolate(coordinate(state.procedural->coordinate_set, 1)));
        }
        if (job.needs.lighting) append_lighting_vectors();
        if (state.fog) put(batch.depth, depth);
        batch.size = first_fragment + packer.size();
    }

private:
    struct Coordinate {
        u32 set, axis;
        f32 operator()(const WindowVertex& vertex) const { return vertex.uv[set][axis]; }
    };
    static Coordinate coordinate(u32 set, u32 axis) { return {set, axis}; }

    void put(Plane& plane, Floats values) { store(place_of(plane, first_fragment), packer.pack(values)); }

    void append_primary_color() {
        for (u32 channel = 0; channel < 4; ++channel) {
            const Floats value = sample.interpolate([&](const WindowVertex& v) { return v.color[channel]; });
            put(batch.planes[source_plane(CombinerSource::primary, channel)], saturate(value));
        }
    }

    void append_texture_unit(u32 unit, u32 set, bool projective) {
        const TriangleSetup& triangle = sample.triangle;
        const TextureUnitState& texture = job.state.textures[unit];
        TextureCoordinates& to = batch.coordinates[unit];
        const auto divisor_of = [&](const WindowVertex& v) { return projective ? v.uv0_w : v.inv_w; };
        const Floats divisor = projective ? sample.weights.blend(triangle, divisor_of) : sample.inv_w;
        if (job.needs.nearest[unit]) {
            put(to.nearest_u, nearest[unit].coordinate(0, sample.weights.of, divisor));
            put(to.nearest_v, nearest[unit].coordinate(1, sample.weights.of, divisor));
            if (texture.levels == 1) return;
        }

        Floats u = sample.interpolate(coordinate(set, 0)), v = sample.interpolate(coordinate(set, 1));
        if (projective) {
            u /= divisor * sample.w;
            v /= divisor * sample.w;
        }
        put(to.u, u);
        put(to.v, v);
        if (texture.levels == 1) return;
        // How far a step of one pixel moves in the texture, squared, from how it changes the weights.
        const auto texels_squared = [&](const Weights<f32>& step) {
            const f32 divisor_step = step.blend(triangle, divisor_of);
            const Floats du = (step.blend(triangle, coordinate(set, 0)) - u * divisor_step) / divisor;
            const Floats dv = (step.blend(triangle, coordinate(set, 1)) - v * divisor_step) / divisor;
            const Floats across = du * static_cast<f32>(texture.width),
                         down = dv * static_cast<f32>(texture.height);
            return across * across + down * down;
        };
        put(to.footprint, max(texels_squared(weight_steps(triangle, &Edge::dy, -1)),
                              max(texels_squared(weight_steps(triangle, &Edge::dx, 1)), 0)));
    }

    void append_lighting_vectors() {
        const TriangleVertices& v = sample.triangle.vertices;
        const std::array<f32, 3>& sign = sample.triangle.quaternion_sign;
        for (u32 k = 0; k < 4; ++k) {
            const Floats sum = sample.weights.blend(v[0]->quaternion[k], sign[1] * v[1]->quaternion[k],
                                                    sign[2] * v[2]->quaternion[k]);
            put(batch.quaternion[k], sum * sample.w);
        }
        for (u32 k = 0; k < 3; ++k)
            put(batch.view[k],
                sample.interpolate([&](const WindowVertex& vertex) { return vertex.view[k]; }));
    }

    const RasterJob& job;
    const GroupSample& sample;
    const std::array<NearestTexels, texture_unit_count>& nearest;
    LanePacker packer;
    FragmentBatch& batch;
    u32 first_fragment;
};

/// The lanes behind the last fragment are shaded too, and thrown away. They are cleared so that they don't
/// hold leftovers of the stack.
inline void clear_spare_lanes(const FragmentNeeds& needs, FragmentBatch& batch) {
    const auto clear = [&](Plane& plane) { store(place_of(plane, batch.size), Floats{}); };
    for (u32 k = 0; k < 4; ++k) {
        clear(batch.planes[source_plane(CombinerSource::primary, k)]);
        clear(batch.quaternion[k]);
        if (!needs.texture[k]) continue;
        TextureCoordinates& at = batch.coordinates[k];
        for (Plane* plane : {&at.u, &at.v, &at.nearest_u, &at.nearest_v, &at.footprint}) clear(*plane);
    }
    for (Plane& plane : batch.view) clear(plane);
    clear(batch.depth);
}

} // namespace

} // namespace gpu
