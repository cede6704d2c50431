
// The fourth texture, which is computed from its coordinates and tables alone.

const int noise_curve = 0, color_curve = 1, alpha_curve = 2;

float procedural_curve(int curve, float x) {
    int index = entry_at(x * 128.0, 0, 127);
    return along_entry(tables.procedural[128 * curve + index], x * 128.0 - float(index));
}

uint whole_part(float x) {
    return uint(clamp(x, 0.0, 4294967040.0));
}

// Sixteen numbers of four bits, the first lowest.
uint nibble(uvec2 table, uint index) {
    return bits(index < 8u ? table.x : table.y, index % 8u * 4u, 4u);
}

uint noise_hash(uint n) {
    return (n % 9u * 3u + 6u) % 16u ^ nibble(uvec2(0xC7948A40u, 0xB2FBEDF5u), n / 9u % 16u);
}

float noise_gradient(uint column_hash, uint row_hash) {
    uint r = column_hash;
    uint t = (row_hash + (r % 4u == 1u ? 4u : 0u)) ^ (r % 2u == 1u ? 6u : 0u);
    return -1.0 + 2.0 * float((t + r + 10u) % 16u ^ nibble(uvec2(0x54708F2Au, 0xE39D62D5u), r)) / 15.0;
}

// A 16-bit float whose largest exponent is a number like the others.
float noise_frequency(uint word) {
    uint exponent = bits(word, 10u, 5u);
    float mantissa = float(exponent > 0u) + float(bits(word, 0u, 10u)) / 1024.0;
    return ldexp(bit(word, 15u) ? -mantissa : mantissa, int(max(exponent, 1u)) - 15);
}

float noise(vec2 uv) {
    vec2 phase = vec2(state.noise_u >> 16, state.noise_v >> 16) / 4096.0;
    uint frequencies = state.noise_frequencies;
    vec2 frequency = vec2(noise_frequency(frequencies), noise_frequency(frequencies >> 16));
    vec2 place = abs(uv + phase) * frequency * 9.0;
    uvec2 cell = uvec2(whole_part(place.x), whole_part(place.y));
    vec2 inside = place - vec2(cell);

    uint left = noise_hash(cell.x), right = noise_hash(cell.x + 1u);
    uint lower = noise_hash(cell.y), upper = noise_hash(cell.y + 1u);
    vec4 corners = vec4(noise_gradient(left, lower), noise_gradient(right, lower),
                        noise_gradient(left, upper), noise_gradient(right, upper));
    corners *= inside.x + inside.y - vec4(0.0, 1.0, 1.0, 2.0);
    vec2 rows = mix(corners.xz, corners.yw, procedural_curve(noise_curve, inside.x));
    return mix(rows.x, rows.y, procedural_curve(noise_curve, inside.y));
}

const uint mirrored_repeat = 3u;

// Moves every other pair of rows, counted along the other axis, like bricks.
float brick_shift(uint kind, uint clamp_mode, float other) {
    if (kind != 1u && kind != 2u) return 0.0;
    return (clamp_mode == mirrored_repeat ? 1.0 : 0.5) * float((whole_part(other) + kind - 1u) / 2u % 2u);
}

float fold_coordinate(uint mode, float x) {
    switch (mode) {
    case 0u: return x > 1.0 ? 0.0 : x;
    case 2u: return fract(x);
    case mirrored_repeat: return whole_part(x) % 2u == 1u ? 1.0 - fract(x) : fract(x);
    case 4u: return x > 0.5 ? 1.0 : 0.0;
    default: return min(x, 1.0);
    }
}

float map_coordinates(uint mapping, vec2 uv) {
    float mean = (uv.x + uv.y) / 2.0;
    switch (mapping) {
    case 0u: return uv.x;
    case 1u: return uv.x * uv.x;
    case 2u: return uv.y;
    case 3u: return uv.y * uv.y;
    case 4u: return mean;
    case 5u: return dot(uv, uv) / 2.0;
    case 6u: return min(length(uv), 1.0);
    case 7u: return min(uv.x, uv.y);
    case 8u: return max(uv.x, uv.y);
    case 9u: return min((mean + length(uv)) / 2.0, 1.0);
    default: return 0.0;
    }
}

vec4 procedural_color(float x) {
    uint config = state.procedural_table.x, filtering = bits(config, 0u, 3u);
    uint width = max(bits(config, 11u, 8u), 1u), offset = bits(state.procedural_table.y, 0u, 8u);
    float place = x * float(width - 1u) + float(offset);
    bool interpolates = filtering == 1u || filtering == 3u || filtering == 5u;
    int entry = entry_at(interpolates ? place : place + 0.5, 0, 255);
    vec4 color = tables.colors[entry];
    if (interpolates) color += (place - float(entry)) * tables.color_differences[entry];
    return clamp(color / 255.0, 0.0, 1.0);
}

vec4 procedural_texture(vec2 coordinates) {
    uint modes = state.procedural_modes, u_clamp = bits(modes, 0u, 3u), v_clamp = bits(modes, 3u, 3u);
    vec2 uv = abs(coordinates);
    vec2 shift = vec2(brick_shift(bits(modes, 16u, 2u), u_clamp, uv.y),
                      brick_shift(bits(modes, 18u, 2u), v_clamp, uv.x));
    if (bit(modes, 15u)) {
        vec2 amplitude = vec2(bitfieldExtract(ivec2(state.noise_u, state.noise_v), 0, 16)) / 4095.0;
        uv = abs(uv + noise(uv) * amplitude);
    }
    uv = vec2(fold_coordinate(u_clamp, uv.x + shift.x), fold_coordinate(v_clamp, uv.y + shift.y));

    vec4 color = procedural_color(procedural_curve(color_curve, map_coordinates(bits(modes, 6u, 4u), uv)));
    if (bit(modes, 14u))
        color.a = clamp(procedural_curve(alpha_curve, map_coordinates(bits(modes, 10u, 4u), uv)), 0.0, 1.0);
    return color;
}
