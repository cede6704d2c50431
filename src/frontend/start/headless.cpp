/*
 * Runs a title frame by frame with empty input, as fast as the computer allows, and prints what
 * came of it. run_headless starts the game, run_frames counts and times the frames, and the
 * screenshots and the report then read the state in which the system was left. A failed start or
 * restart goes back to the caller in place of a report.
 */
#include "frontend/start/headless.h"

#include "base/console.h"
#include "base/environment.h"
#include "base/files.h"
#include "base/log/log.h"
#include "base/text.h"
#include "core/diagnostics.h"
#include "core/run_loop.h"
#include "core/screens.h"
#include "frontend/boot/boot.h"
#include "frontend/boot/last_save.h"

namespace frontend {

namespace {

constexpr base::Log logger{"morvek"};

struct Run {
    core::StepOutcome outcome = core::StepOutcome::running;
    u64 frames = 0;
    Duration elapsed{};
};

core::StepOutcome run_next_frame(RunningGame& game) {
    begin_frame(game, next_input(game, {}));
    return run_frame(*game.system);
}

/// Goes on through the restarts of a title that resets itself.
base::Result<Run> run_frames(App& app, u64 most) {
    Run run;
    const Instant start = app.clock.now();
    // The frame that ends the run is counted as well, and so is one that leads to a restart. With
    // a limit of 0 nothing runs and the outcome stays running.
    for (; run.frames < most && run.outcome == core::StepOutcome::running; ++run.frames) {
        run.outcome = run_next_frame(*app.game);
        if (!wants_restart(*app.game->system)) continue;
        TRY(reset_game(app));
        // The frame before the restart may have given another outcome, which would end the loop.
        run.outcome = core::StepOutcome::running;
    }
    run.elapsed = app.clock.now() - start;
    return run;
}

void save_as_ppm(const gpu::ScreenImage& image, const std::string& file) {
    const auto* picture = std::get_if<gpu::CpuPicture>(&image.content);
    // Only a picture in main memory with four bytes a pixel can be saved; others are skipped
    // without a word. The product is taken in 64 bits, so large sizes don't wrap.
    if (!picture || !picture->rgba || picture->rgba->size() != u64{image.width} * image.height * 4) return;

    std::string ppm = fmt::format("P6\n{} {}\n255\n", image.width, image.height);
    // P6 has three bytes a pixel, so the fourth is dropped. The size check above makes steps of 4
    // land exactly on the end.
    for (auto pixel = picture->rgba->begin(); pixel != picture->rgba->end(); pixel += 4)
        ppm.append(pixel, pixel + 3);
    if (const auto written = base::write_file(base::text_to_path(file), ppm); !written)
        logger.warn("could not write {}, {}", file, written.error());
}

void save_screenshots(core::System& system, std::string_view prefix) {
    save_as_ppm(screen_image(system, core::Screen::top), fmt::format("{}_top.ppm", prefix));
    save_as_ppm(screen_image(system, core::Screen::bottom), fmt::format("{}_bottom.ppm", prefix));
}

std::string_view outcome_name(core::StepOutcome outcome) {
    // The outcome's value is the index, so the names must keep the order of the enumerators, and a
    // new enumerator needs a name here.
    constexpr std::string_view names[] = {"Completed", "Exited", "Faulted"};
    return names[static_cast<size_t>(outcome)];
}

std::string report(const core::System& system, const Run& run) {
    constexpr size_t hot_spot_count = 10;
    const f64 microseconds = std::chrono::duration<f64, std::micro>(run.elapsed).count();
    // Cycles per microsecond are millions per second: 500,000,000 cycles in 2 seconds give 250. A
    // run without measurable time gives 0 instead of a division by zero.
    const f64 mips = microseconds > 0 ? static_cast<f64>(elapsed_cycles(system)) / microseconds : 0;

    std::string text = fmt::format("{} after {} frames in {}\n", outcome_name(run.outcome), run.frames,
                                   base::duration_text(run.elapsed, 2));
    text += fmt::format("{:.1f} MIPS, {}\n", mips, thread_stats(system));
    if (const auto errors = fatal_errors(system); !errors.empty())
        text += fmt::format("fatal errors: {}\n", fmt::join(errors, "; "));
    for (const core::HotSpot& spot : hot_spots(system, hot_spot_count))
        text += fmt::format("  hot {:<8} 0x{:08x} {}\n", spot.thread, spot.pc, spot.samples);
    return text;
}

} // namespace

base::Result<void> run_headless(App& app, u64 frames) {
    TRY(start_initial_game(app));
    if (!app.game) return {};

    const auto run = run_frames(app, frames);
    TRY(run);
    core::System& system = *app.game->system;
    if (const auto prefix = base::environment_variable("YRB_COOP_SCREENSHOT"))
        save_screenshots(system, *prefix);
    base::print_text(stdout, report(system, *run));
    // After a headless run that went well, end_soon returns at once and close_window is not
    // called, so the save must be finished here.
    finish_save(app);
    return {};
}

} // namespace frontend
