// The presenters' shaders serve OpenGL 3.3 and Vulkan alike, and this stands before each. Only a compiler for
// Vulkan defines VULKAN.
#ifdef VULKAN
#define LOCATION(number) layout(location = number)
#define BINDING(number) layout(binding = number)
// From a window's coordinates, 0 to 1 from its top left corner.
#define CLIP_POSITION(part) vec4((part) * 2.0 - 1.0, 0.0, 1.0)
#define VERTEX_INDEX gl_VertexIndex
// The window encodes as sRGB what is written to it.
layout(constant_id = 1) const bool linear_output = false;
#else
#define LOCATION(number)
#define BINDING(number)
#define CLIP_POSITION(part) vec4(((part) * 2.0 - 1.0) * vec2(1.0, -1.0), 0.0, 1.0)
#define VERTEX_INDEX gl_VertexID
const bool linear_output = false;
#endif

// What a fragment shader writes, so that the window shows `encoded`.
vec3 for_window(vec3 encoded) {
    if (!linear_output) return encoded;
    return mix(pow((encoded + 0.055) / 1.055, vec3(2.4)), encoded / 12.92, lessThan(encoded, vec3(0.04045)));
}
