// Both eyes in one picture: in red and cyan, or row by row.
const int stereo_anaglyph = 1;

// Least-squares matrices for red and cyan glasses. Each line gives one channel of the result.
const mat3 through_red = mat3( 0.437,  0.449,  0.164,
                              -0.062, -0.062, -0.024,
                              -0.048, -0.050, -0.017);
const mat3 through_cyan = mat3(-0.011, -0.032, -0.007,
                                0.377,  0.761,  0.009,
                               -0.026, -0.093,  1.234);

BINDING(1) uniform sampler2D right_eye;

#ifdef VULKAN
layout(push_constant) uniform Constants {
    layout(offset = 16) vec4 area;
    vec4 bounds;
    int stereo, swap;
    vec4 right_area, right_bounds;
};
int row_from_top() { return int(gl_FragCoord.y); }
#else
const vec4 right_area = area, right_bounds = bounds;
uniform int stereo, swap;
uniform float height; // of the window
int row_from_top() { return int(height - gl_FragCoord.y); }
#endif

void main() {
    vec3 first = filtered(screen, area, bounds), second = filtered(right_eye, right_area, right_bounds);
    vec3 left = swap != 0 ? second : first;
    vec3 right = swap != 0 ? first : second;

    vec3 both = (row_from_top() & 1) == 0 ? left : right;
    if (stereo == stereo_anaglyph) both = clamp(left * through_red + right * through_cyan, 0.0, 1.0);
    color = vec4(for_window(both), 1.0);
}
