
// Fragment lighting: up to eight lights give a diffuse and a specular colour, shaped by lookup tables.

// Numbers of the tables. Light n has its own at `spot_table + n` and `distance_table + n`.
const uint d0_table = 0u, d1_table = 1u, fresnel_table = 3u;
const uint reflect_blue_table = 4u, reflect_green_table = 5u, reflect_red_table = 6u;
const uint spot_table = 8u, distance_table = 16u;

// Bits of a light's flags.
const uint directional = 0u, two_sided = 1u, geometric_factor0 = 2u, geometric_factor1 = 3u;
const uint attenuated = 4u, has_spot = 5u, casts_shadow = 6u;

// Bits of `state.shadow`.
const uint shadow_inverted = 8u, shadow_on_primary = 9u, shadow_on_secondary = 10u, shadow_on_alpha = 11u;

// Bits of `state.needed_vectors`.
const uint needs_half_vector = 0u, needs_view = 1u;

const uint normal_map = 1u, tangent_map = 2u;
const uint tangent_configuration = 8u;

struct Surface {
    vec3 normal, tangent, unit_view;
    vec4 shadow;
};

// What can index a table, for one light.
struct Cosines {
    float normal_half, view_half, normal_view, light_normal, light_spot, tangent_half;
    bool two_sided;
};

vec4 fragment_primary, fragment_secondary;

vec3 rotate(vec4 q, vec3 v) {
    return v + 2.0 * cross(q.xyz, cross(q.xyz, v) + q.w * v);
}

Surface lit_surface() {
    vec3 normal = vec3(0.0, 0.0, 1.0), tangent = vec3(1.0, 0.0, 0.0);
    vec3 bent = 2.0 * texture_color(bits(state.bump, 4u, 2u)).rgb - 1.0;
    if (bits(state.bump, 0u, 2u) == tangent_map) tangent = bent;
    if (bits(state.bump, 0u, 2u) == normal_map) {
        normal = bent;
        if (bit(state.bump, 8u)) normal.z = sqrt(max(1.0 - dot(bent.xy, bent.xy), 0.0));
    }

    vec4 shadow = state.shadow != 0u ? texture_color(bits(state.shadow, 4u, 2u)) : vec4(1.0);
    if (bit(state.shadow, shadow_inverted)) shadow = 1.0 - shadow;

    vec4 q = dot(in_quaternion, in_quaternion) > 0.0 ? normalize(in_quaternion) : vec4(0.0, 0.0, 0.0, 1.0);
    vec3 unit_view = bit(state.needed_vectors, needs_view) ? normalize(in_view.xyz) : vec3(0.0);
    return Surface(rotate(q, normal), rotate(q, tangent), unit_view, shadow);
}

Cosines cosines_of(Surface surface, Light light, vec3 direction, vec3 half_vector) {
    float normal_half = dot(surface.normal, half_vector);
    float tangent_half = dot(half_vector - surface.normal * normal_half, surface.tangent);
    return Cosines(normal_half, dot(surface.unit_view, half_vector), dot(surface.normal, surface.unit_view),
                   dot(direction, surface.normal), dot(direction, light.spot_direction),
                   state.configuration == tangent_configuration ? tangent_half : 0.0,
                   bit(light.flags, two_sided));
}

float chosen_cosine(Cosines c, uint choice) {
    return choice == 0u   ? c.normal_half
           : choice == 1u ? c.view_half
           : choice == 2u ? c.normal_view
           : choice == 3u ? c.light_normal
           : choice == 4u ? c.light_spot
           : choice == 5u ? c.tangent_half
                          : 0.0;
}

float facing_side(float cosine, bool both_sides) {
    return both_sides ? abs(cosine) : max(cosine, 0.0);
}

// The entries of a signed table run from -128 to 127, and are stored by their low byte.
float lighting_curve(uint table, float place, int first) {
    int index = entry_at(place, first, first + 255);
    return along_entry(tables.lighting[256u * table + uint(index & 255)], place - float(index));
}

float lut_lookup(uint table, LutSampler lut, Cosines cosines, float when_unused) {
    if (lut.used == 0u) return when_unused;
    float x = chosen_cosine(cosines, lut.input_select);
    bool absolute = lut.absolute != 0u;
    float place = absolute ? facing_side(x, cosines.two_sided) * 256.0 : x * 128.0;
    return lighting_curve(table, place, absolute ? 0 : -128) * lut.scale;
}

float light_strength(Light light, Cosines cosines, float distance_to_light) {
    float strength = 1.0;
    if (bit(light.flags, attenuated)) {
        float x = clamp(distance_to_light * light.distance.y + light.distance.x, 0.0, 1.0);
        strength = lighting_curve(distance_table + light.number, x * 256.0, 0);
    }
    if (bit(light.flags, has_spot))
        strength *= lut_lookup(spot_table + light.number, state.spot, cosines, 1.0);
    return strength;
}

vec3 highlight(Light light, Cosines cosines, float geometric_factor) {
    float red = lut_lookup(reflect_red_table, state.reflect_red, cosines, 1.0);
    vec3 reflected = vec3(red, lut_lookup(reflect_green_table, state.reflect_green, cosines, red),
                          lut_lookup(reflect_blue_table, state.reflect_blue, cosines, red));
    vec3 first = light.specular0 * lut_lookup(d0_table, state.d0, cosines, 1.0);
    vec3 second = light.specular1 * reflected * lut_lookup(d1_table, state.d1, cosines, 1.0);
    if (bit(light.flags, geometric_factor0)) first *= geometric_factor;
    if (bit(light.flags, geometric_factor1)) second *= geometric_factor;
    return first + second;
}

vec3 shadowed(Surface surface, Light light, uint which) {
    return bit(state.shadow, which) && bit(light.flags, casts_shadow) ? surface.shadow.rgb : vec3(1.0);
}

// Gives the light's cosines, for the Fresnel table.
Cosines add_light(Surface surface, Light light, inout vec3 diffuse, inout vec3 specular) {
    vec3 to_light = light.position + in_view.xyz;
    vec3 direction = bit(light.flags, directional) ? light.unit_position : normalize(to_light);
    vec3 half_sum = direction + surface.unit_view;
    vec3 half_vector = bit(state.needed_vectors, needs_half_vector) ? normalize(half_sum) : vec3(0.0);
    Cosines cosines = cosines_of(surface, light, direction, half_vector);

    float facing = facing_side(cosines.light_normal, cosines.two_sided);
    float strength = light_strength(light, cosines, length(to_light));
    vec3 scattered = light.ambient + light.diffuse * facing;
    diffuse += scattered * strength * shadowed(surface, light, shadow_on_primary);

    float half_squared = dot(half_sum, half_sum);
    float geometric_factor = half_squared == 0.0 ? 0.0 : min(facing / half_squared, 1.0);
    if (state.clamp_highlights != 0u && facing == 0.0) strength = 0.0;
    vec3 reflected = highlight(light, cosines, geometric_factor);
    specular += reflected * strength * shadowed(surface, light, shadow_on_secondary);
    return cosines;
}

void light_fragment() {
    Surface surface = lit_surface();
    vec3 diffuse = state.global_ambient.rgb, specular = vec3(0.0);
    Cosines of_last_light;
    for (uint slot = 0u; slot < state.light_count; ++slot)
        of_last_light = add_light(surface, state.lights[slot], diffuse, specular);

    float alpha = lut_lookup(fresnel_table, state.fresnel, of_last_light, 1.0);
    if (bit(state.shadow, shadow_on_alpha)) alpha *= surface.shadow.a;
    fragment_primary = to_bytes(vec4(diffuse, state.fresnel_primary != 0u ? alpha : 1.0)) / 255.0;
    fragment_secondary = to_bytes(vec4(specular, state.fresnel_secondary != 0u ? alpha : 1.0)) / 255.0;
}
