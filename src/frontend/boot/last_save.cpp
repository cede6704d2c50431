/*
 * Runs a title's frames in a tight loop, without waiting between them, until a save in progress is
 * done or a limit is reached. Samples are taken after each frame and dropped, so the loop is
 * silent.
 */
#include "frontend/boot/last_save.h"

#include "core/run_loop.h"
#include "frontend/app.h"
#include "frontend/attention.h"

namespace frontend {

using namespace std::chrono_literals;

void finish_save(App& app) {
    constexpr Duration patience = 2s;
    if (!app.game || !is_saving(*app.game->system)) return;
    if (app.audio) audio_clear(*app.audio);

    core::System& system = *app.game->system;
    const Instant enough = app.clock.now() + patience;
    while (is_saving(system) && app.clock.now() < enough) {
        // Empty input, so that buttons still held can't start anything new while the title
        // finishes.
        set_input(system, {});
        if (run_frame(system) != core::StepOutcome::running) return;
        take_samples(system);
    }
}

bool finish_short_save(App& app) {
    constexpr Duration patience = 250ms;
    constexpr u32 most_frames = 30;
    core::System& system = *app.game->system;
    // A paused game must stand still, and one that is played with a peer frame by frame cannot run ahead.
    if (!is_saving(system) || !attention(app).title_runs || app.hooks->blocks_state_load()) return true;
    if (app.audio) audio_clear(*app.audio);

    const core::PadInput held = input_of(system);
    const Instant enough = app.clock.now() + patience;
    // Whichever limit comes first ends the loop: 30 frames or 250 ms. Reaching one still counts as
    // success, even if the save goes on.
    for (u32 frame = 0; is_saving(system) && frame < most_frames && app.clock.now() < enough; ++frame) {
        // Unlike `finish_save`, this goes on with the input that was held, as play continues
        // afterwards.
        begin_frame(*app.game, next_input(*app.game, held));
        if (run_frame(system) != core::StepOutcome::running) return false;
        take_samples(system);
    }
    return true;
}

} // namespace frontend
