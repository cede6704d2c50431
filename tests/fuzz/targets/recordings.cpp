// A recording: read, played into the input services with its clock, recorded again and compared.
// Watches: core/replay/*.cpp core/services/input/*.cpp core/frame_end.cpp
// Watches: core/console.cpp base/text.cpp
#include "core/console.h"
#include "core/replay/recorder.h"
#include "core/replay/replay.h"
#include "fuzz/target.h"
#include "support/bare_console.h"
#include "support/sandbox.h"

using namespace core;

namespace {

// Parses the input as a recording and plays its first frames into a console, while a recorder
// writes the same pads to a new file. That file must then parse, with the same clock and the same
// input for each frame. The console is set up once and stays in use from one input to the next.
constexpr u64 frames_played = 4;

/// As text, so that a NaN equals itself, and 0 equals -0.
std::string seen_by_title(const PadInput& input) {
    std::string text = fmt::format("{}", input.buttons);
    // Each NaN becomes the same word, whatever its bits, and adding 0.0f turns -0 into 0.
    for (const f32 axis :
         {input.circle_x, input.circle_y, input.cstick_x, input.cstick_y, input.tilt_x, input.tilt_y})
        text += std::isnan(axis) ? " none" : fmt::format(" {}", axis + 0.0f);
    // The touch position counts only during a touch, so it may differ while the screen is not
    // touched.
    return input.touching ? fmt::format("{} {} {}", text, input.touch_x, input.touch_y) : text;
}

struct Recordings : FuzzTarget {
    /// A title that asks for all the input that there is, and ends its only thread.
    Recordings() {
        constexpr u32 get_handles = 0x000A0000, enable_accelerometer = 0x00110000,
                      enable_gyroscope = 0x00130000;
        for (const u32 command : {get_handles, enable_accelerometer, enable_gyroscope})
            console.request("hid:USER", {command});
        system.hid.shared_memory_physical = memory::fcram_base;
        console.request("ir:rst", {0x00020080, 4, 0});
        system.ir_user = {.connected = true, .report_period = frame_cycles};
        console.kernel.exit_thread(0);
    }

    Seeds seeds() override {
        // Some numbers, such as 1e99 and 1e-999, are outside the range of an f32, and the lines
        // differ in length.
        return seeds_of_texts(
            {"clock 3786825600000\n0 0 0.0 0.0 -1 -1 0.0 0.0 0.0 0.0\n"
             "1 c003 -0.5 1.0 319 239 0.3 -1.2 1e-5 +1\n2 1 NaN inf 0 0\n3 0 1e99 1e-999 -1 -1 9 9\n"});
    }

    void feed(Input input) override {
        auto replay = parse_replay_text(base::text_of(input));
        if (!succeeded(replay)) return;
        system.clocks.clock_base_ms = replay->clock;
        std::vector<std::string> played;
        {
            // The inner block ends the recorder's life before its file is read below, so nothing
            // it may still hold back is missing from the file.
            InputRecorder recorder = *InputRecorder::create(folder / "again", replay->clock);
            for (u64 frame = 0; frame < frames_played; ++frame) {
                // Frames are asked for by number, so a recording with fewer than four still has to
                // give an input for each.
                const PadInput pad = replayed_input(*replay, frame);
                recorder.record(pad);
                // Kept as text from the first playing, to be compared with the second after the
                // file is read back.
                played.push_back(seen_by_title(pad));
                set_input(system, pad);
                run_frame(system);
            }
        }

        auto again = parse_replay(folder / "again");
        promised(again && again->clock == replay->clock, "what was recorded can be read");
        for (u64 frame = 0; frame < frames_played; ++frame)
            promised(seen_by_title(replayed_input(*again, frame)) == played[frame],
                     "a recording plays the same");
    }

    TempFolder folder;
    BareConsole console;
    // Refers into console, so it has to be declared after it.
    System& system = console.system;
};

const Listed<Recordings> listed("recordings");

} // namespace
