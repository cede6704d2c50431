
// One fragment, up to the alpha test and fog. The stencil and depth tests and blending are the GPU's own.

layout(location = 0) out vec4 out_color;

const uint fog_mode = 5u;

#ifdef WRITES_DEPTH
// For a depth that no viewport can express: one that is multiplied by w, or whose map leaves 0..1.
float fragment_depth() {
    uint flags = keyed(key_depth_flags, state.depth_flags);
    bool w_buffer = bit(flags, 0u), shaded_on_gpu = bit(flags, 1u);
    // A corner at w = 0 has no `in_depth`, but what the GPU clipped from it has a z.
    float depth = shaded_on_gpu ? state.depth_offset - gl_FragCoord.z * state.depth_scale : in_depth;
    return clamp(w_buffer ? depth / gl_FragCoord.w : depth, 0.0, 1.0);
}
#else
float fragment_depth() {
    return clamp(gl_FragCoord.z, 0.0, 1.0);
}
#endif

bool passes_alpha_test(float alpha) {
    uint test = keyed(key_alpha_test, state.alpha_test);
    float reference = float(bits(state.alpha_test, 8u, 8u));
    if (!bit(test, 0u)) return true;
    switch (bits(test, 4u, 3u)) {
    case 0u: return false;
    case 1u: return true;
    case 2u: return alpha == reference;
    case 3u: return alpha != reference;
    case 4u: return alpha < reference;
    case 5u: return alpha <= reference;
    case 6u: return alpha > reference;
    default: return alpha >= reference;
    }
}

vec3 fogged(vec3 bytes, float depth) {
    float place = (bit(state.buffer_update, 16u) ? 1.0 - depth : depth) * 128.0;
    int index = entry_at(place, 0, 127);
    float clearness = clamp(along_entry(tables.fog[index], place - float(index)), 0.0, 1.0);
    return to_bytes(mix(unpackUnorm4x8(state.fog_color), vec4(bytes / 255.0, 0.0), clearness)).rgb;
}

void main() {
    uint texture_config = keyed(key_texture_config, state.texture_config);
    sample_textures(texture_config);
    if (bit(key_texture_config, 10u))
        texture_colors[3] = procedural_texture(texture_coordinates(bits(texture_config, 8u, 2u)));

    primary_color = clamp(in_color, 0.0, 1.0);
    fragment_primary = primary_color;
    fragment_secondary = opaque_black;
    if (key_lighting != 0u) light_fragment();

    vec4 bytes = to_bytes(combine());
    if (!passes_alpha_test(bytes.a)) discard;

    float depth = fragment_depth();
    if (bits(state.buffer_update, 0u, 3u) == fog_mode) bytes.rgb = fogged(bytes.rgb, depth);
    out_color = bytes / 255.0;
#ifdef WRITES_DEPTH
    gl_FragDepth = depth;
#endif
}
