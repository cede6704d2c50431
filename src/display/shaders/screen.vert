// One triangle that covers the viewport, and the picture turned within it by `orientation` degrees clockwise.
#ifdef VULKAN
layout(push_constant) uniform Constants { int orientation; };
#else
uniform int orientation;
#endif

LOCATION(0) out vec2 position; // in the picture, from its top left corner

void main() {
    vec2 upright = vec2((VERTEX_INDEX << 1) & 2, VERTEX_INDEX & 2);
    gl_Position = CLIP_POSITION(upright);

    if (orientation == 90) position = vec2(upright.y, 1.0 - upright.x);
    else if (orientation == 180) position = 1.0 - upright;
    else if (orientation == 270) position = vec2(1.0 - upright.y, upright.x);
    else position = upright;
}
