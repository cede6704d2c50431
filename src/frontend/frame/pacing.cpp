#include "frontend/frame/pacing.h"

#include <algorithm>
#include <utility>

namespace frontend {

using namespace std::chrono_literals;

namespace {

Duration elapsed(Instant from, Instant to) {
    return std::max<Duration>(to - from, 0ns);
}

/// Gives a running average, in which `newest` counts for an eighth.
Duration average_with(Duration before, Duration newest) {
    constexpr int share_of_old = 7;
    return (before * share_of_old + newest) / (share_of_old + 1);
}

/// Whether a presentation would have to wait.
bool is_full(const SlowDisplay& display, Instant now) {
    return now < display.full_at + display.period * (display.taken + 1);
}

/// A presentation that had to wait ended at a refresh of the display. So two such ends in a row are one
/// period apart.
void learn_from(SlowDisplay& display, Duration took, Instant end) {
    constexpr Duration unevenness = 500us;
    if (took > display.shortest + unevenness) {
        const Duration period = end - display.full_at;
        const bool is_slow =
            display.taken == 0 && period > frame_period * 21 / 20 && period < frame_period * 2;
        display = {.full_at = end, .period = is_slow ? period : 0ns, .shortest = display.shortest};
    } else {
        // If it was thought to be full, this may be another display by now.
        if (is_full(display, end)) display.period = {};
        ++display.taken;
    }
    display.shortest = std::min(took, average_with(display.shortest, took));
}

} // namespace

void TimeTally::add(Instant start, Instant end) {
    sum += elapsed(start, end);
    longest = std::max(longest, elapsed(start, end));
    ++count;
}

void limit_lag(Pacing& pacing, Instant now) {
    if (now > pacing.frame_clock + 200ms) pacing.frame_clock = now;
}

bool schedule_next_frame(Pacing& pacing, Instant now) {
    pacing.frame_clock += frame_period;
    if (pacing.turbo_active) pacing.frame_clock = std::min(pacing.frame_clock, now);
    return now > pacing.frame_clock;
}

bool skips_presentation(Pacing& pacing, Instant now, bool would_hold_up_title) {
    constexpr u32 max_in_a_row = 4;
    // Presentations that take less than `cheap` are never left out. The others may take as much of each frame
    // as one of 10 ms in every five frames does.
    constexpr Duration cheap = 3ms, spared = 2ms;
    const bool is_dear =
        pacing.showing_took > std::max<Duration>(cheap, spared * (pacing.skipped_presents + 1));
    // While the title catches up, its pictures come faster than the display shows them. Those that wait there
    // would hold back all later ones, for seconds.
    const bool comes_too_soon = now < pacing.next_present_at + frame_period + frame_period / 2;
    const bool gives_way = is_dear || comes_too_soon || is_full(pacing.display, now);
    const bool skip = (pacing.turbo_active && now < pacing.next_present_at) ||
                      (would_hold_up_title && gives_way && pacing.skipped_presents < max_in_a_row);
    pacing.skipped_presents = skip ? pacing.skipped_presents + 1 : 0;
    return skip;
}

void note_presentation(Pacing& pacing, Instant start, Instant end) {
    pacing.next_present_at = std::max<Instant>(pacing.next_present_at + frame_period, end - frame_period);
    pacing.present_time.add(start, end);
    // A presentation that the computer held up says little about the next.
    const Duration took = std::min(elapsed(start, end), frame_period);
    pacing.showing_took = average_with(pacing.showing_took, took);
    learn_from(pacing.display, took, end);
    ++pacing.shown_frames;
}

Instant time_to_show(Pacing& pacing, Instant now) {
    PictureTimes& pictures = pacing.pictures;
    if (now - pictures.since >= 1s) {
        // After a pause, neither second tells anything about the next.
        pictures.longest_before = now - pictures.since < 2s ? pictures.longest : Duration{};
        pictures.longest = {};
        pictures.since = now;
    }
    const Instant start = pacing.frame_clock - frame_period;
    pictures.longest = std::max(pictures.longest, elapsed(start, now));
    const Instant steady = start + std::max(pictures.longest, pictures.longest_before);
    return std::min({steady, now + frame_period / 2, pacing.frame_clock - pacing.showing_took});
}

void wait_for_half_frame(const Pacing& pacing, const HostClock& clock, Instant first) {
    const Instant target = std::min(first + frame_period / 2, pacing.frame_clock), awake = target - 2ms;
    if (clock.now() < awake) clock.sleep_until(awake);
    clock.spin_until(target);
}

std::optional<f32> take_rate(u32& frames, Instant& since, Instant now) {
    const Duration time = elapsed(since, now);
    if (time < 500ms) return std::nullopt;
    since = now;
    return static_cast<f32>(std::exchange(frames, 0)) / std::chrono::duration<f32>(time).count();
}

} // namespace frontend
