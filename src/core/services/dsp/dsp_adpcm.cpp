/*
 * Turns 4-bit codes into samples, each predicted from the two before it, so the samples of a
 * stream must be decoded in order with one history.
 */
#include "core/services/dsp/dsp_adpcm.h"

#include "base/sat.h"

namespace core {

namespace {

constexpr int fraction_bits = 11;

} // namespace

void decode_adpcm(const u8* frame, u32 first, const AdpcmCoefficients& coefficients, AdpcmHistory& history,
                  std::span<StereoSample> samples) {
    const u32 scale = bits(frame[0], 0, 4), predictor = bits(frame[0], 4, 3);
    const i64 c1 = coefficients[2 * predictor], c2 = coefficients[2 * predictor + 1];
    for (u32 index = first; StereoSample & sample : samples) {
        const i64 nibble = sign_extend(frame[1 + index / 2] >> (index % 2 == 0 ? 4 : 0), 4);
        // Coefficients have 11 fractional bits, so 2048 stands for 1. With both at 0, nibble 0xF
        // at scale 3 gives -8.
        const i64 sum = (nibble << (fraction_bits + scale)) + c1 * history[0] + c2 * history[1];
        // The sound processor adds in 32 bits, which wrap.
        const i16 next = base::sat<i16>(static_cast<i32>(sum + (1 << (fraction_bits - 1))) >> fraction_bits);
        history = {next, history[0]};
        sample = {next, next};
        ++index;
    }
}

} // namespace core
