/*
 * Computes texture colours in plain arithmetic, for image textures and for the procedural one.
 * Building a `Texture` reads its registers and decodes its levels. `sample` then picks a level and
 * a filter, `sample_level` turns the position into texels, and `fetch` wraps their coordinates and
 * looks them up. `procedural` has no image: it shifts, disturbs and folds the coordinates, in that
 * order, and what comes out picks an entry of a colour table.
 */
#include <algorithm>

#include "base/sat.h"
#include "support/plain_raster/stages.h"

using namespace gpu;

namespace plain {
namespace {

Vec4 mix(const Vec4& a, const Vec4& b, f32 amount) {
    Vec4 result;
    for (int c = 0; c < 4; ++c) result[c] = a[c] + amount * (b[c] - a[c]);
    return result;
}

/// The coordinate after wrapping. Nothing where the border's colour is used.
std::optional<u32> wrap(u32 mode, i64 c, i64 n) {
    if ((mode == 1 || mode == 5) && (c < 0 || c >= n)) return std::nullopt;
    if (mode == 2 || mode >= 6) return (c % n + n) % n;
    if (mode != 3) return std::clamp<i64>(c, 0, n - 1);
    // Mirroring repeats after 2n texels, with the second half running backwards. With 8 texels, 9
    // becomes 15 - 9 = 6, and -1 is first lifted to 15 and then becomes 0.
    const i64 r = (c % (2 * n) + 2 * n) % (2 * n);
    return r < n ? r : 2 * n - 1 - r;
}

/// A logarithm by the real sampler's series: the C library's last bit would at times pick another level.
f32 series_log2(f32 x) {
    if (x == 0 || std::isinf(x)) return std::log2(x);
    int exponent;
    f32 m = std::frexp(x, &exponent);
    // Keeps the mantissa between about 0.707 and 1.414, so that `s` stays near zero and the short
    // series converges. For 8, `frexp` gives 0.5 and 4, which become 1 and 3; `s` is then 0 and
    // the result exactly 3.
    if (m < 0.70710678f) m *= 2, --exponent;
    const f32 s = (m - 1) / (m + 1);
    f32 sum = 0;
    for (const f64 power : {7, 5, 3, 1}) sum = static_cast<f32>(2 / std::log(2.0) / power) + s * s * sum;
    return exponent + s * sum;
}

f32 noise_gradient(u32 a, u32 b) {
    constexpr u32 p1[] = {0, 4, 10, 8, 4, 9, 7, 12, 5, 15, 13, 14, 11, 15, 2, 11};
    constexpr u32 p2[] = {10, 2, 15, 8, 0, 7, 4, 5, 5, 13, 2, 6, 13, 9, 3, 14};
    const auto hash = [&](u32 n) { return (n % 9 * 3 + 6) % 16 ^ p1[n / 9 % 16]; };
    const u32 r = hash(a), t = (hash(b) + (r % 4 == 1 ? 4 : 0)) ^ (r % 2 == 1 ? 6 : 0);
    return -1 + 2.0f * ((t + r + 10) % 16 ^ p2[r]) / 15;
}

f32 noise(const Gpu& gpu, f32 u, f32 v) {
    const Registers& r = gpu.registers;
    const auto frequency = [](u32 half) {
        const int exponent = bits(half, 10, 5);
        // Decodes a 16-bit float. An exponent of 0 has no leading one and scales like 1; 0x3C00
        // has exponent 15 and fraction 0, which makes 1.0.
        const f32 size = std::ldexp((exponent > 0) + bits(half, 0, 10) / 1024.0f, std::max(exponent, 1) - 15);
        return bit(half, 15) ? -size : size;
    };
    const f32 x = std::abs(u + (r[0x0A9] >> 16) / 4096.0f) * frequency(r[0x0AB]) * 9;
    const f32 y = std::abs(v + (r[0x0AA] >> 16) / 4096.0f) * frequency(r[0x0AB] >> 16) * 9;
    const u32 xi = base::sat<u32>(x), yi = base::sat<u32>(y);
    const f32 s = (x - xi) + (y - yi);
    const f32 nx = curve(gpu.proctex_luts.noise, x - xi), ny = curve(gpu.proctex_luts.noise, y - yi);
    const auto row = [&](u32 down) {
        return (1 - nx) * (noise_gradient(xi, yi + down) * (s - down)) +
               nx * (noise_gradient(xi + 1, yi + down) * (s - (down + 1)));
    };
    return (1 - ny) * row(0) + ny * row(1);
}

// Expects an `x` that is not negative, which `procedural` sees to. For 1.25, modes 0 to 4 give 0,
// 1, 0.25, 0.75 and 1.
f32 fold(u32 mode, f32 x) {
    const u32 whole = base::sat<u32>(x);
    const f32 folded[] = {x > 1 ? 0 : x, at_most(x, 1), x - std::floor(x),
                          whole % 2 ? 1 - (x - whole) : x - whole, x > 0.5f ? 1.0f : 0};
    return mode < 5 ? folded[mode] : clamp(x);
}

f32 map(u32 function, f32 u, f32 v) {
    const f32 mean = (u + v) / 2, squares = u * u + v * v, radius = std::sqrt(squares);
    const f32 mapped[] = {u,
                          u * u,
                          v,
                          v * v,
                          mean,
                          squares / 2,
                          at_most(radius, 1),
                          std::fmin(u, v),
                          std::fmax(u, v),
                          at_most((mean + radius) / 2, 1)};
    return function < 10 ? mapped[function] : 0;
}

// The shift comes and goes with the whole part of the other coordinate: of 0, 1, 2 and 3, kind 1
// shifts at 2 and 3, kind 2 at 1 and 2. Mode 3 repeats after 2 instead of 1, so half its period is
// 1.
f32 shift(u32 kind, u32 clamp_mode, f32 other) {
    if (kind != 1 && kind != 2) return 0;
    return (clamp_mode == 3 ? 1.0f : 0.5f) * ((base::sat<u32>(other) + kind - 1) / 2 % 2);
}

} // namespace

Texture::Texture(const Registers& r, std::span<u8> vram, u32 unit) {
    const u32* words = &r[std::array{0x081, 0x091, 0x099}[unit]];
    border = words[0], width = bits(words[1], 16, 11), height = bits(words[1], 0, 11);
    parameters = words[2], detail = words[3];
    levels = 1;
    // A level is added only while both its sides stay multiples of 8. A 64 by 32 texture that
    // allows four more levels stops at three in all, since the next would be 8 by 4.
    while (levels <= bits(detail, 16, 4) && width % (8 << levels) == 0 && height % (8 << levels) == 0)
        ++levels;
    const auto format = static_cast<TextureFormat>(r[std::array{0x08E, 0x096, 0x09E}[unit]]);
    const u64 length = texture_byte_length(format, width, height, levels);
    texels = decode_texture(at_address_register(vram, words[4]).first(length), format, width, height, levels);
}

Vec4 Texture::fetch(u32 level, i32 x, i32 y) const {
    const auto column = wrap(bits(parameters, 12, 3), x, width >> level),
               row = wrap(bits(parameters, 8, 3), y, height >> level);
    if (!column || !row) return unpack(border);
    u32 first = 0;
    for (u32 k = 0; k < level; ++k) first += (width >> k) * (height >> k);
    return unpack(texels[first + *row * (width >> level) + *column]);
}

Vec4 Texture::sample_level(u32 level, f32 u, f32 v, bool linear) const {
    const u32 rows = height >> level;
    const f32 x = (width >> level) * u, y = rows * (1 - v);
    const auto texel = [&](f32 column, f32 row) {
        return fetch(level, base::sat<i32>(column), base::sat<i32>(row));
    };
    // Rows count downwards while `v` counts upwards, and the flip has to come after the rounding.
    // With 8 rows and v = 0.25 this gives row 5, where rounding down `y`, which is exactly 6,
    // would give row 6.
    if (!linear) return texel(std::floor(x), rows - 1.0f - std::floor(rows * v));
    const f32 x0 = std::floor(x - 0.5f), y0 = std::floor(y - 0.5f), fx = x - 0.5f - x0, fy = y - 0.5f - y0;
    return mix(mix(texel(x0, y0), texel(x0 + 1, y0), fx), mix(texel(x0, y0 + 1), texel(x0 + 1, y0 + 1), fx),
               fy);
}

Vec4 Texture::sample(std::array<f32, 2> uv, std::array<f32, 2> nearest, const Vec4& slopes) const {
    f32 lambda = 0;
    if (is_mipmapped()) {
        const auto squared = [&](f32 du, f32 dv) {
            return du * width * (du * width) + dv * height * (dv * height);
        };
        const f32 footprint =
            at_least(std::fmax(squared(slopes[0], slopes[1]), squared(slopes[2], slopes[3])), 0);
        // Half the logarithm of a squared length is the logarithm of the length: a step of 4
        // texels gives 16, then 4, then level 2 before the bias.
        lambda = 0.5f * series_log2(footprint) + sign_extend(detail, 13) / 256.0f;
        lambda = at_most(at_least(lambda, bits(detail, 24, 4)), levels - 1);
    }
    const u32 level = static_cast<u32>(lambda);
    const bool linear = bit(parameters, lambda > 0 ? 2 : 1);
    const auto [u, v] = linear ? uv : nearest;
    Vec4 color;
    // Without blending, an exact half goes to the larger image: a lambda of 1.5 reads level 1, and
    // 1.6 reads level 2.
    if (lambda > 0 && bit(parameters, 24))
        color = mix(sample_level(level, u, v, linear),
                    sample_level(std::min(level + 1, levels - 1), u, v, linear), lambda - level);
    else
        color = sample_level(static_cast<u32>(std::ceil(lambda + 0.5f) - 1), u, v, linear);
    for (f32& channel : color) channel = clamp(channel);
    return color;
}

Vec4 procedural(const Gpu& gpu, f32 u, f32 v) {
    const Registers& r = gpu.registers;
    const ProctexLuts& tables = gpu.proctex_luts;
    const u32 modes = r[0x0A8], u_clamp = bits(modes, 0, 3), v_clamp = bits(modes, 3, 3);
    u = std::abs(u), v = std::abs(v);
    // Both shifts are taken before the noise, which would otherwise change the whole parts they
    // depend on.
    const f32 su = shift(bits(modes, 16, 2), u_clamp, v), sv = shift(bits(modes, 18, 2), v_clamp, u);
    if (bit(modes, 15)) {
        const f32 n = noise(gpu, u, v);
        u = std::abs(u + n * (static_cast<i16>(r[0x0A9]) / 4095.0f));
        v = std::abs(v + n * (static_cast<i16>(r[0x0AA]) / 4095.0f));
    }
    u = fold(u_clamp, u + su), v = fold(v_clamp, v + sv);

    // `max` keeps a width of 0 from wrapping around when 1 is taken away. With width 128, offset
    // 64 and 0.5 from the curve, the index is 127.5: entry 127 plus half its difference when
    // interpolating, otherwise entry 128.
    const f32 index =
        curve(tables.rgb_map, map(bits(modes, 6, 4), u, v)) * (std::max(bits(r[0x0AC], 11, 8), 1u) - 1) +
        bits(r[0x0AD], 0, 8);
    const bool interpolates = r[0x0AC] % 2 == 1 && bits(r[0x0AC], 0, 3) != 7;
    const auto entry = static_cast<u32>(clamp(interpolates ? std::floor(index) : std::round(index), 0, 255));
    Vec4 color = tables.colors[entry];
    for (int c = 0; c < 4; ++c) {
        if (interpolates) color[c] += (index - entry) * tables.color_differences[entry][c];
        color[c] = clamp(color[c] / 255);
    }
    if (bit(modes, 14)) color[3] = clamp(curve(tables.alpha_map, map(bits(modes, 10, 4), u, v)));
    return color;
}

} // namespace plain
