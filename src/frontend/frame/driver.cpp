/*
 * Runs one pass of the main loop: housekeeping, then a frame from the hooks or the console, or a
 * standstill, then presentation and sleep. The order matters for timing: schedule_next_frame moves
 * the frame clock on after the title's work, its verdict on lateness steers the presentation, and
 * the final sleep waits for the clock it moved. What must last from one pass to the next lives in
 * the App, mainly in its pacing, held input and hook display.
 */
#include "frontend/frame/driver.h"

#include "base/log/log.h"
#include "base/sat.h"
#include "core/diagnostics.h"
#include "frontend/app.h"
#include "frontend/attention.h"
#include "frontend/frame/emulate.h"
#include "frontend/frame/housekeeping.h"
#include "frontend/input/keyboard_pad.h"
#include "frontend/states/hand_off.h"
#include "frontend/ui/pass.h"

namespace frontend {

namespace {

constexpr base::Log logger{"morvek"};
constexpr base::Log rate_logger{"morvek::fps"};

void update_fast_forward(App& app, bool runs) {
    const bool fast = runs && (app.held.turbo_key ||
                               holds_fast_forward(app.gamepads.connected(), app.gamepads.pad_bindings));
    const bool was_fast = std::exchange(app.pacing.turbo_active, fast);
    if (fast && app.audio) audio_reset(*app.audio);
    if (was_fast && !fast) {
        if (app.audio) audio_clear(*app.audio);
        // The schedule may have fallen behind during fast-forward. Left so, up to 200 ms, about
        // twelve frames, would be caught up in a burst.
        app.pacing.frame_clock = app.clock.now();
    }
}

void stand_still(App& app) {
    // Otherwise presses from before the standstill would reach the title when it runs again.
    app.held.lasting_presses = app.held.title_presses = {};
    if (app.game) {
        // Time in which the title stands is no part of its frame rate.
        app.game->fps_frames = 0;
        app.game->fps_since = app.clock.now();
    }
    if (!app.audio) return;
    app.hook_display.frame_shown = false;
    audio_reset(*app.audio);
}

bool hooks_supply_frame(App& app, const core::PadInput& input) {
    auto frame = app.hooks->drive_frame(input);
    const bool supplied = frame.has_value();
    if (supplied) {
        show_pictures(app.hook_display, std::move(frame->top), std::move(frame->bottom));
        show_report(app.hook_display, app.ui.notice, std::move(frame->report), app.clock.now());
    }
    // When frames change over between the hooks and the console, sound queued by the other source
    // is cleared. This must happen before the new samples are pushed, or they would go with it.
    const bool source_changed = std::exchange(app.hook_display.frame_shown, supplied) != supplied;
    if (!app.audio) return supplied;

    if (source_changed) audio_clear(*app.audio);
    if (const auto samples = supplied ? app.hooks->take_audio() : std::nullopt)
        audio_push_samples(*app.audio, *samples);
    return supplied;
}

// Asks whether the hooks' overlay holds the console still for this frame. Six held frames last
// about 100 ms at normal pace; from the sixth on, the sound is reset on each.
bool hooks_hold_frame(App& app, const core::PadInput& input) {
    // The queued sound bridges a shorter hold.
    constexpr u32 frames_until_silence = 6;
    auto report = app.hooks->overlay(input);
    u32& held = app.hook_display.overlay_frames;
    // Adding in 64 bits and saturating keeps a very long hold from wrapping to 0, which would
    // count as a new one.
    held = report ? base::sat<u32>(u64{held} + 1) : 0;
    if (!report) return false;

    if (held >= frames_until_silence && app.audio) audio_reset(*app.audio);
    show_report(app.hook_display, app.ui.notice, std::move(*report), app.clock.now());
    return true;
}

// Chooses who makes this frame: the hooks may supply it, their overlay may hold it, and otherwise
// the console emulates it. A peer's state is loaded before any input is read, and one is captured
// for the peer only after an emulated frame.
void advance_title(App& app) {
    load_state_from_peer(app);
    LastingPresses& presses = app.held.lasting_presses;
    LastingPresses& title_presses = app.held.title_presses;
    // Both hear of the same presses, and each has frames of its own to show them in.
    title_presses.fresh = presses.fresh;
    title_presses.latest = presses.latest;
    const core::PadInput player = player_input(app);
    const core::PadInput input = with_lasting_presses(presses, player);
    if (hooks_supply_frame(app, input)) {
        // The hooks' frame stood in for the console's, so the title's record takes over theirs.
        title_presses = presses;
        return;
    }
    // The console has not run, so the title's presses are put off rather than lost.
    if (hooks_hold_frame(app, input)) return postpone_presses(title_presses, presses);
    // Starts from the player's plain input, not from the hooks' version, so that only the title's
    // own record of presses is added.
    emulate_frame(app, with_lasting_presses(title_presses, player));
    capture_state_for_peer(app);
}

/// False while there is nothing to draw.
bool present_once(App& app) {
    const Instant start = app.clock.now();
    const bool drawn = ui_pass(app);
    // A pass that drew nothing would distort the averages and the count of shown frames.
    if (drawn) note_presentation(app.pacing, start, app.clock.now());
    return drawn;
}

void present(App& app, bool runs, bool late) {
    const bool blocking = app.window.presenter && is_blocking(*app.window.presenter);
    const bool slow = app.window.presenter && holds_up_title(*app.window.presenter);
    // Called in every pass, since it also counts how many presentations in a row were left out.
    if (skips_presentation(app.pacing, app.clock.now(), runs && late && slow)) return;
    const bool has_time = runs && app.game && !app.pacing.turbo_active && !blocking && !late;
    const Instant ready_at = app.clock.now();
    // The steady time may already have passed, and then the picture is shown at once.
    // Fast-forward, a blocking presenter, a late frame or a standing title never wait here.
    const Instant shown_at = has_time ? std::max(time_to_show(app.pacing, ready_at), ready_at) : ready_at;
    if (shown_at > ready_at) app.clock.sleep_until(shown_at);
    // The pass gets the whole App and may end the game, which is why app.game is tested again
    // below although has_time implied it.
    const bool drawn = present_once(app);

    // That was the picture in between; the title's own follows half a frame later.
    if (!has_time || !app.game || !doubles_frame_rate(*app.game->system)) return;
    // Counted from when the first picture was due, not from when its drawing ended, so drawing
    // time does not widen the gap.
    if (drawn) wait_for_half_frame(app.pacing, app.clock, shown_at);
    // Must come before the second pass, which would otherwise show the picture in between again.
    end_inbetween(*app.game->system);
    present_once(app);
}

std::string take_times(TimeTally& tally) {
    using Milliseconds = std::chrono::duration<f64, std::milli>;
    // Emptying the tally makes each report cover only the time since the last. An empty one gives
    // 0.0, as the count is raised to 1 for the division.
    const TimeTally taken = std::exchange(tally, {});
    return fmt::format("{:.1f} ms, at most {:.1f}",
                       Milliseconds(taken.sum).count() / std::max(taken.count, 1u),
                       Milliseconds(taken.longest).count());
}

std::string window_title(const App& app) {
    if (!app.game) return "Morvek";
    return fmt::format("Morvek - {} - {}", app.game->title, thread_stats(*app.game->system));
}

void report_rates(App& app, bool runs) {
    Pacing& pacing = app.pacing;
    const auto shown = take_rate(pacing.shown_frames, pacing.shown_since, app.clock.now());
    // take_rate gives nothing until half a second has passed, so the log and the window title
    // change at most twice a second.
    if (!shown) return;
    if (app.game)
        rate_logger.debug("{:.1f} frames emulated and {:.1f} shown a second, emulating took {}, showing {}",
                          app.game->fps, *shown, take_times(pacing.emulation_time),
                          take_times(pacing.present_time));
    if (app.window.presenter) app.window.presenter->window.set_title(window_title(app));
    // The count is taken even while the title stands, so that underruns from a pause are not
    // blamed on the emulation later.
    if (const u64 underruns = app.audio ? audio_take_underruns(*app.audio) : 0; underruns != 0 && runs)
        logger.warn("the sound ran dry {} times, the emulation is falling behind", underruns);
}

} // namespace

void frame_driver(App& app) {
    // After a stall of 300 ms the schedule restarts at now; one of 100 ms is kept and caught up by
    // not sleeping.
    limit_lag(app.pacing, app.clock.now());
    do_housekeeping(app);

    const bool runs = attention(app).title_runs;
    update_fast_forward(app, runs);
    if (runs)
        advance_title(app);
    else
        stand_still(app);

    const bool late = schedule_next_frame(app.pacing, app.clock.now());
    present(app, runs, late);
    report_rates(app, runs);
    if (app.clock.now() < app.pacing.frame_clock) app.clock.sleep_until(app.pacing.frame_clock);
}

} // namespace frontend
