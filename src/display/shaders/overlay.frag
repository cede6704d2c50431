BINDING(0) uniform sampler2D image;

LOCATION(0) in vec2 coordinate;
LOCATION(1) in vec4 tint;
LOCATION(0) out vec4 color;

void main() {
    vec4 tinted = tint * texture(image, coordinate);
    color = vec4(for_window(tinted.rgb), tinted.a);
}
