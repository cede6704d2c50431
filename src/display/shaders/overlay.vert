uniform vec2 size; // of the window

layout(location = 0) in vec2 vertex_position; // in pixels from the top left corner
layout(location = 1) in vec2 vertex_coordinate;
layout(location = 2) in vec4 vertex_color;

out vec2 coordinate;
out vec4 tint;

void main() {
    vec2 part = vertex_position / size;
    gl_Position = vec4(part.x * 2.0 - 1.0, 1.0 - part.y * 2.0, 0.0, 1.0);
    coordinate = vertex_coordinate;
    tint = vertex_color;
}
