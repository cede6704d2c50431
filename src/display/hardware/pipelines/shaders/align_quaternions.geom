#version 450

// A quaternion and its negative are one rotation, but half-way between them lies none. So in a lit triangle
// each corner takes the sign that is nearer to the first corner's.

layout(triangles) in;
layout(triangle_strip, max_vertices = 3) out;

layout(location = 0) in vec4 in_color[];
layout(location = 1) in vec4 in_texcoords01[];
layout(location = 2) in vec2 in_texcoord2[];
layout(location = 3) noperspective in float in_depth[];
layout(location = 4) in vec4 in_quaternion[];
layout(location = 5) in vec4 in_view[];

layout(location = 0) out vec4 out_color;
layout(location = 1) out vec4 out_texcoords01;
layout(location = 2) out vec2 out_texcoord2;
layout(location = 3) noperspective out float out_depth;
layout(location = 4) out vec4 out_quaternion;
layout(location = 5) out vec4 out_view;

void main() {
    for (int k = 0; k < 3; ++k) {
        gl_Position = gl_in[k].gl_Position;
        out_color = in_color[k];
        out_texcoords01 = in_texcoords01[k];
        out_texcoord2 = in_texcoord2[k];
        out_depth = in_depth[k];
        out_quaternion = dot(in_quaternion[k], in_quaternion[0]) < 0.0 ? -in_quaternion[k] : in_quaternion[k];
        out_view = in_view[k];
        EmitVertex();
    }
}
