#version 450
// A title may draw a model twice and let only fragments of equal depth through.
#pragma STDGL invariant(all)

layout(location = 0) out vec4 out_color;
layout(location = 1) out vec4 out_texcoords01;
layout(location = 2) out vec2 out_texcoord2;
layout(location = 3) noperspective out float out_depth;
layout(location = 4) out vec4 out_quaternion;
layout(location = 5) out vec4 out_view;

layout(std430, set = 0, binding = 6) readonly buffer Shading {
    vec4 floats[96];
    ivec4 integers[4];
    uint bools;
    uint entry;
    uint pad[2];
    uint semantics[24];
    vec4 depth_map;
    vec4 viewport;
    uvec4 attributes[16];
    vec4 defaults[16];
};

layout(std430, set = 0, binding = 7) readonly buffer Inputs {
    uint vertex_bytes[];
};

vec4 temps[16];
vec4 outputs[16];
ivec3 address;
bvec2 condition;

float multiply(float a, float b) {
    float product = a * b;
    return isnan(product) && !isnan(a) && !isnan(b) ? 0.0 : product;
}

int to_int(float value) {
    return isnan(value) ? 0 : int(clamp(value, -2147483648.0, 2147483520.0));
}

vec4 multiply4(vec4 a, vec4 b) {
    return vec4(multiply(a.x, b.x), multiply(a.y, b.y), multiply(a.z, b.z), multiply(a.w, b.w));
}

float dot3(vec4 a, vec4 b) {
    return multiply(a.x, b.x) + multiply(a.y, b.y) + multiply(a.z, b.z);
}

float dot4(vec4 a, vec4 b) {
    return dot3(a, b) + multiply(a.w, b.w);
}

vec4 uniform_at(int index) {
    return index >= 0 && index < 96 ? floats[index] : vec4(0.0);
}

uint byte_at(uint at) {
    return (vertex_bytes[at >> 2u] >> ((at & 3u) * 8u)) & 0xFFu;
}

uint word_at(uint at) {
    uint shift = (at & 3u) * 8u;
    uint low = vertex_bytes[at >> 2u];
    if (shift == 0u) {
        return low;
    }
    return (low >> shift) | (vertex_bytes[(at >> 2u) + 1u] << (32u - shift));
}

float component(uint at, uint type) {
    if (type == 0u) {
        float value = float(byte_at(at));
        return value >= 128.0 ? value - 256.0 : value;
    }
    if (type == 1u) {
        return float(byte_at(at));
    }
    if (type == 2u) {
        float value = float(word_at(at) & 0xFFFFu);
        return value >= 32768.0 ? value - 65536.0 : value;
    }
    return uintBitsToFloat(word_at(at));
}

vec4 input_register(uint r) {
    uvec4 field = attributes[r];
    vec4 value = defaults[r];
    uint count = field.z >> 16u;
    if (count == 0u) {
        return value;
    }
    uint type = (field.z >> 8u) & 0xFFu;
    uint size = type == 3u ? 4u : (type == 2u ? 2u : 1u);
    uint at = field.x + uint(gl_VertexIndex) * field.y + (field.z & 0xFFu);
    value.x = component(at, type);
    if (count > 1u) {
        value.y = component(at + size, type);
    }
    if (count > 2u) {
        value.z = component(at + 2u * size, type);
    }
    if (count > 3u) {
        value.w = component(at + 3u * size, type);
    }
    return value;
}
