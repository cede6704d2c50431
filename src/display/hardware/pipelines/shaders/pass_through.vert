#version 450
// A title may draw a model twice and let only fragments of equal depth through.
#pragma STDGL invariant(all)

// Hands on vertices that were shaded, clipped and culled on the CPU.

layout(location = 0) in vec4 position;
layout(location = 1) in vec4 color;
layout(location = 2) in vec4 texcoords01;
layout(location = 3) in vec4 texcoord2_and_depth;
layout(location = 4) in vec4 quaternion;
layout(location = 5) in vec4 view;

layout(location = 0) out vec4 out_color;
layout(location = 1) out vec4 out_texcoords01;
layout(location = 2) out vec2 out_texcoord2;
layout(location = 3) noperspective out float out_depth;
layout(location = 4) out vec4 out_quaternion;
layout(location = 5) out vec4 out_view;

void main() {
    out_color = color;
    out_texcoords01 = texcoords01;
    out_texcoord2 = texcoord2_and_depth.xy;
    out_depth = texcoord2_and_depth.z;
    out_quaternion = quaternion;
    out_view = view;
    // The pipeline clamps depth, so a mapped depth outside 0..1 clips nothing.
    gl_Position = vec4(position.xy, out_depth * position.w, position.w);
}
