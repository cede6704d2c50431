#include "core/services/dsp/dsp_adpcm.h"

#include <algorithm>

#include "base/sat.h"

namespace core {

namespace {

constexpr u32 frame_bytes = 8;
constexpr u32 frame_samples = 14;
constexpr int fraction_bits = 11;

void decode_frame(const u8* frame, const AdpcmCoefficients& coefficients, AdpcmHistory& history,
                  std::span<i16> samples) {
    const u32 scale = bits(frame[0], 0, 4), predictor = bits(frame[0], 4, 3);
    const i64 c1 = coefficients[2 * predictor], c2 = coefficients[2 * predictor + 1];
    for (size_t i = 0; i < samples.size(); ++i) {
        const i64 nibble = sign_extend(frame[1 + i / 2] >> (i % 2 == 0 ? 4 : 0), 4);
        const i64 sum = (nibble << (fraction_bits + scale)) + c1 * history[0] + c2 * history[1];
        // The sound processor adds in 32 bits, which wrap.
        samples[i] = base::sat<i16>(static_cast<i32>(sum + (1 << (fraction_bits - 1))) >> fraction_bits);
        history = {samples[i], history[0]};
    }
}

} // namespace

u64 adpcm_size(u32 sample_count) {
    return align_up(sample_count, frame_samples) / frame_samples * frame_bytes;
}

void decode_adpcm(std::span<const u8> encoded, u32 sample_count, const AdpcmCoefficients& coefficients,
                  AdpcmHistory& history, std::vector<i16>& decoded, std::optional<AdpcmCache>& cache) {
    if (cache && cache->sample_count == sample_count && cache->history_before == history &&
        cache->coefficients == coefficients && std::ranges::equal(cache->encoded, encoded)) {
        history = cache->history_after;
        return;
    }

    const AdpcmHistory history_before = history;
    decoded.resize(sample_count);
    const u8* frame = encoded.data();
    for (std::span<i16> rest = decoded; !rest.empty(); frame += frame_bytes) {
        const size_t count = std::min<size_t>(rest.size(), frame_samples);
        decode_frame(frame, coefficients, history, rest.first(count));
        rest = rest.subspan(count);
    }
    cache = AdpcmCache{{encoded.begin(), encoded.end()}, sample_count, coefficients, history_before, history};
}

} // namespace core
