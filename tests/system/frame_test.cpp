// The frame driver around a real console, on a clock of the test's.
#include <doctest/doctest.h>

#include "frontend/attention.h"
#include "frontend/start/windowed.h"
#include "frontend/ui/pass.h"
#include "recompiler/abi/contract.h"
#include "support/playing.h"
#include "support/titles.h"
#include "support/virtual_gamepad.h"

using namespace core;
using namespace frontend;
using namespace std::chrono_literals;

namespace {

// The length of a console frame, at about 59.83 frames a second.
constexpr Duration period = 16'713'680ns;
using Times = std::vector<Duration>;

// Copies the queue while holding its lock, so the checks can read it at leisure.
AudioQueue queue_of(const App& app) {
    return app.audio->queue->with(std::identity{});
}

/// As if the device had begun to play.
void start_playing(App& app) {
    app.audio->queue->with([](AudioQueue& queue) { queue.waiting = false; });
}

} // namespace

TEST_CASE_FIXTURE(Playing, "frames keep the console's pace, and a little lateness is caught up") {
    run_frames(3600);
    // 3,600 periods of 16,713,680 ns, to the nanosecond, so no rounding adds up over a minute.
    CHECK(now.time_since_epoch() == 60'169'248'000ns);

    // Both clocks go back to zero together, or the frames would seem far too early or too late.
    now = app.pacing.frame_clock = {};
    sleeps.clear();
    now += 150ms;
    run_frames(9);
    // Nine periods are 150.4 ms, so the first eight frames still end before the 150 ms that were
    // lost. Only the ninth has something to wait for. `sleeps` holds the points in time that were
    // slept until, not how long.
    CHECK(sleeps == Times{9 * period});

    now += 250ms;
    run_frames(1);
    // A delay of 250 ms is too long to catch up. The frame clock starts again from the present,
    // and the frame ends one period later.
    CHECK(sleeps.back() == 10 * period + 250ms);
}

TEST_CASE(
    "a presenter gives way to a late title as far as it would hold it up, four times in a row at most") {
    // Draws one mark a frame, a dot for a picture left out and a hash for one shown. Frame 7 is
    // the only one that is on time.
    const auto shown_when_it_takes = [](Duration time) {
        Pacing pacing{.showing_took = time};
        std::string shown;
        for (int frame = 0; frame < 11; ++frame)
            shown += skips_presentation(pacing, Instant{1s}, frame != 7) ? '.' : '#';
        return shown;
    };
    // Four pictures are left out and the fifth is shown. Then the frame that is on time gets its
    // picture after only two, and the count starts again from there.
    CHECK(shown_when_it_takes(10ms) == "....#..#...");
    CHECK(shown_when_it_takes(4ms) == ".#.#.#.#.#.");
    // A picture that takes so little time is shown even when the title is late.
    CHECK(shown_when_it_takes(3ms) == "###########");
}

TEST_CASE("after a hitch, no pictures wait for a display that shows them in order") {
    Pacing pacing;
    Instant now{1s};
    pacing.frame_clock = now - 150ms;
    u32 late_frames = 0;
    // The clock starts 150 ms behind, and each frame of 5 ms makes up 11.7 ms of that. After
    // twelve frames 9.4 ms are left, and the thirteenth is on time.
    while (schedule_next_frame(pacing, now += 5ms)) {
        ++late_frames;
        if (!skips_presentation(pacing, now, true)) note_presentation(pacing, now, now + 500us);
    }
    CHECK(late_frames == 12);
    // Twelve frames take 60 ms, which is three whole periods. With the one added, at most four
    // pictures may be shown.
    CHECK(pacing.shown_frames <= late_frames * 5ms / period + 1);
}

TEST_CASE("no display makes a title slower than another does") {
    // The display shows pictures in order and holds three of them. With a `refresh` of 0, it takes each at
    // once.
    const auto frames_in_a_minute = [](Duration refresh, Duration cost) {
        Pacing pacing;
        Instant now{};
        // The times at which the last three pictures reach the screen, with the picture's number
        // modulo 3 as the index.
        std::array<Instant, 3> shown_at{};
        int frames = 0, pictures = 0;
        // The next frame starts when the work is done or when the frame clock says so, whichever
        // is later.
        for (; now < Instant{60s}; ++frames, now = std::max(now, pacing.frame_clock)) {
            limit_lag(pacing, now);
            const bool late = schedule_next_frame(pacing, now += cost);
            if (skips_presentation(pacing, now, late && refresh != 0s)) continue;
            // Showing costs half a millisecond in itself. `start` keeps the time before that, so a
            // wait for the display below counts as time spent on showing.
            const Instant start = std::exchange(now, now + 500us);
            if (refresh != 0s) {
                // With three pictures held, there is room for a new one only once the picture
                // before the last has reached the screen.
                now = std::max(now, shown_at[(pictures + 1) % 3]);
                const auto refreshes =
                    std::max(now, shown_at[(pictures + 2) % 3]).time_since_epoch() / refresh;
                // A picture goes to the first refresh after both the present and the picture
                // before it. With a refresh of 20 ms, one that is ready at 33 ms behind a picture
                // due at 40 ms is seen at 60 ms.
                shown_at[pictures % 3] = Instant{(refreshes + 1) * refresh};
            }
            note_presentation(pacing, start, now);
            ++pictures;
        }
        // The display still gets nearly as many pictures as it can show.
        if (refresh != 0s) CHECK(pictures >= 0.97 * std::min<f64>(frames, 60s / refresh));
        return frames;
    };
    // The costs lie on both sides of the period of 16.7 ms, because close to it a short wait for
    // the display already makes a title late.
    for (const Duration cost : {12ms, 15ms, 16ms, 17ms, 18ms, 25ms}) {
        const int wanted = frames_in_a_minute(0s, cost);
        for (const f64 rate : {50.0, 59.94, 60.0, 75.0, 144.0}) {
            CAPTURE(rate);
            CHECK(frames_in_a_minute(Duration{static_cast<i64>(1e9 / rate)}, cost) >= wanted);
        }
    }
}

TEST_CASE("one picture that the computer held up costs a late title no others") {
    Pacing pacing;
    // A single picture that took 100 ms is not yet taken for the usual time.
    note_presentation(pacing, {}, Instant{100ms});
    CHECK_FALSE(skips_presentation(pacing, Instant{1s}, true));
    // Twenty pictures of 10 ms each are, and a late title then goes without one.
    for (int frame = 0; frame < 20; ++frame) note_presentation(pacing, {}, Instant{10ms});
    CHECK(skips_presentation(pacing, Instant{1s}, true));
}

TEST_CASE("pictures are seen for one refresh each, although frames cost 3 and 12 ms in turn") {
    struct Seen {
        u32 lost = 0, doubled = 0;
        Duration longest_hold{};
    };
    const auto watch = [](std::initializer_list<Duration> costs) {
        constexpr Duration refresh{16'666'667};
        constexpr int frames = 3600;
        Pacing pacing;
        Instant now{}, next_refresh{};
        Seen seen;
        int last_seen = 0;
        for (int frame = 0; frame < frames; ++frame) {
            // `ready` is when the frame is done. What passes from there until it is shown is the
            // hold.
            const Instant ready = now += costs.begin()[frame % costs.size()];
            // Both costs are below the period, so no frame may be called late.
            CHECK_FALSE(schedule_next_frame(pacing, now));
            now = std::max(now, time_to_show(pacing, now));
            seen.longest_hold = std::max<Duration>(seen.longest_hold, now - ready);
            // Goes through the refreshes that pass before this picture is shown, at which the
            // display still has the one of the frame before.
            for (; next_refresh < now; next_refresh += refresh) {
                seen.doubled += frame - 1 == last_seen;
                // If picture 4 was seen last and frame 7 is about to be shown, the display has
                // picture 6, and 7 - 2 - 4 = 1 picture was never seen.
                seen.lost += std::max(frame - 2 - last_seen, 0);
                last_seen = frame - 1;
            }
            note_presentation(pacing, now, now + 500us);
            now = std::max<Instant>(now + 500us, pacing.frame_clock);
        }
        return seen;
    };
    // The display is a little faster than the console, so it shows one picture in six seconds twice anyway.
    const Seen uneven = watch({3ms, 12ms}), even = watch({5ms});
    // One picture in fifty may be lost, which is 72 of them.
    CHECK(uneven.lost <= 3600 / 50);
    CHECK(uneven.doubled <= 3600 / 50 + 12);
    CHECK(uneven.longest_hold < 9ms);
    CHECK(even.lost == 0);
    // 3,600 frames take 60.17 seconds, in which the display refreshes some 3,610 times. About ten
    // pictures therefore have to be seen twice, and twelve leaves a little room.
    CHECK(even.doubled <= 12);
    CHECK(even.longest_hold == 0ms);
}

TEST_CASE("behind a slow presenter, fast-forward is no slower than play") {
    const auto time_of_100_frames = [](bool fast) {
        Pacing pacing{.turbo_active = fast};
        Instant now{};
        for (int frame = 0; frame < 100; ++frame) {
            const bool late = schedule_next_frame(pacing, now += 5ms);
            const Instant start = now;
            // A frame and its picture take 35 ms together, twice the period, so a presenter that
            // never gave way would set the speed.
            if (!skips_presentation(pacing, now, late)) note_presentation(pacing, start, now += 30ms);
            now = std::max(now, pacing.frame_clock);
        }
        return now;
    };
    // The two runs may end on different sides of one picture, which is worth 30 ms.
    CHECK(time_of_100_frames(true) <= time_of_100_frames(false) + 30ms);
}

TEST_CASE_FIXTURE(Playing, "the window is drawn only while something changes") {
    open_window({400, 480});
    boot("marks");
    const auto drawn_in = [&](u32 frames) {
        // Counts from zero over a stretch of frames. Twenty of them take 334 ms.
        app.pacing.shown_frames = 0;
        // `frames` is less than half a second, after which `shown_frames` starts again.
        run_frames(frames);
        return app.pacing.shown_frames;
    };
    // Starts the half second anew, so the count is not reset in the middle of the next stretch.
    app.pacing.shown_since = now;
    CHECK(drawn_in(20) == 20);
    hooks.frame.emplace();
    run_frames(60);
    app.pacing.shown_since = now;
    CHECK(drawn_in(20) == 20);
    // The console's screens are back, and still where they were.
    hooks.frame.reset();
    hooks.holding.emplace();
    CHECK(drawn_in(1) == 1);
    hooks.holding.reset();
    app.pacing.paused = true;
    // Gives everything that still moves time to settle before the pause is measured.
    run_frames(60);
    app.pacing.shown_since = now;
    CHECK(drawn_in(20) == 0);
    on_window_event(app, platform::Exposed{});
    CHECK(drawn_in(1) == 1);
    app.ui.message = "Something to see.";
    CHECK(drawn_in(1) == 1);
}

TEST_CASE_FIXTURE(Playing, "the frame rate does not count a pause") {
    boot("marks");
    run_frames(40);
    app.pacing.paused = true;
    run_frames(100);
    app.pacing.paused = false;
    for (int frame = 0; frame < 40; ++frame) {
        run_frames(1);
        // Checked after every frame, since a pause of 100 frames would pull the rate down most
        // right after it ends. The tolerance is about three frames a second.
        CHECK(app.game->fps == doctest::Approx(60).epsilon(0.05));
    }
}

TEST_CASE_FIXTURE(Playing, "fast-forward never sleeps, queues no sound, and presents once a period") {
    app.audio.emplace();
    boot("tone");
    run_frames(10);
    const size_t queued = queue_of(app).size();
    CHECK(queued > 3000);

    // Every frame now takes 2 ms of the clock, so the 25 below take 50 ms, which is just under
    // three periods.
    hooks.meanwhile = [&] { now += 2ms; };
    app.held.turbo_key = true;
    app.pacing.shown_frames = 0;
    run_frames(25);
    // The ten sleeps are those from before fast-forward began.
    CHECK(sleeps.size() == 10);
    CHECK(app.pacing.shown_frames == 3);
    CHECK(queue_of(app).size() == queued);

    app.held.turbo_key = false;
    now += 100ms;
    run_frames(1);
    // The sound from before fast-forward is dropped instead of played late.
    CHECK(queue_of(app).size() <= 512);
    // Ten periods of play, 50 ms of fast-forward, the 100 ms just added and the period of this
    // frame. The time in between is not caught up.
    CHECK(sleeps.back() == 11 * period + 150ms);
}

TEST_CASE_FIXTURE(Playing, "a picture in between is followed by the title's own, half a frame later") {
    boot("marks");
    // Set while the frame runs, as a title would ask for the picture in between.
    hooks.meanwhile = [&] { system().pacing.doubles_frame_rate = system().pacing.show_inbetween = true; };
    run_frames(1);
    CHECK(sleeps == Times{6'356'840ns, period});
    // Half a period is 8,356,840 ns. The driver sleeps until 2 ms before that and spins for the
    // rest, which is more exact than a long sleep.
    CHECK(spins == Times{8'356'840ns});
    CHECK(app.pacing.shown_frames == 2);
    CHECK_FALSE(system().pacing.show_inbetween);

    // More than a whole period late, so the picture in between is left out and only the title's
    // own is added.
    now += 20ms;
    run_frames(1);
    CHECK(app.pacing.shown_frames == 3);
}

TEST_CASE_FIXTURE(Playing, "the hooks are called in order, and only some of them for a stranger's title") {
    boot("tone");
    run_frames(2);
    hooks.take_calls();
    hooks.takes_screens = true;
    hooks.added_buttons = button::x;
    app.held.keyboard_pad.buttons = button::a;
    run_frames(1);
    // The two sizes are those of the screens in bytes, 400 x 240 x 4 and 320 x 240 x 4.
    const std::string all =
        "drive_frame overlay filter_input after_frame wants_screens take_screens(384000,307200) on_audio";
    CHECK(hooks.take_calls() == all);
    CHECK(system().hid.input.buttons == (button::a | button::x));

    // The game that runs has another program ID, so the hooks that touch its input or its screens
    // are left out.
    const contract::LinkedTitle other{.program_id = 1};
    app.linked_title = &other;
    run_frames(1);
    CHECK(hooks.take_calls() == "drive_frame overlay on_audio");
    // With this variable set, the hooks are called in full although the title does not match.
    const ScopedVariable forced("YRB_COOP_MODE", "host");
    run_frames(1);
    CHECK(hooks.take_calls() == all);

    for (bool* const reason : {&app.pacing.paused, &app.ui.menu_open, &app.ui.settings_open}) {
        *reason = true;
        run_frames(1);
        *reason = false;
    }
    CHECK(hooks.take_calls() == "");
    // Two frames, then one for each of the three sets of hooks. The three that were paused or
    // behind a menu drew a picture but did not run the console, which makes eight pictures.
    CHECK(app.game->frame_number == 5);
    CHECK(app.pacing.shown_frames == 8);
}

TEST_CASE_FIXTURE(Playing, "the hooks can supply a frame or hold one, and the console then stands still") {
    app.audio.emplace();
    boot("marks");
    // The second picture has no pixels behind its size. 32768 x 32768 x 4 is exactly 2 to the
    // power of 32, which would be 0 in 32 bits and so seem to fit an empty buffer. The console's
    // own bottom screen is shown in its place.
    hooks.frame = HookFrame{Picture{{1, 2, 3, 4}, 1, 1},
                            Picture{{}, 32768, 32768},
                            {.corner_text = "corner", .notification = "hello"}};
    run_frames(1);
    CHECK(hooks.take_calls() == "drive_frame take_audio");
    CHECK(queue_of(app).size() > 0);
    CHECK(screens_to_present(app).left.width == 1);
    CHECK(screens_to_present(app).bottom.width == 320);

    hooks.frame.reset();
    hooks.holding.emplace();
    run_frames(1);
    CHECK(hooks.take_calls() == "drive_frame overlay");
    // A held frame has no sound, and what was queued before it is dropped too.
    CHECK(queue_of(app).size() == 0);
    CHECK_FALSE(app.hook_display.corner_text);
    // The corner text belongs to one frame and goes with it, while a notification becomes a notice
    // that stays.
    CHECK(app.ui.notice->text == "hello");

    start_playing(app);
    // Four frames without sound are let pass, and the fifth sets the queue to waiting again.
    run_frames(4);
    CHECK_FALSE(queue_of(app).waiting);
    run_frames(1);
    CHECK(queue_of(app).waiting);
    CHECK(app.game->frame_number == 0);
}

TEST_CASE_FIXTURE(Playing, "a title's end is told, and the frames go on without it") {
    boot("hello");
    run_frames(2);
    CHECK(log.count("the title exited") == 1);
    CHECK_FALSE(app.game);
    // An ordinary exit goes only to the log. A fault, as below, also gets a message for the
    // player.
    CHECK_FALSE(app.ui.message);

    boot("marks");
    system().diagnostics.fatal_errors = {"a", "b"};
    system().faulted = true;
    run_frames(2);
    CHECK(app.ui.message == "The game stopped on a fault. a; b");
    CHECK_FALSE(app.game);
    // Two frames of each title, among them those after it had ended, so the pace does not hang on
    // a running game.
    CHECK(now.time_since_epoch() == 4 * period);
}

TEST_CASE_FIXTURE(Playing, "a gamepad plays from when it is plugged in until it is pulled out") {
    app.gamepads.hub = *platform::GamepadHub::start();
    boot("marks");
    run_frames(10);
    // An optional, so that `reset` can pull the gamepad out in the middle of the test.
    std::optional<VirtualGamepad> gamepad(std::in_place, "Test pad");
    const auto set = [&](auto control, auto value) {
        gamepad->set(control, value);
        // Three frames let the event arrive and the title read and print it.
        run_frames(3);
    };
    run_frames(1);
    set(VirtualGamepad::east, true);
    set(VirtualGamepad::dpad_up, true);
    set(VirtualGamepad::left_y, -32768);
    set(VirtualGamepad::right_trigger, 1000);
    CHECK((system().hid.input.buttons & button::zr) != 0);
    set(VirtualGamepad::right_stick, true);
    CHECK(app.pacing.turbo_active);

    // The menu is now waiting for a button to bind, so the next press sets the binding.
    app.ui.binding_button = 12;
    set(VirtualGamepad::left_stick, true);
    CHECK(app.gamepads.pad_bindings.zl == platform::GamepadButton::LeftThumb);
    set(VirtualGamepad::guide, true);
    CHECK(app.ui.menu_open);

    gamepad.reset();
    set_menu_open(app, false);
    run_frames(2);
    // The stick gives up as negative and the console as positive, so -32768 becomes 156. The last
    // two lines come from pulling the gamepad out, which lets go of all that it held.
    CHECK(printed_text(system()).ends_with(
        "ready\nbuttons 1\nbuttons 41\nbuttons 1\ncircle 0 156\nbuttons 0\ncircle 0 0\n"));
    CHECK(log.has("controller connected, Test pad"));
    CHECK(log.has("controller disconnected"));
}
