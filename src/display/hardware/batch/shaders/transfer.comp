#version 450
// A display transfer from one surface to another: cuts the source's pixels to the precision of their guest
// format, averages a box of them, and cuts the result to the destination's. All of it in integers, so that the
// bytes are those of a transfer in guest memory.
layout(local_size_x = 8, local_size_y = 8) in;

layout(binding = 0, rgba8) uniform readonly image2D source;
layout(binding = 1, rgba8) uniform writeonly image2D destination;

layout(push_constant) uniform TransferParams {
    ivec2 output_size;
    int flip_rows;
    int destination_height;
    ivec2 box;
    int flip;
    int input_format;
    int output_format;
    int source_first_row;
    int source_height;
};

const int rgba8 = 0, rgb8 = 1, rgb565 = 2, rgb5a1 = 3;

// Keeps the top bits of each channel, and repeats them below.
ivec3 keep(ivec3 color, ivec3 count) {
    ivec3 top = color >> (8 - count) << (8 - count);
    return top | top >> count;
}

ivec4 cut(ivec4 color, int format) {
    switch (format) {
    case rgba8: return color;
    case rgb8: return ivec4(color.rgb, 255);
    case rgb565: return ivec4(keep(color.rgb, ivec3(5, 6, 5)), 255);
    case rgb5a1: return ivec4(keep(color.rgb, ivec3(5)), (color.a >> 7) * 255);
    }
    return (color >> 4) * 17;
}

void main() {
    ivec2 at = ivec2(gl_GlobalInvocationID.xy);
    if (any(greaterThanEqual(at, output_size))) return;

    ivec4 sum = ivec4(0);
    for (int j = 0; j < box.y; ++j) {
        int row = at.y * box.y + j;
        if (flip != 0) row = flip_rows - 1 - row;
        for (int i = 0; i < box.x; ++i) {
            vec4 pixel = imageLoad(source, ivec2(at.x * box.x + i, source_height - 1 - source_first_row - row));
            sum += cut(ivec4(round(pixel * 255.0)), input_format);
        }
    }
    // A box holds 1, 2 or 4 pixels, so half their count is also the shift that divides by it.
    int half_count = box.x * box.y / 2;
    ivec4 color = cut((sum + half_count) >> half_count, output_format);
    imageStore(destination, ivec2(at.x, destination_height - 1 - at.y), vec4(color) * (1.0 / 255.0));
}
