// A screen's picture at the window's size. Stands before screen.frag and stereo.frag.
//
// The constant `mode` is the user's filter for a picture that is enlarged or shown as it is (0 is smooth), and
// `mode_reduced` for one that is made smaller. For OpenGL the presenter declares it ahead of this text.
const int mode_pixels = 1;
const int mode_sharp = 2;
const int mode_reduced = 3;
const float max_taps = 4.0;

// A picture may be a part of its image: `area` is its corner and its size, and no sample is taken outside of
// the box `bounds`. Both are in the image's coordinates, from 0 to 1.
#ifdef VULKAN
layout(constant_id = 0) const int mode = 0;
#else
const vec4 area = vec4(0.0, 0.0, 1.0, 1.0), bounds = area;
#endif

BINDING(0) uniform sampler2D screen;

LOCATION(0) in vec2 position;
LOCATION(0) out vec4 color;

vec3 sample_within(sampler2D image, vec2 at, vec4 box) {
    return textureLod(image, clamp(at, box.xy, box.zw), 0.0).rgb;
}

// Where to sample an enlarged picture. `covered` is how many texels one window pixel spans.
vec2 snapped(vec2 at, vec2 size, vec2 covered) {
    if (mode == mode_pixels) return (floor(at * size) + 0.5) / size;
    if (mode != mode_sharp) return at;

    // Blends only within half a window pixel of a texel's edge.
    vec2 from_centre = at * size - 0.5;
    vec2 blend = clamp((fract(from_centre) - 0.5) / max(covered, 1e-6) + 0.5, 0.0, 1.0);
    return (floor(from_centre) + 0.5 + blend) / size;
}

vec3 mean_of_covered(sampler2D image, vec2 at, vec4 box, vec2 size, vec2 covered) {
    // At a whole ratio, rounding must not give some pixels a tap more than their neighbours.
    ivec2 taps = ivec2(clamp(ceil(covered - 0.001), 1.0, max_taps));
    vec3 sum = vec3(0.0);
    for (int y = 0; y < taps.y; ++y) {
        for (int x = 0; x < taps.x; ++x) {
            vec2 offset = (vec2(x, y) + 0.5) / vec2(taps) - 0.5;
            sum += sample_within(image, at + offset * covered / size, box);
        }
    }
    return sum / float(taps.x * taps.y);
}

vec3 filtered(sampler2D image, vec4 part, vec4 box) {
    vec2 at = part.xy + position * part.zw;
    vec2 size = vec2(textureSize(image, 0));
    vec2 covered = fwidth(at) * size;
    if (mode == mode_reduced) return mean_of_covered(image, at, box, size, covered);
    return sample_within(image, snapped(at, size, covered), box);
}
