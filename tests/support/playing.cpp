/*
 * Runs the front end on a clock that stands still until something waits. The two wait functions
 * given to the app move `now` forward and note when each wait ended, while `RecordingHooks` adds
 * the name of each call to one string and answers from its fields. A test boots a title, runs
 * frames, then reads both records.
 */
#include "support/playing.h"

#include "frontend/boot/boot.h"
#include "frontend/frame/driver.h"

using namespace core;
using namespace frontend;

namespace {

// The function keeps references, so both arguments must outlive it. A wait for a time already past
// leaves the clock alone but is still noted.
std::function<void(Instant)> wait_noted_in(std::vector<Duration>& waits, Instant& now) {
    return [&](Instant until) {
        now = std::max(now, until);
        waits.push_back(now.time_since_epoch());
    };
}

RecordingHooks& install_hooks(App& app) {
    app.hooks = std::make_unique<RecordingHooks>();
    return static_cast<RecordingHooks&>(*app.hooks);
}

} // namespace

std::string RecordingHooks::take_calls() {
    return std::exchange(calls, "");
}

void RecordingHooks::note(std::string_view call) {
    calls += fmt::format("{}{}", calls.empty() ? "" : " ", call);
}

PadInput RecordingHooks::filter_input(memory::Memory&, const PadInput& input) {
    note("filter_input");
    PadInput filtered = input;
    filtered.buttons |= added_buttons;
    return filtered;
}

HookFrameReport RecordingHooks::after_frame(memory::Memory&) {
    note("after_frame");
    // Runs before `report` is copied, so it can still change what this very frame answers.
    meanwhile();
    return report;
}

bool RecordingHooks::wants_screens() {
    note("wants_screens");
    return takes_screens;
}

void RecordingHooks::take_screens(PictureView top, PictureView bottom) {
    note(fmt::format("take_screens({},{})", top.rgba.size(), bottom.rgba.size()));
}

std::optional<HookFrame> RecordingHooks::drive_frame(const PadInput&) {
    note("drive_frame");
    return frame;
}

std::optional<std::vector<StereoSample>> RecordingHooks::take_audio() {
    note("take_audio");
    return std::vector<StereoSample>(1000);
}

std::optional<HookFrameReport> RecordingHooks::overlay(const PadInput& input) {
    note("overlay");
    overlaid = input;
    return holding;
}

void RecordingHooks::on_touch(TouchPoint point, bool pressed) {
    note(point.valid ? fmt::format("{}({},{})", pressed ? "touch" : "hover", point.x, point.y) : "outside");
}

// The wait functions refer to `now`, `sleeps` and `spins`, which are declared ahead of `app` and
// so are built before it and destroyed after it. Whatever the app does while it is built is not
// recorded, as the hooks come later.
Playing::Playing()
    : app({}, {.hardware_rasterizer = false},
          {[this] { return now; }, wait_noted_in(sleeps, now), wait_noted_in(spins, now)}),
      hooks(install_hooks(app)) {}

void Playing::boot(std::string_view title) {
    if (const auto started = start_game(app, title_file(fmt::format("{}.cxi", title))); !started)
        throw std::runtime_error(started.error().message);
}

void Playing::open_window(platform::PixelSize size) {
    app.window.event_loop = *platform::EventLoop::create();
    app.window.presenter.emplace(*create_presenter({"test", size}, display::BackendKind::Software));
    app.window.gui.emplace();
}

void Playing::run_frames(u32 count) {
    while (count-- > 0) frame_driver(app);
}
