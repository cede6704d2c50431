// A screen's picture at the window's size. Stands before screen.frag and stereo.frag.
const int mode_pixels = 1;
const int mode_sharp = 2;
const float most_taps = 4.0;

uniform int mode;
uniform sampler2D screen;

in vec2 position;
out vec4 color;

// `covered` is how many texels one window pixel spans.
vec3 magnified(sampler2D image, vec2 size, vec2 covered) {
    vec2 at = position;
    if (mode == mode_pixels) {
        at = (floor(at * size) + 0.5) / size;
    } else if (mode == mode_sharp) {
        // Blends only within half a window pixel of a texel's edge.
        vec2 from_centre = at * size - 0.5;
        vec2 blend = clamp((fract(from_centre) - 0.5) / max(covered, 1e-6) + 0.5, 0.0, 1.0);
        at = (floor(from_centre) + 0.5 + blend) / size;
    }
    return textureLod(image, at, 0.0).rgb;
}

vec3 minified(sampler2D image, vec2 size, vec2 covered) {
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
    if (max(covered.x, covered.y) <= 1.001) return magnified(image, size, covered);
    return minified(image, size, covered);
}
