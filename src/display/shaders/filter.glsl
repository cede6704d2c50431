// A screen's picture at the window's size. Stands before screen.frag and stereo.frag.
//
// The presenter declares the integer `mode` ahead of this text: the user's filter for a picture that is
// enlarged or shown as it is (0 is smooth), and `mode_reduced` for one that is made smaller.
const int mode_pixels = 1;
const int mode_sharp = 2;
const int mode_reduced = 3;
const float most_taps = 4.0;

uniform sampler2D screen;

in vec2 position;
out vec4 color;

// Where to sample an enlarged picture. `covered` is how many texels one window pixel spans.
vec2 snapped_position(vec2 size, vec2 covered) {
    if (mode == mode_pixels) return (floor(position * size) + 0.5) / size;
    if (mode != mode_sharp) return position;

    // Blends only within half a window pixel of a texel's edge.
    vec2 from_centre = position * size - 0.5;
    vec2 blend = clamp((fract(from_centre) - 0.5) / max(covered, 1e-6) + 0.5, 0.0, 1.0);
    return (floor(from_centre) + 0.5 + blend) / size;
}

vec3 mean_of_covered(sampler2D image, vec2 size, vec2 covered) {
    ivec2 taps = ivec2(clamp(ceil(covered), 1.0, most_taps));
    vec3 sum = vec3(0.0);
    for (int y = 0; y < taps.y; ++y) {
        for (int x = 0; x < taps.x; ++x) {
            vec2 offset = (vec2(x, y) + 0.5) / vec2(taps) - 0.5;
            sum += textureLod(image, position + offset * covered / size, 0.0).rgb;
        }
    }
    return sum / float(taps.x * taps.y);
}

vec3 filtered(sampler2D image) {
    vec2 size = vec2(textureSize(image, 0));
    vec2 covered = fwidth(position) * size;
    if (mode == mode_reduced) return mean_of_covered(image, size, covered);
    return textureLod(image, snapped_position(size, covered), 0.0).rgb;
}
