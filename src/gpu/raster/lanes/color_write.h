// Merges a group of fragments into the colour buffer: blending or a logic operation, then the write mask.
#pragma once

#include "gpu/raster/lanes/pixels.h"

namespace gpu {

namespace {

constexpr u32 alpha_channel = 3;

// One group of fragments during blending, with a vector of values in 0..1 for each channel.
struct BlendInputs {
    const BlendState& blend;
    Colors source, destination;

    Floats factor(BlendFactor factor, u32 channel) const {
        switch (factor) {
        case BlendFactor::zero: return Floats{};
        case BlendFactor::one: return splat(1);
        case BlendFactor::source_color: return source[channel];
        case BlendFactor::one_minus_source_color: return 1.0f - source[channel];
        case BlendFactor::destination_color: return destination[channel];
        case BlendFactor::one_minus_destination_color: return 1.0f - destination[channel];
        case BlendFactor::source_alpha: return source[alpha_channel];
        case BlendFactor::one_minus_source_alpha: return 1.0f - source[alpha_channel];
        case BlendFactor::destination_alpha: return destination[alpha_channel];
        case BlendFactor::one_minus_destination_alpha: return 1.0f - destination[alpha_channel];
        case BlendFactor::constant_color: return splat(blend.constant[channel]);
        case BlendFactor::one_minus_constant_color: return splat(1 - blend.constant[channel]);
        case BlendFactor::constant_alpha: return splat(blend.constant[alpha_channel]);
        case BlendFactor::one_minus_constant_alpha: return splat(1 - blend.constant[alpha_channel]);
        // Colour channels get the smaller of the source alpha and the room left in the
        // destination: alphas 0.8 and 0.5 give 0.5. The alpha channel leaves the switch and gets
        // 1.
        case BlendFactor::source_alpha_saturate:
            if (channel != alpha_channel)
                return min(source[alpha_channel], 1.0f - destination[alpha_channel]);
        }
        return splat(1);
    }

    Floats blended(u32 channel) const {
        const bool is_alpha = channel == alpha_channel;
        const Floats s = source[channel], d = destination[channel];
        const Floats weighted_s = factor(is_alpha ? blend.source_alpha : blend.source_rgb, channel) * s;
        const Floats weighted_d =
            factor(is_alpha ? blend.destination_alpha : blend.destination_rgb, channel) * d;
        // Minimum and maximum compare the plain colours, so the factors have no effect on them.
        switch (is_alpha ? blend.alpha_equation : blend.rgb_equation) {
        case BlendEquation::subtract: return weighted_s - weighted_d;
        case BlendEquation::reverse_subtract: return weighted_d - weighted_s;
        case BlendEquation::minimum: return min(s, d);
        case BlendEquation::maximum: return max(s, d);
        default: return weighted_s + weighted_d;
        }
    }
};

inline Words blend_colors(const BlendState& blend, Words source, Words destination) {
    const BlendInputs inputs{blend, unpack_colors(source), unpack_colors(destination)};
    return pack_bytes(unit_to_byte(inputs.blended(0)), unit_to_byte(inputs.blended(1)),
                      unit_to_byte(inputs.blended(2)), unit_to_byte(inputs.blended(alpha_channel)));
}

// Works on the packed bits, so one operation handles all four channels of each pixel, alpha
// included.
inline Words apply_logic_op(LogicOp operation, Words s, Words d) {
    switch (operation) {
    case LogicOp::clear: return Words{};
    case LogicOp::bit_and: return s & d;
    case LogicOp::and_reverse: return s & ~d;
    case LogicOp::set: return ~Words{};
    case LogicOp::copy_inverted: return ~s;
    case LogicOp::no_op: return d;
    case LogicOp::invert: return ~d;
    case LogicOp::nand: return ~(s & d);
    case LogicOp::bit_or: return s | d;
    case LogicOp::nor: return ~(s | d);
    case LogicOp::bit_xor: return s ^ d;
    case LogicOp::equivalence: return ~(s ^ d);
    case LogicOp::and_inverted: return ~s & d;
    case LogicOp::or_reverse: return s | ~d;
    case LogicOp::or_inverted: return ~s | d;
    // Also taken when the logic operation is off, so that a draw with only a write mask passes its
    // source through unchanged.
    default: return s;
    }
}

// Decides once for a draw which work its pixels need, then merges one group per call. It holds a
// reference to the job's colour state, which must outlive it.
class ColorWriter {
public:
    explicit ColorWriter(const RasterJob& job) : buffer(job.state.color), pixels(job.color) {
        // Channel 0 is the lowest byte of a packed colour. Writing only red and alpha gives
        // 0xFF0000FF.
        for (u32 channel = 0; channel < buffer.write_mask.size(); ++channel)
            written_bits |= buffer.write_mask[channel] ? 0xFFu << 8 * channel : 0;
        blends = buffer.blend && !only_copies(*buffer.blend);
        // The old colour has to be decoded only if blending, a logic operation or a masked channel
        // depends on it. An opaque draw that writes all channels skips that.
        needs_destination = blends || buffer.logic != LogicOp::off || written_bits != ~0u;
    }

    void write_colour(u32 pixel, Words colors, Mask alive) const {
        // Needed even for opaque draws: the store covers the whole group, and lanes that are not
        // alive must get back what they held. No other thread may write the same group between
        // this load and the store.
        const Words stored = load_pixels(pixels, pixel);
        if (needs_destination) {
            const Words destination = decode_pixels(buffer.format, stored);
            // Blending takes precedence: while it is active, the logic operation is not applied.
            const Words merged = blends ? blend_colors(*buffer.blend, colors, destination)
                                        : apply_logic_op(buffer.logic, colors, destination);
            // The mask comes after the merge, so channels that are not written keep the
            // destination's bits whatever the blending gave.
            colors = (merged & written_bits) | (destination & ~written_bits);
        }
        // Dead lanes take the stored pixels as they were loaded, without a trip through decoding
        // and encoding.
        store_pixels(pixels, pixel, alive ? encode_pixels(buffer.format, colors) : stored);
    }

private:
    /// Whether blending only copies the source, which is how titles usually draw opaque things. It can then
    /// be left out: every byte survives the way to 0..1 and back.
    static bool only_copies(const BlendState& blend) {
        // Judged by the settings alone. A source factor of source alpha still blends, even if
        // every fragment turns out to be opaque.
        return blend.rgb_equation == BlendEquation::add && blend.alpha_equation == BlendEquation::add &&
               blend.source_rgb == BlendFactor::one && blend.source_alpha == BlendFactor::one &&
               blend.destination_rgb == BlendFactor::zero && blend.destination_alpha == BlendFactor::zero;
    }

    const ColorBufferState& buffer;
    PixelStore pixels;
    u32 written_bits = 0;
    bool blends, needs_destination;
};

} // namespace

} // namespace gpu
