#include "frontend/audio/stretch.h"

#include <algorithm>
#include <cmath>
#include <span>
#include <utility>

#include "base/sat.h"

namespace frontend {

namespace {

constexpr size_t step = TimeStretcher::step;
constexpr size_t segment_length = 2 * step;
/// How far from its place a segment may start.
constexpr size_t search_reach = 128;
/// Candidates whose sums run side by side, in vector registers.
constexpr size_t lanes = 16;
constexpr size_t candidate_room = align_up(2 * search_reach + 1, lanes);

/// A periodic Hann window: its two halves add up to 1.
const std::array<f32, segment_length>& window() {
    static const auto weights = [] {
        std::array<f32, segment_length> made;
        for (size_t i = 0; i < made.size(); ++i)
            made[i] = 0.5f - 0.5f * std::cos(static_cast<f32>(i) * 6.2831855f / segment_length);
        return made;
    }();
    return weights;
}

template <size_t length> std::array<f32, length> mono_from(std::span<const StereoFrame> input, size_t first) {
    std::array<f32, length> mono{};
    for (size_t i = 0; i < std::min(length, input.size() - first); ++i)
        mono[i] = input[first + i].left + input[first + i].right;
    return mono;
}

/// For each of `lanes` successive samples, how much the sound that starts there is like `wanted`.
std::array<f32, lanes> likeness(const std::array<f32, step>& wanted, const f32* samples) {
    std::array<f32, lanes> score{}, energy;
    energy.fill(1e-9f);
    for (size_t k = 0; k < step; ++k) {
        // Four vectors of four: unrolled, the sums stay in registers.
#pragma GCC unroll 4
        for (size_t lane = 0; lane < lanes; ++lane) {
            score[lane] += wanted[k] * samples[k + lane];
            energy[lane] += samples[k + lane] * samples[k + lane];
        }
    }
    for (size_t lane = 0; lane < lanes; ++lane) score[lane] /= std::sqrt(energy[lane]);
    return score;
}

/// The start near `place` that sounds most like `natural`, where the last segment would go on.
size_t best_start(std::span<const StereoFrame> input, size_t place, size_t natural) {
    const size_t first = place - std::min(place, search_reach), last = place + search_reach;
    const auto wanted = mono_from<step>(input, natural);
    const auto offered = mono_from<candidate_room + step>(input, first);
    std::array<f32, candidate_room> scores;
    for (size_t i = 0; i < candidate_room; i += lanes)
        std::ranges::copy(likeness(wanted, &offered[i]), &scores[i]);

    const auto distance = [&](size_t start) { return std::max(start, natural) - std::min(start, natural); };
    size_t best = first;
    for (size_t start = first + 1; start <= last; ++start) {
        const f32 score = scores[start - first], to_beat = scores[best - first];
        if (score > to_beat || (score == to_beat && distance(start) <= distance(best))) best = start;
    }
    return best;
}

void lay_segment(TimeStretcher& stretcher, size_t start, std::vector<StereoFrame>& output) {
    const auto& weights = window();
    const auto faded = [&](size_t k) {
        const StereoFrame frame = stretcher.input[start + k];
        return StereoFrame{frame.left * weights[k], frame.right * weights[k]};
    };
    for (size_t k = 0; k < step; ++k) {
        const StereoFrame head = faded(k), tail = std::exchange(stretcher.tail[k], faded(step + k));
        output.push_back({head.left + tail.left, head.right + tail.right});
    }
    stretcher.previous = start;
}

void drop_used_input(TimeStretcher& stretcher, size_t next_place) {
    if (!stretcher.previous) return;
    const size_t earliest = std::min(next_place, *stretcher.previous);
    if (earliest <= search_reach) return;
    const size_t used = earliest - search_reach;
    stretcher.input.erase(stretcher.input.begin(), stretcher.input.begin() + used);
    stretcher.position -= static_cast<f64>(used);
    *stretcher.previous -= used;
}

} // namespace

void steer_ratio(TimeStretcher& stretcher, size_t queued, size_t usual_level) {
    constexpr f64 easing = 0.2, next_to_nothing = 0.001, least = 0.8, usual_swing = 1024;
    // This much may stay in the queue: what is left after one hitch bridges the next.
    constexpr f64 most_for_hitches = 4096;
    const f64 left = queued, too_much = std::max(usual_level + usual_swing, most_for_hitches);
    // A slow console needs more in the queue than one that only faltered.
    const f64 enough = stretcher.ratio > 1 ? 2048 : usual_level / 2;
    const f64 target = left < enough     ? 2 - left / enough
                       : left > too_much ? std::max(too_much / left, least)
                                         : 1;
    stretcher.ratio += (target - stretcher.ratio) * easing;
    // At exactly 1 there is nothing to search for.
    if (target == 1 && std::abs(stretcher.ratio - 1) < next_to_nothing) stretcher.ratio = 1;
}

void stretch(TimeStretcher& stretcher, std::vector<StereoFrame>& output) {
    while (true) {
        if (stretcher.ratio == 1 && stretcher.previous)
            stretcher.position = static_cast<f64>(*stretcher.previous + step);
        const size_t place = base::sat<size_t>(stretcher.position);
        const size_t natural = stretcher.previous ? *stretcher.previous + step : place;
        if (stretcher.input.size() < std::max(place + search_reach, natural) + segment_length)
            return drop_used_input(stretcher, place);

        lay_segment(stretcher, place == natural ? place : best_start(stretcher.input, place, natural),
                    output);
        stretcher.position += step / stretcher.ratio;
    }
}

} // namespace frontend
