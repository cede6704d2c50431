#version 450
// A depth buffer that a title samples as a color texture: each texel shows the bytes that guest memory would
// hold for its pixel.
layout(local_size_x = 8, local_size_y = 8) in;

// A word of depth for each pixel, the last guest row first; then a byte of stencil for each.
layout(binding = 0) readonly buffer Planes {
    uint words[];
};
layout(binding = 1, rgba8) uniform writeonly image2D texels;

layout(push_constant) uniform DepthToColorParams {
    uvec2 size;
    uint has_stencil;
    uint float_depth;
};

// Gives the nearest of 0xFFFFFF steps. A float cannot hold `depth` * 0xFFFFFF, but it holds `depth` *
// 0x1000000 exactly, which is too large by `depth` itself.
uint depth_of_float(float depth) {
    if (!(depth > 0.0)) return 0u;
    if (depth >= 1.0) return 0xFFFFFFu;
    float scaled = depth * 16777216.0;
    uint whole = uint(scaled);
    if (depth > 0.5) return whole - 1u;
    return whole + uint(fract(scaled) > 0.5);
}

void main() {
    uvec2 at = gl_GlobalInvocationID.xy;
    if (any(greaterThanEqual(at, size))) return;

    uint index = (size.y - 1u - at.y) * size.x + at.x;
    uint depth = float_depth != 0u ? depth_of_float(uintBitsToFloat(words[index])) : words[index] & 0xFFFFFFu;
    uint stencil = words[size.x * size.y + index / 4u] >> (index % 4u * 8u);
    uint pixel = has_stencil != 0u ? stencil << 24 | depth : depth << 8 | 0xFFu;
    imageStore(texels, ivec2(at), unpackUnorm4x8(pixel).wzyx);
}
