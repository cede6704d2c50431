/*
 * Computes the two lighting colours of one fragment. `light` first builds the normal, tangent and
 * shadow factors from the quaternion and the textures, then makes a `Light` for each slot in use
 * and lets it add its share to the running sums. Table lookups scale the terms, and only the last
 * slot's light supplies the Fresnel alpha. At the end the sums are cut to byte steps.
 */
#include "gpu/formats/float_formats.h"
#include "support/plain_raster/stages.h"

using namespace gpu;

namespace plain {
namespace {

f32 dot(const Vec3& a, const Vec3& b) {
    return a[0] * b[0] + a[1] * b[1] + a[2] * b[2];
}

Vec3 add(const Vec3& a, const Vec3& b, f32 times = 1) {
    return {a[0] + b[0] * times, a[1] + b[1] * times, a[2] + b[2] * times};
}

Vec3 unit(const Vec3& a) {
    const f32 length = std::sqrt(dot(a, a));
    return {a[0] / length, a[1] / length, a[2] / length};
}

Vec3 rotate(Vec4 q, const Vec3& v) {
    const auto cross = [&](const Vec3& b) {
        return Vec3{q[1] * b[2] - q[2] * b[1], q[2] * b[0] - q[0] * b[2], q[0] * b[1] - q[1] * b[0]};
    };
    const f32 squared = q[0] * q[0] + q[1] * q[1] + q[2] * q[2] + q[3] * q[3];
    for (f32& component : q) component /= std::sqrt(squared);
    // A zero quaternion has just been divided by zero. The negated comparison catches it, and a
    // NaN as well, and puts the identity rotation in its place.
    if (!(squared > 0)) q = {0, 0, 0, 1};
    // With q = (u, w) this is v + 2u x (u x v + wv). A quarter turn about z, (0, 0, 0.7071,
    // 0.7071), takes (1, 0, 0) to (0, 1, 0).
    return add(v, cross(add(cross(v), v, q[3])), 2);
}

f32 channel_of(u32 color, int channel) {
    // Channel 0 sits in the highest 10-bit field, at bits 20-29. As 255 means 1, a field can reach
    // 1023 / 255, about 4.
    return bits(color, 20 - 10 * channel, 10) / 255.0f;
}

struct Surface {
    Vec3 normal, tangent, view, unit_view;
    Vec4 shadow{1, 1, 1, 1};
};

Surface surface_of(u32 config, const Vec4& quaternion, const Vec3& view, const TextureColors& textures) {
    const Vec4 texel = textures[bits(config, 22, 2)];
    Vec3 normal{0, 0, 1}, tangent{1, 0, 0};
    const Vec3 bent{2 * texel[0] - 1, 2 * texel[1] - 1, 2 * texel[2] - 1};
    if (bits(config, 28, 2) == 2) tangent = bent;
    if (bits(config, 28, 2) == 1) {
        normal = bent;
        // Unless bit 30 is set, z is rebuilt to give unit length: x = 0.6 and y = 0 give 0.8. The
        // bound keeps the root real when x and y are already too long, and z is then 0.
        if (!bit(config, 30)) normal[2] = std::sqrt(at_least(1 - bent[0] * bent[0] - bent[1] * bent[1], 0));
    }
    Surface surface{rotate(quaternion, normal), rotate(quaternion, tangent), view, unit(view)};
    // With bit 0 clear the loop does not run, and the factors stay at 1.
    for (int c = 0; c < 4 && bit(config, 0); ++c) {
        const f32 value = textures[bits(config, 24, 2)][c];
        surface.shadow[c] = bit(config, 18) ? 1 - value : value;
    }
    return surface;
}

class Light {
public:
    Light(const Gpu& owner, u32 light, const Surface& lit)
        : gpu(owner), r(owner.registers), words(&r[0x140 + 16 * light]), number(light),
          config(bits(r[0x1C3], 4, 4)), surface(lit) {
        const Vec3 position{lighting_f16_to_f32(words[4]), lighting_f16_to_f32(words[4] >> 16),
                            lighting_f16_to_f32(words[5])};
        to_light = add(position, surface.view);
        // With bit 0 set, the position itself serves as the direction, the same for every
        // fragment. `to_light` keeps the sum either way, for the distance in `attenuation`.
        direction = unit(bit(words[9], 0) ? position : to_light);
        // Left at its full length because `add_to` needs its square; `input` normalizes it where a
        // unit vector is wanted.
        half_sum = add(direction, surface.unit_view);
    }

    void add_to(Lighting& sums) const {
        const f32 facing = fold(dot(surface.normal, direction)), h2 = dot(half_sum, half_sum);
        // When light and view are exactly opposite, the half sum is zero, and the factor becomes 0
        // instead of a division by zero.
        const f32 geometric = h2 == 0 ? 0 : at_most(facing / h2, 1);
        // Here and below, a factor is 1 if its bit in 0x1C4 is set or the configuration leaves out
        // its table. `config / 2 != 1` rules out configurations 2 and 3.
        const f32 d = attenuation(), sp = on(8 + number) && config / 2 != 1 ? lookup(8 + number, 8) : 1;
        const f32 d0 = on(16) && config != 1 ? lookup(0, 0) : 1;
        const f32 d1 = on(17) && config > 1 && config != 5 ? lookup(1, 4) : 1;
        const f32 red = on(20) && config != 3 ? lookup(6, 24) : 1;
        const bool colored = config == 4 || config == 5 || config == 8;
        // Green and blue reuse red's value unless the configuration is 4, 5 or 8 and their own
        // table is on.
        const Vec3 reflected{red, on(21) && colored ? lookup(5, 20) : red,
                             on(22) && colored ? lookup(4, 16) : red};
        const f32 highlights = bit(r[0x1C3], 27) && facing == 0 ? 0 : 1;
        for (int c = 0; c < 3; ++c) {
            const f32 first = channel_of(words[0], c) * d0 * (bit(words[9], 2) ? geometric : 1);
            const f32 second =
                channel_of(words[1], c) * reflected[c] * d1 * (bit(words[9], 3) ? geometric : 1);
            const auto shadow = [&](u32 flag) {
                return bit(r[0x1C3], flag) && on(number) ? surface.shadow[c] : 1;
            };
            sums.primary[c] +=
                (channel_of(words[3], c) + channel_of(words[2], c) * facing) * d * sp * shadow(16);
            sums.secondary[c] += (first + second) * highlights * d * sp * shadow(17);
        }
    }

    f32 fresnel() const { return on(19) && (config >= 5 || config % 2 == 1) ? lookup(3, 12) : 1; }

private:
    bool on(u32 off_bit) const { return !bit(r[0x1C4], off_bit); }
    f32 fold(f32 x) const { return bit(words[9], 1) ? std::abs(x) : at_least(x, 0); }

    f32 attenuation() const {
        if (!on(24 + number)) return 1;
        const f32 x = std::sqrt(dot(to_light, to_light)) * lighting_f20_to_f32(words[11]) +
                      lighting_f20_to_f32(words[10]);
        return curve(gpu.lighting_luts.tables[16 + number], clamp(x));
    }

    f32 input(u32 select) const {
        const auto spot = [](u32 value) { return sign_extend(value, 13) / 2047.0f; };
        const Vec3 &normal = surface.normal, half = unit(half_sum);
        switch (select) {
        case 0: return dot(normal, half);
        case 1: return dot(surface.unit_view, half);
        case 2: return dot(normal, surface.unit_view);
        case 3: return dot(direction, normal);
        case 4: return dot(direction, {spot(words[6]), spot(words[6] >> 16), spot(words[7])});
        // Taking away the part along the normal leaves the half vector's projection onto the
        // surface, which is then measured against the tangent.
        case 5: return config == 8 ? dot(add(half, normal, -dot(normal, half)), surface.tangent) : 0;
        default: return 0;
        }
    }

    f32 lookup(u32 table, u32 field) const {
        const f32 x = input(bits(r[0x1D1], field, 3));
        const f32 scale = std::array<f32, 8>{1, 2, 4, 8, 0, 0, 0.25f, 0.5f}[bits(r[0x1D2], field, 3)];
        if (!bit(r[0x1D0], field + 1)) return curve(gpu.lighting_luts.tables[table], fold(x)) * scale;
        // For signed input, x * 128 picks one of 256 entries, with negatives wrapped into the
        // upper half: -0.5 gives m = -64, entry 192. At x = 1, m stops at 127 and the entry's
        // whole difference is added.
        const f32 m = clamp(std::floor(x * 128), -128, 127);
        const LutEntry entry = gpu.lighting_luts.tables[table][static_cast<u8>(static_cast<i32>(m))];
        return (entry.value + (x * 128 - m) * entry.difference) * scale;
    }

    const Gpu& gpu;
    const Registers& r;
    const u32* words;
    u32 number, config;
    const Surface& surface;
    Vec3 to_light, direction, half_sum;
};

} // namespace

Lighting light(const Gpu& gpu, Vec4 quaternion, Vec3 view, const TextureColors& textures) {
    const Registers& r = gpu.registers;
    const Surface surface = surface_of(r[0x1C3], quaternion, view, textures);
    Lighting sums{opaque_black, opaque_black};
    // The register holds the number of lights less one, so at least one light is computed.
    const u32 last = bits(r[0x1C2], 0, 3);
    for (u32 slot = 0; slot <= last; ++slot) {
        const Light source(gpu, bits(r[0x1D9], 4 * slot, 3), surface);
        source.add_to(sums);
        if (slot != last) continue;
        const f32 alpha = source.fresnel() * (bit(r[0x1C3], 19) ? surface.shadow[3] : 1);
        if (bit(r[0x1C3], 2)) sums.primary[3] = alpha;
        if (bit(r[0x1C3], 3)) sums.secondary[3] = alpha;
    }
    for (int c = 0; c < 4; ++c) {
        // The global term is added once here, outside the loop, so that it doesn't grow with the
        // number of lights.
        sums.primary[c] = to_byte(sums.primary[c] + (c < 3 ? channel_of(r[0x1C0], c) : 0)) / 255.0f;
        sums.secondary[c] = to_byte(sums.secondary[c]) / 255.0f;
    }
    return sums;
}

} // namespace plain
