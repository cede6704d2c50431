// `linear_output` is set for a window that encodes as sRGB what is written to it.
#ifdef VULKAN
layout(push_constant) uniform Constants { layout(offset = 8) uint linear_output; };
#else
const uint linear_output = 0u;
#endif

BINDING(0) uniform sampler2D image;

LOCATION(0) in vec2 coordinate;
LOCATION(1) in vec4 tint;
LOCATION(0) out vec4 color;

vec3 decoded(vec3 encoded) {
    return mix(pow((encoded + 0.055) / 1.055, vec3(2.4)), encoded / 12.92, lessThan(encoded, vec3(0.04045)));
}

void main() {
    color = tint * texture(image, coordinate);
    if (linear_output != 0u) color.rgb = decoded(color.rgb);
}
