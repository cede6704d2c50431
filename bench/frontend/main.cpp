// What the front end takes of a frame's time by itself: the driver, the menus, and the sound of a title that
// is slow; and how long a large games folder takes to be read.
#include <cmath>

#include "base/files.h"
#include "base/machine.h"
#include "frontend/library/upkeep.h"
#include "frontend/settings/store.h"
#include "frontend/start/windowed.h"
#include "frontend/ui/menus.h"
#include "frontend/ui/views.h"
#include "support/library_scenes.h"
#include "support/packaged.h"
#include "support/playing.h"

using namespace frontend;

namespace {

// Prints the mean over all calls, not the fastest one, so a rare slow frame shows in the figure
// only by its share.
void report(std::string_view name, u32 frames, const std::function<void()>& frame) {
    const auto start = std::chrono::steady_clock::now();
    for (u32 i = 0; i < frames; ++i) frame();
    const std::chrono::duration<f64, std::micro> each = (std::chrono::steady_clock::now() - start) / frames;
    fmt::print("{}: {:.1f} microseconds, {:.3f} % of a frame\n", name, each.count(),
               100 * each / frame_period);
}

void measure_driver() {
    Playing playing;
    playing.app.hooks = std::make_unique<AppHooks>();
    playing.app.audio.emplace();
    playing.boot("marks");
    // These frames are left out of the timing, so that the title's start does not count.
    playing.run_frames(10);
    report("a frame of a waiting title", 20000, [&] { playing.run_frames(1); });
    // The window opens only after the first report, so the difference between the two rows is what
    // having a window adds.
    playing.open_window({800, 960});
    report("the same with both screens converted", 2000, [&] { playing.run_frames(1); });
}

/// All the work on one frame's menus, from gathering the views to the finished meshes.
void show_menus_once(Playing& playing) {
    constexpr gui::Canvas canvas{{800, 960}};
    // Time advances by one frame a call although no console frame is run, so the menus see a
    // steady clock however fast the loop goes.
    playing.now += frame_period;
    UiFrame frame = gather_frame(playing.app, canvas);
    playing.app.window.gui->run_frame(canvas, playing.now, true, [&] { show_menus(frame); });
}

void measure_menus() {
    Playing playing;
    App& app = playing.app;
    playing.open_window({800, 960});
    const auto frame = [&] { show_menus_once(playing); };

    app.settings.games = "games";
    // The cursor is placed once, before the wheel events that every frame sends.
    on_window_event(app, platform::CursorMoved{300, 300});
    for (const u32 count : {20, 2000}) {
        app.library.entries.clear();
        for (u32 i = 0; i < count; ++i)
            app.library.entries.push_back(made_up_game(i, fmt::format("Game {}", i)));
        report(fmt::format("the menus: scrolling through {} games", count), 1800, [&] {
            on_window_event(app, platform::WheelTurned{.up = -1});
            frame();
        });
    }

    // Booting comes after the library rows. From here the menus are gathered with a game present,
    // but show_menus_once never runs the console, so the game's own cost stays out of these rows.
    playing.boot("marks");
    report("the menus: over a running game", 20000, frame);
    app.ui.menu_open = app.ui.settings_open = true;
    report("the menus: the settings over the game's menu", 2000, frame);
    report("saving and applying the settings", 500,
           [&] { run_ui_command(app, ui_command::ApplySettings{}); });
    // The report above has to come first: it saves the settings, so there is a file to read here.
    // Writing the same bytes back then shows how much of that time goes to the file alone.
    const std::vector<u8> saved = *base::read_file(*settings_path());
    report("of which replacing the file", 500, [&] { (void)base::replace_file(*settings_path(), saved); });
}

void measure_scan() {
    using Milliseconds = std::chrono::duration<f64, std::milli>;
    constexpr u32 count = 5000;
    Playing playing;
    App& app = playing.app;
    app.data_dir = playing.folder.path;
    app.settings.games = playing.folder / "games";
    const char* const kinds[] = {"game.cxi",          "game.cci",       "game.cia",
                                 "extras/update.cia", "extras/dlc.cia", "patches/narrow.ips"};
    for (u32 i = 0; i < count; ++i) {
        const std::string_view kind = kinds[i % std::size(kinds)];
        // Names ending in cia keep that extension and all others become .3ds, the patch included:
        // file 2 is 2.cia, file 5 is 5.3ds with the bytes of narrow.ips. The number in front keeps
        // names unique.
        put_file(*app.settings.games / fmt::format("{}.{}", i, kind.ends_with("cia") ? "cia" : "3ds"),
                 packaged_bytes(kind));
    }
    playing.open_window({800, 960});
    playing.run_frames(3);

    const auto start = std::chrono::steady_clock::now();
    Milliseconds longest_frame{};
    // The scan goes on while frames are run one period apart, as in real use. Its end is noticed
    // only between frames, so the printed time can be late by about a sleep and a frame.
    for (start_library_scan(app); app.library.scan.pending(); std::this_thread::sleep_for(frame_period)) {
        const auto frame_start = std::chrono::steady_clock::now();
        playing.run_frames(1);
        // The sleep is left out, so this shows whether the scan holds up the thread that runs the
        // frames.
        longest_frame = std::max<Milliseconds>(longest_frame, std::chrono::steady_clock::now() - frame_start);
    }
    fmt::print("a scan of {} files: {} entries after {:.0f} ms, no frame longer than {:.1f} ms\n", count,
               app.library.entries.size(), Milliseconds(std::chrono::steady_clock::now() - start).count(),
               longest_frame.count());

    // A lower bound to set beside the scan: each file is opened and touched, but nothing is
    // parsed.
    const auto mapping_start = std::chrono::steady_clock::now();
    u32 sum = 0;
    for (const auto& path : base::list_folder(*app.settings.games).value_or({})) {
        const auto map = base::FileMap::open(path);
        // Each file must open and hold at least one byte. Printing the sum keeps the reads from
        // being dropped as unused.
        sum += map->bytes().front() + map->bytes().back();
    }
    fmt::print("only mapping them and reading two bytes of each: {:.0f} ms (sum {})\n",
               Milliseconds(std::chrono::steady_clock::now() - mapping_start).count(), sum);
}

void measure_sound(f64 speed) {
    constexpr platform::SoundFormat device{48000, 2};
    std::vector<core::StereoSample> samples(547);
    for (size_t i = 0; i < samples.size(); ++i) samples[i].left = static_cast<i16>(9000 * std::sin(0.08 * i));
    // Room for as long as the samples last at this speed: at 0.8 they must fill 1.25 times the
    // output they fill at 1. The cast cuts to whole frames before the channels are multiplied in,
    // so no frame is split.
    std::vector<f32> played(device.channels *
                            static_cast<size_t>(samples.size() / console_sample_rate / speed * device.rate));

    AudioOutput output;
    // Each call pushes one batch and reads about as much sound as it makes at this speed, which
    // keeps the queue's level roughly steady over the 5000 calls.
    report(fmt::format("sound at {:.0f} % speed", 100 * speed), 5000, [&] {
        audio_push_samples(output, samples);
        output.queue->with([&](AudioQueue& queue) { read_frames(queue, device, played); });
    });
}

} // namespace

int main() {
    base::keep_freed_memory();
    measure_driver();
    measure_menus();
    measure_scan();
    measure_sound(1);
    measure_sound(0.8);
}
