#ifdef VULKAN
layout(push_constant) uniform Constants {
    layout(offset = 16) vec4 area;
    vec4 bounds;
};
#endif

void main() {
    color = vec4(for_window(filtered(screen, area, bounds)), 1.0);
}
