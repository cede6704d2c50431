/*
 * Checks how large the window is made and when it may change. The first test computes sizes from
 * settings, monitor and command line alone; the others use the Playing fixture and follow a window
 * through layout switches, fullscreen and changes of monitor. What has already been decided is
 * kept in app.window, such as sized_for and monitor_is_guessed, so each step depends on the ones
 * before it. The last test uses the same state to tell passing presentation failures from lasting
 * ones.
 */
#include <doctest/doctest.h>

#include "frontend/settings/store.h"
#include "frontend/start/windowed.h"
#include "frontend/ui/pass.h"
#include "frontend/window/size.h"
#include "support/playing.h"

using namespace display;
using namespace frontend;
using namespace std::chrono_literals;
using platform::Monitor;
using platform::PixelSize;

TEST_CASE("a new window has the layout's size, as far as the monitor has room") {
    constexpr Monitor large{{3840, 2160}}, laptop{{1366, 768}};
    struct Case {
        Settings settings;
        Monitor monitor;
        std::optional<u32> scale_option;
        PixelSize size;
    };
    // The stacked layout is 400 by 480, so the default scale of 2 gives 800 by 960, and a monitor
    // scale of 1.5 makes that 1200 by 1440. The 16:9 top screen is 240 * 16 / 9, rounded to 427,
    // and 427 + 320 = 747. A scale from the command line is not fitted to the monitor, but ~0u
    // stops at 32, as 240 * 32 = 7680, and the width at 16384 instead of 720 * 32 = 23040.
    const Case cases[] = {
        {{}, large, {}, {800, 960}},
        {{}, {large.size, 1.5f}, {}, {1200, 1440}},
        {{.scale = 1, .layout = Layout::side_by_side, .top_shape = TopShape::wide16x9},
         large,
         {},
         {747, 240}},
        {{.scale = 0, .layout = Layout::top_only, .orientation = Orientation::east}, large, {}, {240, 400}},
        {{.layout = Layout::top_only, .integer_scale = true}, {laptop.size, 1.25f}, {}, {800, 480}},
        {{.layout = Layout::top_only, .integer_scale = true}, laptop, 3, {1200, 720}},
        {{.scale = 6, .integer_scale = true}, {{640, 400}}, {}, {400, 480}},
        {{.scale = 3}, laptop, {}, {550, 660}},
        {{.scale = 3}, {{2732, 1536}, 2}, {}, {1100, 1320}},
        {{}, laptop, 3, {1200, 1440}},
        {{}, {{355, 768}}, {}, {800, 960}},
        {{.layout = Layout::side_by_side}, laptop, ~0u, {16384, 7680}},
    };
    for (const Case& c : cases) {
        INFO("case ", &c - cases);
        CHECK(window_size_for_layout(App({.scale = c.scale_option}, c.settings), c.monitor) == c.size);
    }
}

TEST_CASE_FIXTURE(Playing, "the window follows the layout, which is saved where the title takes it from") {
    app.args.scale = 1;
    // Marks this size as already applied, so booting finds nothing new and leaves the 500 by 500
    // window alone.
    app.window.sized_for = size_in_force(app);
    open_window({500, 500});
    platform::Window& window = app.window.presenter->window;
    boot("hello");
    CHECK(window.inner_size() == PixelSize{500, 500});

    const std::string key = title_key(*running_program_id(app.game));
    // The title now has an entry but no layout in it, so the next switch goes to the general
    // settings. Once the entry has a layout, further down, the switch is stored there.
    app.settings.per_game[key].filter = Filter::sharp;
    switch_layout_hotkey(app, Layout::side_by_side);
    CHECK(window.inner_size() == PixelSize{720, 240});

    toggle_fullscreen(app);
    const PixelSize full = window.inner_size();
    app.settings.per_game[key].layout = Layout::stacked;
    switch_layout_hotkey(app, Layout::bottom_only);
    CHECK(screen_view(app).layout == Layout::bottom_only);
    // The new layout shows at once, but the window only takes its size when fullscreen is left.
    CHECK(window.inner_size() == full);
    toggle_fullscreen(app);
    CHECK(window.inner_size() == PixelSize{320, 240});

    Settings saved = load_settings().settings;
    CHECK(saved.layout == Layout::side_by_side);
    CHECK(saved.per_game[key].layout == Layout::bottom_only);
}

TEST_CASE_FIXTURE(Playing,
                  "a new window fits the monitor that it turns out to be on, and keeps that size on others") {
    constexpr Monitor large{{3840, 2160}}, laptop{{1366, 768}};
    open_window({800, 960});
    const auto size_on = [&](const Monitor& monitor) {
        on_window_event(app, platform::MonitorEntered{monitor});
        return app.window.presenter->window.inner_size();
    };
    CHECK(size_on(laptop) == PixelSize{800, 960});
    app.window.monitor_is_guessed = true;
    // The first monitor event uses up the guess, which is why the larger monitor on the next line
    // changes nothing.
    CHECK(size_on(laptop) == PixelSize{550, 660});
    CHECK(size_on(large) == PixelSize{550, 660});

    // A large window in the middle of these monitors would reach below the first and to the right of the
    // second.
    for (const PixelSize tight : {PixelSize{1920, 1080}, PixelSize{1000, 2000}}) {
        app.window.monitor_is_guessed = true;
        CHECK(size_on({tight}) == PixelSize{550, 660});
    }
    app.window.monitor_is_guessed = true;
    CHECK(size_on(large) == PixelSize{800, 960});

    app.window.monitor_is_guessed = true;
    app.window.presenter->window.set_fullscreen(true);
    const PixelSize full = app.window.presenter->window.inner_size();
    CHECK(size_on(large) == full);
}

TEST_CASE_FIXTURE(Playing, "only many failed presentations in a row, for two seconds, are for good") {
    const PresentError lost{.text = "lost"};
    // Reports the same failure `count` times at one moment and returns the last verdict.
    const auto fails = [&](int count, Duration after) {
        bool for_good = false;
        while (count-- > 0) for_good = fails_for_good(app.window, lost, now + after);
        return for_good;
    };
    CHECK_FALSE(fails(20, 0s));
    CHECK_FALSE(fails(20, 1999ms));
    // The empty error ends the row, so the single failure at two seconds starts a new one.
    CHECK_FALSE(fails_for_good(app.window, {}, now + 2s));
    CHECK_FALSE(fails(1, 2s));
    // A passing failure is not for good even after an hour, but it doesn't end the row either. If
    // it did, the failures at one hour would have lasted no time and the last check would fail.
    CHECK_FALSE(fails_for_good(app.window, PresentError{.passing = true}, now + 1h));
    CHECK_FALSE(fails(8, 1h));
    // Logged once for each of the two rows, not for each failure.
    CHECK(log.count("presentation failed: lost") == 2);
    CHECK(fails(1, 1h));
}
