// `size` is the window's.
#ifdef VULKAN
layout(push_constant) uniform Constants { vec2 size; };
#else
uniform vec2 size;
#endif

layout(location = 0) in vec2 vertex_position; // in pixels from the top left corner
layout(location = 1) in vec2 vertex_coordinate;
layout(location = 2) in vec4 vertex_color;

LOCATION(0) out vec2 coordinate;
LOCATION(1) out vec4 tint;

void main() {
    gl_Position = CLIP_POSITION(vertex_position / size);
    coordinate = vertex_coordinate;
    tint = vertex_color;
}
