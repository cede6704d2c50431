// The front end without a computer around it: its time passes only when it sleeps or a test says so, its
// settings go to a folder of their own, and its hooks write down every call.
#pragma once

#include "frontend/app.h"
#include "support/log_capture.h"
#include "support/sandbox.h"

/// Answers with what its fields say.
struct RecordingHooks : frontend::AppHooks {
    /// The calls since the last time, with spaces between them.
    std::string take_calls();

    std::optional<frontend::HookFrame> frame;
    std::optional<frontend::HookFrameReport> holding;
    frontend::HookFrameReport report;
    u32 added_buttons = 0;
    bool takes_screens = false;
    /// What `overlay` was last given.
    core::PadInput overlaid;
    /// Called in the middle of each emulated frame.
    std::function<void()> meanwhile = [] {};

    core::PadInput filter_input(memory::Memory&, const core::PadInput& input) override;
    frontend::HookFrameReport after_frame(memory::Memory&) override;
    bool wants_screens() override;
    void take_screens(frontend::PictureView top, frontend::PictureView bottom) override;
    std::optional<frontend::HookFrame> drive_frame(const core::PadInput&) override;
    std::optional<std::vector<core::StereoSample>> take_audio() override;
    std::optional<frontend::HookFrameReport> overlay(const core::PadInput&) override;
    void on_audio(std::span<const core::StereoSample>) override { note("on_audio"); }
    void on_touch(frontend::TouchPoint point, bool pressed) override;
    void hotkey_f2() override { note("f2"); }
    void hotkey_f3() override { note("f3"); }
    void hotkey_f4() override { note("f4"); }
    void hotkey_f6() override { note("f6"); }
    void hotkey_f12() override { note("f12"); }

private:
    void note(std::string_view call);

    std::string calls;
};

struct Playing {
    Playing();

    /// One of titles/, such as "marks". Throws when it does not boot.
    void boot(std::string_view title);
    /// A window that nobody sees and nothing draws into.
    void open_window(platform::PixelSize size);
    void run_frames(u32 count);
    core::System& system() { return *app.game.value().system; }

    TempFolder folder;
    ScopedVariable appdata{"APPDATA", base::path_to_text(folder.path)};
    ScopedVariable cache{"LOCALAPPDATA", base::path_to_text(folder.path)};
    ScopedVariable video{"SDL_VIDEO_DRIVER", "dummy"};
    LogCapture log;

    frontend::Instant now{};
    /// Each wait, as the time at which it ended.
    std::vector<frontend::Duration> sleeps, spins;
    frontend::App app;
    RecordingHooks& hooks;
};
