#include "frontend/frame/emulate.h"

#include "base/environment.h"
#include "base/log/log.h"
#include "frontend/boot/boot.h"
#include "recompiler/abi/contract.h"

#include "core/system.h"

namespace {

constexpr base::Log logger{"morvek"};

/// Hooks that come with a title know its memory, and would do harm in another's.
bool hooks_apply(const App& app) {
    return !app.linked_title || running_program_id(app.game) == app.linked_title->program_id ||
           base::environment_variable("YRB_COOP_MODE");
}

ScreenImage pixels_on_screen(System& system, Screen screen) {
    const bool inbetween = system.pacing.show_inbetween;
    auto image = hw_screen_image(system, screen, inbetween);
    if (!image && inbetween) image = hw_screen_image(system, screen, false);
    return image ? *image : screen_image(system, screen);
}

PictureView view_of(const ScreenImage& pixels) {
    return {*std::get<CpuPicture>(pixels.content).rgba, pixels.width, pixels.height};
}

void show_frame_to_hooks(App& app, System& system) {
    HookFrameReport report = app.hooks->after_frame(system.memory);
    show_report(app.hook_display, app.ui.toast, std::move(report), app.clock.now());
    if (!app.hooks->wants_screens()) return;
    const ScreenImage top = pixels_on_screen(system, Screen::top);
    const ScreenImage bottom = pixels_on_screen(system, Screen::bottom);
    app.hooks->take_screens(view_of(top), view_of(bottom));
}

void pass_sound_on(App& app, HostSampleBuffer& samples) {
    if (!samples.empty()) app.hooks->on_audio(samples);
    if (app.audio && !app.pacing.turbo_active) audio_push_samples(*app.audio, samples);
    samples.clear();
}

void report_fault(UiState& ui, const System& system) {
    logger.error("the title stopped on a fault");
    const std::string reasons = fmt::to_string(fmt::join(system.diagnostics.fatal_errors, "; "));
    if (!reasons.empty()) logger.error("{}", reasons);
    ui.notice = fmt::format("The game stopped on a fault. {}", reasons);
    ui.fault_report = FaultReport{.message = *ui.notice};
}

} // namespace

void emulate_frame(App& app, PadInput input) {
    const Instant start = app.clock.now();
    RunningGame& game = *app.game;
    System& system = *game.system;
    const bool hooked = hooks_apply(app);

    system.hid.input = hooked ? app.hooks->filter_input(system.memory, input) : input;
    ++game.frame_number;
    const StepOutcome outcome = run_frame(system);
    if (hooked) show_frame_to_hooks(app, system);
    ++game.fps_frames;
    game.fps = take_rate(game.fps_frames, game.fps_since, app.clock.now()).value_or(game.fps);
    pass_sound_on(app, system.dsp.host_samples);

    if (outcome == StepOutcome::exited) logger.info("the title exited");
    if (outcome == StepOutcome::faulted) report_fault(app.ui, system);
    if (outcome != StepOutcome::running) stop_game(app);
    app.pacing.emulation_time.add(start, app.clock.now());
}
