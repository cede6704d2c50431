// The presenters' shaders serve OpenGL 3.3 and Vulkan alike, and this stands before each. Only a compiler for
// Vulkan defines VULKAN.
#ifdef VULKAN
#define LOCATION(number) layout(location = number)
#define BINDING(number) layout(binding = number)
// From a window's coordinates, 0 to 1 from its top left corner.
#define CLIP_POSITION(part) vec4((part) * 2.0 - 1.0, 0.0, 1.0)
#define VERTEX_INDEX gl_VertexIndex
#else
#define LOCATION(number)
#define BINDING(number)
#define CLIP_POSITION(part) vec4(((part) * 2.0 - 1.0) * vec2(1.0, -1.0), 0.0, 1.0)
#define VERTEX_INDEX gl_VertexID
#endif
