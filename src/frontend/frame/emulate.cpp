/*
 * Carries one frame through the console: the input passes the hooks, the system runs, and then
 * messages, screens and sound go out to the player and the hooks. Whether the hooks apply is
 * decided once, before the frame, so that filtering the input and seeing the result go together.
 * An exit, fault or restart is handled after all that still needs the running system.
 */
#include "frontend/frame/emulate.h"

#include "base/environment.h"
#include "base/file_map.h"
#include "base/log/log.h"
#include "core/run_loop.h"
#include "core/screens.h"
#include "frontend/boot/boot.h"
#include "frontend/boot/notices.h"
#include "frontend/ui/problem_report.h"
#include "recompiler/abi/contract.h"

namespace frontend {

namespace {

constexpr base::Log logger{"morvek"};

/// Hooks that come with a title know its memory, and would do harm in another's.
bool hooks_apply(const App& app) {
    // The first test also guards the access to linked_title. The environment variable lets the
    // hooks run with any program.
    return !app.linked_title || running_program_id(app.game) == app.linked_title->program_id ||
           base::environment_variable("YRB_COOP_MODE");
}

// Tries the hardware image of the picture in between, then the ordinary hardware image, and falls
// back on screen_image when there is neither.
gpu::ScreenImage pixels_on_screen(core::System& system, core::Screen screen) {
    const bool inbetween = shows_inbetween(system);
    auto image = hw_screen_image(system, screen, inbetween);
    if (!image && inbetween) image = hw_screen_image(system, screen, false);
    return image ? *image : screen_image(system, screen);
}

// The image must hold a CpuPicture, since std::get throws on any other content.
PictureView view_of(const gpu::ScreenImage& pixels) {
    return {*std::get<gpu::CpuPicture>(pixels.content).rgba, pixels.width, pixels.height};
}

void show_frame_to_hooks(App& app, core::System& system) {
    HookFrameReport report = app.hooks->after_frame(guest_memory(system));
    show_report(app.hook_display, app.ui.notice, std::move(report), app.clock.now());
    // The report above is shown in any case; the screens are fetched only for hooks that want
    // them.
    if (!app.hooks->wants_screens()) return;
    const gpu::ScreenImage top = pixels_on_screen(system, core::Screen::top);
    const gpu::ScreenImage bottom = pixels_on_screen(system, core::Screen::bottom);
    app.hooks->take_screens(view_of(top), view_of(bottom));
}

// The hooks hear the sound during fast-forward too, while the player's output gets none.
void pass_sound_on(App& app, const core::HostSampleBuffer& samples) {
    if (!samples.empty()) app.hooks->on_audio(samples);
    if (app.audio && !app.pacing.turbo_active) audio_push_samples(*app.audio, samples);
}

void report_fault(UiState& ui, const RunningGame& game) {
    logger.error("the title stopped on a fault");
    const std::string reasons = fmt::to_string(fmt::join(fatal_errors(*game.system), "; "));
    if (!reasons.empty()) logger.error("{}", reasons);
    ui.add_message(fmt::format("The game stopped on a fault. {}", reasons));
    // Relies on add_message having just set ui.message, and on the system still existing: end_game
    // stops the game only after this report is made.
    ui.fault_report = FaultReport{*ui.message, problem_report(game.title, *game.system)};
}

// A fault takes precedence over a restart the title asked for. The restart returns early, because
// stop_game would end the game that reset_game has just started.
void end_game(App& app, core::StepOutcome outcome) {
    const core::System& system = *app.game->system;
    if (outcome == core::StepOutcome::faulted) {
        report_fault(app.ui, *app.game);
    } else if (wants_restart(system)) {
        logger.info("the title restarts itself");
        if (const auto started = reset_game(app); !started) app.ui.message = started.error().message;
        return;
    } else {
        logger.info("the title exited");
        if (wants_other_program(system)) app.ui.message = other_program_notice;
    }
    stop_game(app);
}

} // namespace

void emulate_frame(App& app, core::PadInput input) {
    const Instant start = app.clock.now();
    RunningGame& game = *app.game;
    core::System& system = *game.system;
    const bool hooked = hooks_apply(app);

    // The hooks filter what next_input returns, so they have the last word on what the console
    // sees.
    input = next_input(game, input);
    begin_frame(game, hooked ? app.hooks->filter_input(guest_memory(system), input) : input);
    // Compared with the state after the frame, so the notice appears when the renderer is lost and
    // not on every frame after.
    const bool lacked_renderer = lacks_renderer(system);
    const core::StepOutcome outcome = run_frame(system);
    trace_memory(app.memory_trace, guest_memory(system), game.frame_number);
    if (!lacked_renderer && lacks_renderer(system)) app.ui.message = lost_renderer_notice;
    // The lost page is taken on every frame, but image_loss_told lets only the first loss in a
    // game reach the player.
    if (base::take_lost_page() && !std::exchange(game.image_loss_told, true))
        app.ui.message = lost_image_notice;
    for (const std::string& message : take_player_messages(system)) app.ui.add_message(message);
    if (hooked) show_frame_to_hooks(app, system);
    ++game.fps_frames;
    // Between measurements the old rate stays. 30 frames in 0.5 seconds give 60.
    game.fps = take_rate(game.fps_frames, game.fps_since, app.clock.now()).value_or(game.fps);
    pass_sound_on(app, take_samples(system));

    // This may destroy the game, so the references game and system must not be used after it.
    if (outcome != core::StepOutcome::running) end_game(app, outcome);
    app.pacing.emulation_time.add(start, app.clock.now());
}

} // namespace frontend
