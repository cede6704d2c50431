/*
 * Carries the coefficients of switched-off filters through a state as text: the word "filters",
 * the voice's number and seven coefficients. Saving skips voices whose idle filters are as new,
 * and restoring leaves alone a filter that is on.
 */
#include "core/state/idle_filters.h"

#include <fmt/ranges.h>

#include "base/text.h"

namespace core {

namespace {

constexpr std::string_view entry_name = "filters";

/// Of both of a voice's filters.
using Coefficients = std::array<i32, 7>;

// This order is the format of an entry: the simple filter's b0 becomes word 2 and the last biquad
// coefficient word 8, where restore_idle_filters looks for them.
Coefficients coefficients_of(const SimpleFilter& simple, const BiquadFilter& biquad) {
    return {simple.b0, simple.a1, biquad.b0, biquad.b1, biquad.b2, biquad.a[0], biquad.a[1]};
}

} // namespace

void save_idle_filters(const DspState& dsp, std::vector<SavedCheatValues>& values) {
    const Coefficients at_first = coefficients_of({}, {});
    for (size_t number = 0; number < dsp.voices.size(); ++number) {
        const DspVoice& voice = dsp.voices[number];
        // A filter that is on is replaced by a new one here, so a voice with both filters on
        // equals `at_first` and gets no entry.
        const Coefficients idle =
            coefficients_of(voice.simple_filter.on ? SimpleFilter{} : voice.simple_filter,
                            voice.biquad_filter.on ? BiquadFilter{} : voice.biquad_filter);
        if (idle != at_first)
            values.push_back({.name = fmt::format("{} {} {}", entry_name, number, fmt::join(idle, " "))});
    }
}

void restore_idle_filters(DspState& dsp, const std::vector<SavedCheatValues>& values) {
    for (const SavedCheatValues& entry : values) {
        const auto words = base::split(entry.name, ' ');
        if (words.size() != 2 + std::tuple_size_v<Coefficients> || words[0] != entry_name) continue;
        const auto number = [&](size_t word) { return base::parse_integer<i32>(words[word]).value_or(0); };
        // A negative number turns into a huge index, so the one comparison below refuses it as
        // well.
        const auto index = static_cast<size_t>(number(1));
        if (index >= dsp.voices.size()) continue;
        DspVoice& voice = dsp.voices[index];
        if (!voice.simple_filter.on) voice.simple_filter = {.b0 = number(2), .a1 = number(3)};
        if (!voice.biquad_filter.on)
            voice.biquad_filter = {
                .b0 = number(4), .b1 = number(5), .b2 = number(6), .a = {number(7), number(8)}};
    }
}

} // namespace core
