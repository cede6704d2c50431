/*
 * Turns a recompile job's state into a fraction and a line of text, draws them as a bar, and asks
 * before a compiler is downloaded. The prompt works on the requests held in the UI state: agreeing
 * moves them into a command, and declining or Escape drops them.
 */
#include "frontend/ui/windows/recompile.h"

#include "frontend/ui/windows/windows.h"

namespace frontend {

namespace {

// Finding the code stands at 0.05, compiling runs from there to 0.95, and installing stays at
// 0.95. With 45 of 90 files done the bar is at 0.05 + 0.9 * 45 / 90 = 0.5. The multiplication
// comes first, which makes the division one of floats: dividing the two counts first would give 0
// until the last file. A total of 0 is divided as 1. A download has its own run from 0 to 1, so
// the bar falls back when the next stage begins.
JobProgress stage_of(const JobState& state) {
    // Compiling is nearly all of the time.
    constexpr f32 before_compiling = 0.05f, compiling = 0.9f;
    return std::visit(
        overloaded{
            [](job::Downloading download) -> JobProgress {
                return {download.fraction,
                        fmt::format("downloading the compiler, {:.0f}%", download.fraction * 100)};
            },
            [&](job::FindingCode) -> JobProgress {
                return {before_compiling, "finding the code"};
            },
            [&](job::Compiling files) -> JobProgress {
                return {before_compiling + compiling * files.done / std::max<u64>(files.total, 1),
                        files.one_takes_long
                            ? fmt::format("{} of {}, one takes long", files.done, files.total)
                            : fmt::format("compiling {} of {}", files.done, files.total)};
            },
            [&](job::Installing) -> JobProgress {
                return {before_compiling + compiling, "installing"};
            },
            [](job::Done) -> JobProgress {
                return {1, "done"};
            },
            [](const job::Failed& failure) -> JobProgress {
                return {1, fmt::format("failed, {}", failure.message)};
            },
        },
        state);
}

void recompile_prompt_buttons(UiFrame& frame) {
    auto& requests = frame.ui.recompile_prompt;
    const auto agree = [&] {
        // Reads the optional, so it must hold a value when the button is clicked. Moving out of it
        // leaves it set, and the reset is what empties it.
        frame.commands.push_back(ui_command::RecompileWithDownload{std::move(*requests)});
        requests.reset();
    };
    gui::toolbar(
        std::array{gui::button_tool("Download it and recompile", agree, {.emphasis = gui::Emphasis::accent}),
                   gui::button_tool("Not now", [&] { requests.reset(); })});
}

} // namespace

JobProgress progress_of(const RecompileJob& job, Instant now) {
    const JobProgress stage = stage_of(read_job_status(job));
    // 125 seconds read as "2:05". The minutes are not split into hours, so 3700 seconds read as
    // "61:40".
    const u64 seconds = job_elapsed(job, now);
    return {std::clamp(stage.fraction, 0.0f, 1.0f),
            fmt::format("{}, {}:{:02}", stage.text, seconds / 60, seconds % 60)};
}

void compile_progress_text(const RecompileJob& job, Instant now, f32 width) {
    const JobProgress progress = progress_of(job, now);
    gui::progress_bar(progress.fraction, progress.text, width);
}

void show_recompile_prompt(UiFrame& frame) {
    gui::window({.name = "Recompile"}, [&] {
        gui::text(
            "Recompiling needs a C compiler, and Morvek didn't find one on this computer. It can "
            "download Zig, a compiler that needs no installing, into its own folder, 100 MB to download "
            "and around 400 MB once unpacked.");
        gui::gap(6);
        recompile_prompt_buttons(frame);
        // Counts as "Not now". After a button has already emptied the optional in the same frame,
        // another reset changes nothing.
        if (gui::closed_by_escape()) frame.ui.recompile_prompt.reset();
    });
}

} // namespace frontend
