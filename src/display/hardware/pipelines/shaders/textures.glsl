
// The three texture units. Their samplers filter, repeat and mirror; the level and the border are found here.

layout(set = 0, binding = 0) uniform sampler2D texture0;
layout(set = 0, binding = 1) uniform sampler2D texture1;
layout(set = 0, binding = 2) uniform sampler2D texture2;

const uint clamp_to_border = 1u;
const uint projective_texture = 3u;

vec2 texture_coordinates(uint set) {
    return set == 0u ? in_texcoords01.xy : set == 1u ? in_texcoords01.zw : in_texcoord2;
}

// How far a step of one pixel to the right, and one of one pixel up, leads in the texture. Divided by w, the
// coordinates are linear on the screen, so the differences between neighbouring pixels give the slopes at this
// very pixel.
mat2 slopes_of(vec3 coordinates) {
    vec3 linear = coordinates * gl_FragCoord.w;
    vec3 right = dFdx(linear), up = dFdy(linear);
    vec2 uv = coordinates.xy / coordinates.z;
    return mat2(right.xy - uv * right.z, up.xy - uv * up.z) / linear.z;
}

float level_of_detail(mat2 slopes, vec2 size) {
    vec2 right = slopes[0] * size, up = slopes[1] * size;
    return 0.5 * log2(max(max(dot(right, right), dot(up, up)), 1e-30));
}

// The step from a pixel's centre to where its nearest texel is looked up; gpu/raster/lanes/nearest_texels.h
// explains it. Here rounding of the coordinates may look like a slant, which the limit allows for.
vec2 step_off_ties(mat2 slopes, vec2 uv) {
    vec2 right = slopes[0], up = slopes[1], x = abs(right), y = abs(up);
    bvec2 slanted = greaterThan(min(x, y), max(x, y) / 4096.0 + max(abs(uv), 1.0) / 4194304.0);
    return mix((right + up) / 64.0, right / 4096.0, slanted);
}

// How much of a sample comes from texels, and not from the border.
float share_inside(vec2 uv, vec2 size, bool linear, bvec2 bordered) {
    vec2 inside = linear ? clamp(min(uv, 1.0 - uv) * size + 0.5, 0.0, 1.0) : step(0.0, uv) - step(1.0, uv);
    return (bordered.x ? inside.x : 1.0) * (bordered.y ? inside.y : 1.0);
}

// Mixes in the border's colour. A sampler can only have a few fixed ones, so it clamps to the edge instead.
vec4 with_border(vec4 color, sampler2D image, TextureUnit unit, vec2 uv, vec2 size, float level, bool linear) {
    bvec2 bordered = equal(uvec2(bits(unit.parameters, 12u, 3u), bits(unit.parameters, 8u, 3u)),
                           uvec2(clamp_to_border));
    if (!any(bordered)) return color;

    if (!bit(unit.parameters, 24u)) level = ceil(level + 0.5) - 1.0;
    size *= exp2(-floor(level));
    vec4 border = unpackUnorm4x8(unit.border);
    float inside = share_inside(uv, size, linear, bordered);
    color = mix(border, color, inside);

    // Where two levels are mixed, the smaller one's texels reach further across the edge.
    float further = (share_inside(uv, size / 2.0, linear, bordered) - inside) * fract(level);
    if (further != 0.0) color += further * (textureLod(image, uv, ceil(level) - unit.bias) - border);
    return color;
}

vec4 sample_unit(sampler2D image, TextureUnit unit, vec3 coordinates) {
    vec2 size = vec2(textureSize(image, 0));
    mat2 slopes = slopes_of(coordinates);
    float detail = level_of_detail(slopes, size);
    float level = clamp(detail + unit.bias, float(bits(unit.levels, 0u, 8u)), float(unit.levels >> 8));
    bool linear = bit(unit.parameters, level > 0.0 ? 2u : 1u);

    vec2 uv = coordinates.xy / coordinates.z;
    // Rows are counted from v = 0, which is inside the last one; the sampler would count from the first.
    if (!linear) uv = (floor((uv + step_off_ties(slopes, uv)) * size) + 0.5) / size;
    uv.y = 1.0 - uv.y;
    return with_border(textureLod(image, uv, detail), image, unit, uv, size, level, linear);
}

// The colours of the three units and of the procedural texture.
vec4 texture_colors[4];

void sample_textures(uint config) {
    texture_colors = vec4[](opaque_black, opaque_black, opaque_black, opaque_black);
    if (bit(config, 0u)) {
        float divisor = bits(state.units[0].parameters, 28u, 3u) == projective_texture ? in_view.w : 1.0;
        texture_colors[0] = sample_unit(texture0, state.units[0], vec3(texture_coordinates(0u), divisor));
    }
    if (bit(config, 1u))
        texture_colors[1] = sample_unit(texture1, state.units[1], vec3(texture_coordinates(1u), 1.0));
    if (bit(config, 2u)) {
        vec2 uv = texture_coordinates(bit(config, 13u) ? 1u : 2u);
        texture_colors[2] = sample_unit(texture2, state.units[2], vec3(uv, 1.0));
    }
}

// Without an index that varies, the colours stay in registers.
vec4 texture_color(uint unit) {
    return unit < 2u ? (unit == 0u ? texture_colors[0] : texture_colors[1])
                     : (unit == 2u ? texture_colors[2] : texture_colors[3]);
}
