uniform sampler2D image;

in vec2 coordinate;
in vec4 tint;
out vec4 color;

void main() {
    color = tint * texture(image, coordinate);
}
