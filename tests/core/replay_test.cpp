/*
 * Pad input goes through a text recording here and comes back. The recorder takes one input for
 * each frame and writes a line when it differs from the one before, after a first line with the
 * clock. The parser gives a replay, which is asked by frame number and holds each line's input
 * until the next line. Text that doesn't parse gives an error that quotes the line.
 */
#include <doctest/doctest.h>

#include <cmath>

#include "core/replay/recorder.h"
#include "core/replay/replay.h"
#include "support/sandbox.h"

using namespace core;

TEST_CASE("a recording has a line for each change, and gives the same input back") {
    const PadInput moved{0x4001, 0.1f, -0.5f, 1e-5f, 1.5e16f, 0.0001f, -INFINITY, 1, 319, 0};
    // Frame 1 gets no line, since -0.0 equals 0.0 and a position without a touch doesn't count.
    // NaN differs even from itself, so frames 5 and 6 both get one.
    const PadInput frames[] = {
        {}, {.circle_x = -0.0f, .touch_x = 5}, {}, moved, moved, {.tilt_x = NAN}, {.tilt_x = NAN}};
    const TempFolder folder;
    auto recorder = InputRecorder::create(folder / "run.txt", 12);
    for (const PadInput& input : frames) recorder->record(input);
    CHECK(*base::read_text_file(folder / "run.txt") == "clock 12\n"
                                                       "0 0 0.0 0.0 -1 -1 0.0 0.0 0.0 0.0\n"
                                                       "3 4001 0.1 -0.5 319 0 0.0001 -inf 1e-5 1.5e16\n"
                                                       "5 0 0.0 0.0 -1 -1 NaN 0.0 0.0 0.0\n"
                                                       "6 0 0.0 0.0 -1 -1 NaN 0.0 0.0 0.0\n");

    Replay replay = *parse_replay(folder / "run.txt");
    CHECK(replay.clock == 12);
    CHECK(replayed_input(replay, 2).buttons == 0);
    CHECK(replayed_input(replay, 3) == moved);
    CHECK(replayed_input(replay, 4) == moved);
    CHECK(std::isnan(replayed_input(replay, 1000).tilt_x));
}

TEST_CASE("a recording written by hand may be short and loose") {
    // Too large a number becomes infinity, too small a one zero, and 65537 wraps to 1 in 16 bits.
    Replay replay = *parse_replay_text("clock  +12 \r\n+0\t+FF  +1e99 -1e-999 +0 65537");
    CHECK(replay.clock == 12);
    CHECK(replayed_input(replay, 0) ==
          PadInput{.buttons = 0xFF, .circle_x = INFINITY, .touching = 1, .touch_y = 1});
}

TEST_CASE("a bad recording is refused with its line") {
    CHECK(parse_replay_text("").error().message == "bad recording, empty");
    for (const char* text : {"clock", "clock x", "0 0 0 0 0 0"})
        CHECK(parse_replay_text(text).error().message == "bad recording, no clock");
    // The fifth case has nine hexadecimal digits, more than 32 bits hold.
    for (const std::string line : {"", "0 0 0 0 -1", "0 0 0 0 -1 -1 0", "0 FFFFFFFFF 0 0 -1 -1",
                                   "0 0 1x 0 -1 -1", "-1 0 0 0 -1 -1", "0 0 0 0 -1 -1 0 0 0 0 0 0"})
        CHECK(parse_replay_text("clock 1\n" + line + "\n").error().message == "bad recording, " + line);
}
