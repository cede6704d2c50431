#include "frontend/boot/last_save.h"

#include "core/run_loop.h"
#include "frontend/app.h"

namespace frontend {

void finish_save(App& app) {
    using namespace std::chrono_literals;
    constexpr Duration patience = 1s;
    if (!app.game || !is_saving(*app.game->system)) return;
    if (app.audio) audio_clear(*app.audio);

    core::System& system = *app.game->system;
    const Instant enough = app.clock.now() + patience;
    u32 frames = 0;
    for (; is_saving(system) && app.clock.now() < enough; ++frames) {
        set_input(system, {});
        if (run_frame(system) != core::StepOutcome::running) return;
        take_samples(system);
    }
    settle_save(system, frames);
}

} // namespace frontend
