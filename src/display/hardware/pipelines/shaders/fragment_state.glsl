// What the fragment shader is told. Its other files follow this one in the order textures, procedural,
// lighting, combiners, draw.frag; together they do what gpu/raster/lanes does in software.

layout(location = 0) in vec4 in_color;
layout(location = 1) in vec4 in_texcoords01;
layout(location = 2) in vec2 in_texcoord2;
layout(location = 3) noperspective in float in_depth;
layout(location = 4) in vec4 in_quaternion;
layout(location = 5) in vec4 in_view; // w is the divisor of projected texture coordinates

// The fragment words of the pipeline's key.
layout(constant_id = 0) const uint key_sources0 = 0;
layout(constant_id = 1) const uint key_sources1 = 0;
layout(constant_id = 2) const uint key_sources2 = 0;
layout(constant_id = 3) const uint key_sources3 = 0;
layout(constant_id = 4) const uint key_sources4 = 0;
layout(constant_id = 5) const uint key_sources5 = 0;
layout(constant_id = 6) const uint key_operands0 = 0;
layout(constant_id = 7) const uint key_operands1 = 0;
layout(constant_id = 8) const uint key_operands2 = 0;
layout(constant_id = 9) const uint key_operands3 = 0;
layout(constant_id = 10) const uint key_operands4 = 0;
layout(constant_id = 11) const uint key_operands5 = 0;
layout(constant_id = 12) const uint key_operations0 = 0;
layout(constant_id = 13) const uint key_operations1 = 0;
layout(constant_id = 14) const uint key_operations2 = 0;
layout(constant_id = 15) const uint key_operations3 = 0;
layout(constant_id = 16) const uint key_operations4 = 0;
layout(constant_id = 17) const uint key_operations5 = 0;
layout(constant_id = 18) const uint key_scales0 = 0;
layout(constant_id = 19) const uint key_scales1 = 0;
layout(constant_id = 20) const uint key_scales2 = 0;
layout(constant_id = 21) const uint key_scales3 = 0;
layout(constant_id = 22) const uint key_scales4 = 0;
layout(constant_id = 23) const uint key_scales5 = 0;
layout(constant_id = 24) const uint key_buffer_update = 0;
layout(constant_id = 25) const uint key_texture_config = 0;
layout(constant_id = 26) const uint key_lighting = 0;
layout(constant_id = 27) const uint key_alpha_test = 0;
#ifdef WRITES_DEPTH
layout(constant_id = 28) const uint key_depth_flags = 0;
#endif
layout(constant_id = 29) const uint key_generic = 0;

struct CombinerStage {
    uint sources, operands, operations, constant, scales;
};

struct TextureUnit {
    uint parameters, border;
    float bias;
    uint levels; // the smallest in the low byte, then the largest
};

struct LutSampler {
    uint used, input_select, absolute;
    float scale;
};

struct Light {
    vec3 specular0, specular1, diffuse, ambient;
    vec3 position, unit_position, spot_direction;
    vec4 distance; // x is the bias, y the scale
    uint flags, number;
};

layout(std140, set = 0, binding = 3) uniform FragmentBlock {
    CombinerStage stages[6];
    uint buffer_update, buffer_color, alpha_test, texture_config;
    TextureUnit units[3];
    uint depth_flags, lighting;
    float depth_scale, depth_offset;

    uint configuration, light_count, bump, shadow;
    uint fresnel_primary, fresnel_secondary, clamp_highlights, needed_vectors;
    LutSampler d0, d1, fresnel, reflect_red, reflect_green, reflect_blue, spot;
    vec4 global_ambient;
    Light lights[8];

    uint procedural_modes, noise_u, noise_v, noise_frequencies;
    uvec4 procedural_table; // x is its configuration, y its offset
    uint fog_color;
} state;

// An entry of a curve is a value and the step to the next.
layout(std430, set = 0, binding = 4) readonly buffer LookupTables {
    vec2 lighting[24 * 256];
    vec2 procedural[3 * 128];
    vec4 colors[256];
    vec4 color_differences[256];
    vec2 fog[128];
} tables;

// A generic pipeline serves draws of any state, so it reads from the block what the others have as constants.
uint keyed(uint from_key, uint from_block) {
    return key_generic != 0u ? from_block : from_key;
}

uint bits(uint word, uint low, uint count) {
    return (word >> low) & ((1u << count) - 1u);
}

bool bit(uint word, uint index) {
    return bits(word, index, 1u) != 0u;
}

const vec4 opaque_black = vec4(0.0, 0.0, 0.0, 1.0);

// The console cuts where the computer's GPU would round. Interpolation can make a 1 slightly smaller; the
// small surplus still turns it into 255.
vec4 to_bytes(vec4 color) {
    return floor(clamp(color * 255.0 + 1.0 / 1024.0, 0.0, 255.0));
}

// The entry that a place in a table falls into. Not even a NaN gets outside.
int entry_at(float place, int first, int last) {
    return clamp(int(clamp(floor(place), float(first), float(last))), first, last);
}

float along_entry(vec2 entry, float fraction) {
    return entry.x + fraction * entry.y;
}
