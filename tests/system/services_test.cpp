/*
 * Runs two test titles from start to end and compares what they print with the expected text. The
 * first is fed input from a file, one entry before each frame, until it opens the keyboard, and
 * goes on once that is answered. The second runs in the front end, which has to follow it through
 * a restart and out to another program.
 */
#include <doctest/doctest.h>

#include <sstream>

#include "base/files.h"
#include "frontend/boot/notices.h"
#include "support/playing.h"
#include "support/sandbox.h"
#include "support/titles.h"

using namespace core;

namespace {

/// One input for each frame.
std::vector<PadInput> read_pad_file(std::string_view name) {
    const std::string text = *base::read_text_file(source_file(name));
    std::vector<PadInput> frames;
    // A line has a count, the buttons in hexadecimal and seven more fields: "3 10 0 0 0 0 0 0 0"
    // gives three frames with buttons 16. A line that ends early leaves the remaining fields at
    // their defaults, and an empty one adds no frame.
    for (const auto line : base::split_lines(text)) {
        if (line.starts_with('#')) continue;
        size_t count = 0;
        PadInput pad;
        std::istringstream(std::string(line)) >> count >> std::hex >> pad.buttons >> std::dec >>
            pad.circle_x >> pad.circle_y >> pad.touching >> pad.touch_x >> pad.touch_y >> pad.tilt_x >>
            pad.tilt_y;
        frames.insert(frames.end(), count, pad);
    }
    return frames;
}

std::string lines_of_guest(const LogCapture& log) {
    constexpr std::string_view mark = "[guest] ";
    std::string text;
    // Messages are joined with nothing between them, so line ends have to come from the messages.
    for (const std::string& message : log.messages())
        if (message.starts_with(mark)) text += message.substr(mark.size());
    return text;
}

} // namespace

TEST_CASE("a title greets the applets, reads its input and asks for a name") {
    const auto system = boot_title("services", {.nickname = "Zoë"});
    for (const PadInput& input : read_pad_file("titles/services/pad.txt")) {
        system->hid.input = input;
        REQUIRE(run_frame(*system) == StepOutcome::running);
    }

    REQUIRE(system->apt.keyboard);
    const KeyboardRequest request = system->apt.keyboard->request;
    CHECK(request.hint == "Your name");
    CHECK(request.text == "Nobody");
    CHECK(request.buttons == std::vector<std::string>{"Cancel", "Done"});
    CHECK(request.valid == ValidInput::NotEmpty);

    // The first letter takes three bytes in UTF-8 and one unit in UTF-16, so a mix-up of bytes and
    // letters would show in the printed text.
    keyboard_applet_answer(*system, "あlexandrina", 1);
    CHECK(run_frames(*system, 2) == StepOutcome::exited);
    CHECK(printed_text(*system) == expected_text("services"));
    CHECK(system->ipc.unhandled_commands.empty());
}

TEST_CASE_FIXTURE(Playing,
                  "a large title is never kept waiting, restarts itself and leaves for the settings") {
    app.data_dir = folder.path;
    boot("paperwork");
    // The title ends the loop by leaving, and 600 frames is only the limit. No system is left to
    // ask by then, which is why the text comes from the log.
    for (int frame = 0; frame < 600 && app.game; ++frame) run_frames(1);
    CHECK(lines_of_guest(log) == expected_text("paperwork"));
    CHECK_FALSE(app.game);
    CHECK(app.ui.message == std::string(frontend::other_program_notice));
}
