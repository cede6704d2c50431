#version 450
// A display buffer holds the screen on its side, one column in each row. This turns it to how the user sees it.
layout(local_size_x = 8, local_size_y = 8) in;

layout(binding = 0, rgba8) uniform readonly image2D source;
layout(binding = 1, rgba8) uniform writeonly image2D upright;

layout(push_constant) uniform Upright {
    ivec2 size;
};

void main() {
    ivec2 at = ivec2(gl_GlobalInvocationID.xy);
    if (any(greaterThanEqual(at, size))) return;
    imageStore(upright, at, imageLoad(source, (size - 1 - at).yx));
}
