// Fragment lighting. A quaternion turns the surface's normal into view space; each light then adds to a
// diffuse and a specular colour, shaped by lookup tables that are indexed with angles between the vectors.
#pragma once

#include "gpu/fragment/lighting_config.h"
#include "gpu/raster/lanes/batch.h"

namespace gpu {

namespace {

// Lights a batch of fragments one vector of lanes at a time and writes two colours per fragment
// back into the batch. For each vector, the batch's quaternion, view and texture planes become one
// surface description, which all lights share and none changes. Each light is then set up against
// that surface and adds its share to running sums. Only after the last light come the global
// ambient colour, the shadowed alphas and the rounding to bytes.
struct Vectors {
    Floats x, y, z;
};

inline Vectors splat(const std::array<f32, 3>& a) {
    return {splat(a[0]), splat(a[1]), splat(a[2])};
}
inline Vectors operator+(const Vectors& a, const Vectors& b) {
    return {a.x + b.x, a.y + b.y, a.z + b.z};
}
inline Vectors operator-(const Vectors& a, const Vectors& b) {
    return {a.x - b.x, a.y - b.y, a.z - b.z};
}
inline Vectors operator*(const Vectors& a, const Vectors& b) {
    return {a.x * b.x, a.y * b.y, a.z * b.z};
}
inline Vectors operator*(const Vectors& a, Floats s) {
    return {a.x * s, a.y * s, a.z * s};
}
inline Vectors operator/(const Vectors& a, Floats s) {
    return {a.x / s, a.y / s, a.z / s};
}
inline Floats dot(const Vectors& a, const Vectors& b) {
    return a.x * b.x + a.y * b.y + a.z * b.z;
}
inline Floats length(const Vectors& a) {
    return sqrt(dot(a, a));
}

inline Vectors cross(const Vectors& a, const Vectors& b) {
    return {a.y * b.z - a.z * b.y, a.z * b.x - a.x * b.z, a.x * b.y - a.y * b.x};
}

struct Rotations {
    Vectors axis;
    Floats w;
};

/// A quaternion of length 0 becomes one that turns nothing.
inline Rotations normalize_quaternion(const Vectors& axis, Floats w) {
    const Floats squared = dot(axis, axis) + w * w, size = sqrt(squared);
    // The division runs in all lanes, and the selection then drops the 0 / 0 of the empty ones.
    // Spare lanes at the end of a batch are cleared to 0, so they take this path too.
    const auto unit = [&](Floats component, f32 otherwise) {
        return squared > 0 ? component / size : splat(otherwise);
    };
    return {{unit(axis.x, 0), unit(axis.y, 0), unit(axis.z, 0)}, unit(w, 1)};
}

// Computes v + 2 q × (q × v + w v), which is a pure rotation only if the quaternion has length 1.
// With axis (0, 0, 0.707) and w 0.707, a quarter turn about z, (1, 0, 0) becomes (0, 1, 0).
inline Vectors rotate(const Rotations& q, const Vectors& v) {
    return v + cross(q.axis, cross(q.axis, v) + v * q.w) * splat(2);
}

/// The properties of a fragment that are the same for all lights.
struct LitSurface {
    Vectors normal, tangent;
    // The unscaled vector is kept because its length places the fragment relative to the light.
    // The unit one stays zero unless the configuration needs it.
    Vectors view, unit_view;
    Vectors shadow;
    Floats shadow_alpha;
};

// Maps texels from 0..1 to -1..1 and lets them replace either the tangent or the normal. This
// happens before the rotation, so the texel is relative to the surface and not to the view.
inline void apply_bump_map(const LightingConfig& config, const Colors& texel, LitSurface& surface) {
    Vectors bent{2.0f * texel[0] - 1.0f, 2.0f * texel[1] - 1.0f, 2.0f * texel[2] - 1.0f};
    if (config.bump == BumpMode::tangent_map) {
        surface.tangent = bent;
        return;
    }
    // Rebuilds z from x and y and so ignores the third channel. The maximum guards the root: a
    // texel of (1, 1) gives 1 - 1 - 1 = -1, which becomes 0.
    if (config.renormalize) bent.z = sqrt(max(1.0f - bent.x * bent.x - bent.y * bent.y, 0));
    surface.normal = bent;
}

inline LitSurface lit_surface(const LightingConfig& config, const FragmentBatch& batch, u32 k) {
    // Without a bump map the normal is the z axis and the tangent the x axis, which the quaternion
    // turns below. A shadow of 1 changes nothing when multiplied.
    LitSurface surface{.normal = splat({0, 0, 1}),
                       .tangent = splat({1, 0, 0}),
                       .view = {batch.view[0][k], batch.view[1][k], batch.view[2][k]},
                       .unit_view = {},
                       .shadow = splat({1, 1, 1}),
                       .shadow_alpha = splat(1)};
    if (config.shadows) {
        const Colors texel = batch.colors_at(texture_plane(config.shadow_unit), k);
        const auto shade = [&](Floats channel) { return config.invert_shadow ? 1.0f - channel : channel; };
        surface.shadow = {shade(texel[0]), shade(texel[1]), shade(texel[2])};
        surface.shadow_alpha = shade(texel[3]);
    }
    if (config.bump != BumpMode::none)
        apply_bump_map(config, batch.colors_at(texture_plane(config.bump_unit), k), surface);

    const auto& q = batch.quaternion;
    const Rotations rotation = normalize_quaternion({q[0][k], q[1][k], q[2][k]}, q[3][k]);
    surface.normal = rotate(rotation, surface.normal);
    // The tangent is read only for one table input, and only in this configuration, so other
    // configurations skip the work.
    if (config.configuration == tangent_configuration) surface.tangent = rotate(rotation, surface.tangent);
    if (config.needs_view) surface.unit_view = surface.view / length(surface.view);
    return surface;
}

struct LightingSums {
    Vectors primary, secondary;
    Floats primary_alpha, secondary_alpha;
};

/// One light as it falls on a surface.
class IncidentLight {
public:
    // Keeps references to all its arguments, so the surface must outlive the light.
    IncidentLight(const LightingConfig& config, const LightingLuts& tables, const LightSource& light,
                  const LitSurface& surface)
        : config(config), tables(tables), light(light), surface(surface) {
        // The view vector points from the fragment to the eye at the origin, so adding it to the
        // light's position gives the way from fragment to light.
        const Vectors to_light = splat(light.position) + surface.view;
        // A directional light needs the distance only for its attenuation; otherwise it stays 0
        // and is not read.
        if (!light.directional || light.distance_attenuation) distance = length(to_light);
        direction = light.directional ? splat(light.unit_position) : to_light / distance;
        if (config.needs_half_vector) {
            const Vectors sum = direction + surface.unit_view;
            // Kept unrooted because the geometric factor divides by the squared length.
            half_squared = dot(sum, sum);
            half = sum / sqrt(half_squared);
        }
    }

    void add_to(LightingSums& sums) const {
        const Floats facing = fold(dot(surface.normal, direction));
        const Floats attenuation = distance_attenuation();
        const Floats spot =
            light.spot ? lut_lookup(lighting_table::spot + light.number, config.spot) : splat(1);
        // Attenuation, spot and shadow dim the light's ambient part as well as its diffuse part.
        // The shadow counts only if both the configuration and the light ask for it.
        const auto dimmed = [&](const Vectors& color, bool takes_shadow) {
            const Vectors reaching = color * attenuation * spot;
            return takes_shadow && light.shadow ? reaching * surface.shadow : reaching;
        };
        const Vectors diffuse = splat(light.ambient) + splat(light.diffuse) * facing;
        sums.primary = sums.primary + dimmed(diffuse, config.shadow_primary);
        sums.secondary = sums.secondary + dimmed(specular(facing), config.shadow_secondary);
    }

    // Overwrites the alphas instead of adding to them, so it should run for one light only.
    void set_fresnel_alphas(LightingSums& sums) const {
        const Floats fresnel = lut_lookup(lighting_table::fresnel, config.fresnel);
        if (config.fresnel_primary_alpha) sums.primary_alpha = fresnel;
        if (config.fresnel_secondary_alpha) sums.secondary_alpha = fresnel;
    }

private:
    const LightingLuts::Table& table(u32 number) const { return tables.tables[number]; }

    /// For a two-sided light, a side that faces away counts like the other; else it gets no light.
    Floats fold(Floats cosine) const { return light.two_sided ? abs(cosine) : max(cosine, 0); }

    Floats lut_input(LutInput input) const {
        const Vectors& normal = surface.normal;
        switch (input) {
        case LutInput::normal_half: return dot(normal, half);
        case LutInput::view_half: return dot(surface.unit_view, half);
        case LutInput::normal_view: return dot(normal, surface.unit_view);
        case LutInput::light_normal: return dot(direction, normal);
        case LutInput::light_spot: return dot(direction, splat(light.spot_direction));
        case LutInput::tangent_half:
            if (config.configuration == tangent_configuration)
                return dot(half - normal * dot(normal, half), surface.tangent);
        }
        return Floats{};
    }

    Floats lut_lookup(u32 number, const LutSampler& sampler) const {
        const Floats x = lut_input(sampler.input);
        if (sampler.mode == LutMode::absolute_input) return read_lut(table(number), fold(x)) * sampler.scale;
        // The negative half of a signed table lies behind the positive one.
        const Floats position = x * 128.0f, entry = clamp(floor(position), -128, 127);
        // An input of -0.5 gives entry -64, and the mask turns that into index 192. An input of 1
        // gives 128, which the clamp holds at 127, since index 128 belongs to -1.
        return read_lut(table(number).data(), truncate(entry) & 0xFF, position, entry) * sampler.scale;
    }

    // The fallback is returned as it is, without the sampler's scale.
    Floats lookup_or(u32 number, const LutSampler& sampler, Floats otherwise) const {
        return sampler.used() ? lut_lookup(number, sampler) : otherwise;
    }

    Floats distance_attenuation() const {
        if (!light.distance_attenuation) return splat(1);
        const Floats x = saturate(distance * light.distance_scale + light.distance_bias);
        return read_lut(table(lighting_table::distance + light.number), x);
    }

    Vectors specular(Floats facing) const {
        const Floats red = lookup_or(lighting_table::reflect_red, config.reflect_red, splat(1));
        // Green and blue fall back to the red result, so a lone red table reflects all channels
        // equally.
        const Vectors reflected{red, lookup_or(lighting_table::reflect_green, config.reflect_green, red),
                                lookup_or(lighting_table::reflect_blue, config.reflect_blue, red)};
        Vectors first = splat(light.specular0) * lookup_or(lighting_table::d0, config.d0, splat(1));
        Vectors second =
            splat(light.specular1) * reflected * lookup_or(lighting_table::d1, config.d1, splat(1));
        if (light.geometric_factor0 || light.geometric_factor1) {
            // With light, view and normal all in line, facing is 1 and the squared length of the
            // sum is 4, so the factor is 0.25. Opposite light and view give a sum of 0, where the
            // factor is set to 0 instead of dividing.
            const Floats geometric = half_squared == 0 ? Floats{} : min(facing / half_squared, 1);
            if (light.geometric_factor0) first = first * geometric;
            if (light.geometric_factor1) second = second * geometric;
        }
        const Vectors both = first + second;
        // Removes the highlight in lanes where the light does not reach the front, which the
        // tables alone would not do.
        return config.clamp_highlights ? both * (facing == 0 ? Floats{} : splat(1)) : both;
    }

    const LightingConfig& config;
    const LightingLuts& tables;
    const LightSource& light;
    const LitSurface& surface;
    Vectors direction{}, half{};
    Floats distance{}, half_squared{};
};

inline LightingSums sum_lights(const LightingConfig& config, const LightingLuts& tables,
                               const LitSurface& surface) {
    LightingSums sums{{}, {}, splat(1), splat(1)};
    for (u32 slot = 0; slot < config.light_count; ++slot) {
        const IncidentLight light(config, tables, config.lights[slot], surface);
        light.add_to(sums);
        // The Fresnel input is taken from the last light in the list. With no lights, both alphas
        // stay 1.
        if (slot + 1 == config.light_count && config.fresnel.used()) light.set_fresnel_alphas(sums);
    }
    // The shadow scales an alpha only where the Fresnel table has set it; otherwise that alpha
    // remains 1.
    if (config.shadow_alpha && config.fresnel_primary_alpha) sums.primary_alpha *= surface.shadow_alpha;
    if (config.shadow_alpha && config.fresnel_secondary_alpha) sums.secondary_alpha *= surface.shadow_alpha;
    // Added after the loop so that no light's attenuation, spot or shadow dims it.
    sums.primary = splat(config.global_ambient) + sums.primary;
    return sums;
}

// Takes each channel to a byte and back, so the stored colours carry no more precision than a
// byte.
inline Colors quantize_lighting(const Vectors& color, Floats alpha) {
    const auto cut = [](Floats channel) { return byte_to_unit(unit_to_byte(channel)); };
    return {cut(color.x), cut(color.y), cut(color.z), cut(alpha)};
}

/// Fills the planes of both lighting colours. The planes of the bump and shadow textures must be filled
/// before.
[[gnu::flatten]] inline void fragment_lighting(const LightingConfig& config, const LightingLuts& tables,
                                               FragmentBatch& batch) {
    // Counts whole vectors and not fragments, so the spare lanes of the last one are lit as well.
    for (u32 k = 0, end = batch.vector_count(); k < end; ++k) {
        const LightingSums sums = sum_lights(config, tables, lit_surface(config, batch, k));
        batch.set_colors(source_plane(CombinerSource::fragment_primary), k,
                         quantize_lighting(sums.primary, sums.primary_alpha));
        batch.set_colors(source_plane(CombinerSource::fragment_secondary), k,
                         quantize_lighting(sums.secondary, sums.secondary_alpha));
    }
}

} // namespace

} // namespace gpu
