/*
 * Loads a state that a peer sent into the running system, or captures one to send. Both ways
 * prefer raw parts and turn to a save-state file only when there are none to take or the hooks
 * refuse them. Saving, loading and sending hold up the frame, so both ways end by restarting the
 * frame clock.
 */
#include "frontend/states/hand_off.h"

#include "base/log/logger.h"
#include "base/text.h"
#include "core/state/save_state.h"
#include "frontend/app.h"
#include "frontend/boot/last_save.h"

namespace frontend {

namespace {

template <class... Args> void report(fmt::format_string<Args...> text, Args&&... args) {
    base::print_error(fmt::format(text, std::forward<Args>(args)...));
}

std::string time_since(const App& app, Instant start) {
    return base::duration_text(app.clock.now() - start);
}

// Needs a running title, since app.game is used without a check. finish_save goes along as a
// callback, so the loader picks the moment for it.
bool load_raw_parts(App& app, const core::RawPartsState& state) {
    const Instant start = app.clock.now();
    const auto loaded = load_raw_parts_state(*app.game->system, state, [&] { finish_save(app); });
    if (loaded)
        report("coop: loaded synced raw-parts state in {}", time_since(app, start));
    else
        report("coop: failed to load synced raw-parts state: {}", loaded.error());
    return loaded.ok();
}

// The size in the report is rounded down: 1,500,000 bytes show as 1464 KB.
bool load_file(App& app, std::span<const u8> file) {
    const Instant start = app.clock.now();
    const auto loaded = load_state(*app.game->system, file, [&] { finish_save(app); });
    if (loaded)
        report("coop: loaded synced save-state ({} KB) in {}", file.size() / 1024, time_since(app, start));
    else
        report("coop: failed to load synced save-state: {}", loaded.error());
    return loaded.ok();
}

// A failed load leaves the queued sound alone, but the frame clock restarts either way, as the
// attempt took time too.
void after_load(App& app, bool loaded) {
    if (!loaded) app.hooks->state_load_failed();
    if (loaded && app.audio) audio_clear(*app.audio);
    app.pacing.frame_clock = app.clock.now();
}

/// Takes the state by value: if the hooks do not take it, its memory is free again before a file of the same
/// size is made.
bool offer(AppHooks& hooks, std::optional<core::RawPartsState> state) {
    return hooks.offer_raw_state(state);
}

} // namespace

void load_state_from_peer(App& app) {
    if (const auto state = app.hooks->take_raw_state())
        after_load(app, load_raw_parts(app, *state));
    else if (const auto file = app.hooks->take_state_bytes())
        after_load(app, load_file(app, *file));
}

void capture_state_for_peer(App& app) {
    AppHooks& hooks = *app.hooks;
    // The hooks are asked first because asking uses up the request. With the two tests swapped, a
    // request would outlive the title it was made for.
    if (!hooks.should_capture_state() || !app.game) return;
    core::System& system = *app.game->system;

    const Instant start = app.clock.now();
    if (auto state = capture_raw_parts_state(system, hooks.capture_request())) {
        report("coop: captured zero-copy raw-parts state in {}", time_since(app, start));
        // The raw parts are moved away by the offer, so after a refusal the file is made from the
        // system afresh.
        if (!offer(hooks, std::move(*state))) {
            if (auto file = save_state(system, core::StateRegions::raw))
                hooks.send_state_bytes(std::move(*file));
        }
    } else {
        report("coop: failed to capture save-state: {}", state.error());
        // The peer must not be left waiting.
        if (!offer(hooks, std::nullopt)) hooks.send_state_bytes({});
    }
    // Reached whether or not the capture worked.
    if (app.audio) audio_clear(*app.audio);
    app.pacing.frame_clock = app.clock.now();
}

} // namespace frontend
