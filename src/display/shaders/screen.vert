// One triangle that covers the viewport, and the picture turned within it.
uniform int orientation; // degrees clockwise

out vec2 position; // in the picture, from its top left corner

void main() {
    vec2 corner = vec2((gl_VertexID << 1) & 2, gl_VertexID & 2);
    gl_Position = vec4(2.0 * corner - 1.0, 0.0, 1.0);

    vec2 upright = vec2(corner.x, 1.0 - corner.y);
    if (orientation == 90) position = vec2(upright.y, 1.0 - upright.x);
    else if (orientation == 180) position = 1.0 - upright;
    else if (orientation == 270) position = vec2(1.0 - upright.y, upright.x);
    else position = upright;
}
