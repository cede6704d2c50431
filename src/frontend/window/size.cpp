/*
 * Works out how large the window should be from the scale, the screens' layout and the monitor,
 * and asks the window for that size when either of the first two changes. Everything is read from
 * the effective settings, so these must be recomputed before a resize is requested. `WindowState`
 * remembers what the last size was made for, and carries a resize that comes up during fullscreen
 * over to the moment when fullscreen ends.
 */
#include "frontend/window/size.h"

#include <cmath>

#include "base/sat.h"
#include "frontend/app.h"
#include "frontend/settings/store.h"

namespace frontend {

namespace {

struct Size {
    f64 width = 0, height = 0;
};

/// What the frame and the task bar leave, in pixels.
Size room_on(const platform::Monitor& monitor) {
    constexpr Size share{0.9, 0.86};
    return {monitor.size.width * share.width, monitor.size.height * share.height};
}

/// A whole multiple may come closer to the monitor's edges. If not, 1,080 lines would hold the two screens
/// only once.
f64 largest_multiple(Size size, const platform::Monitor& monitor) {
    constexpr f64 share = 0.9;
    // For a picture of 400 by 480 on a monitor of 1920 by 1080, the height decides: 0.9 * 2.25 is
    // 2.025, so 2. The result is 0 where not even one copy fits, which the caller raises to 1.
    return std::floor(share * std::min(monitor.size.width / size.width, monitor.size.height / size.height));
}

/// Makes the size fit the monitor. Both sizes are before the monitor's enlargement.
Size fitted(Size size, const platform::Monitor& monitor) {
    constexpr Size smallest{320, 360};
    const f64 factor = std::max(monitor.scale_factor, 1.0f);
    const Size room{room_on(monitor).width / factor, room_on(monitor).height / factor};
    // The smaller ratio keeps the proportions. At a factor of 1, a monitor of 1920 by 1080 leaves
    // 1728 by 928.8, so 800 by 960 shrinks by 0.9675 to 774 by 929.
    const f64 shrink = std::min(room.width / size.width, room.height / size.height);
    // Past this check the room is at least the smallest size, so raising a side to that minimum
    // cannot push it out of the room again.
    if (room.width < smallest.width || room.height < smallest.height || shrink >= 1) return size;
    return {std::max(std::round(size.width * shrink), smallest.width),
            std::max(std::round(size.height * shrink), smallest.height)};
}

platform::PixelSize in_pixels(Size size, f64 factor) {
    constexpr u32 max_side = 16384;
    const auto side = [&](f64 length) {
        return std::min(base::sat<u32>(std::round(length * factor)), max_side);
    };
    return {side(size.width), side(size.height)};
}

void request_size_for_layout(const App& app, platform::Window& window) {
    window.request_inner_size(window_size_for_layout(app, window.monitor()));
}

} // namespace

display::ScreenView screen_view(const App& app) {
    // Fails the build when a new field changes the struct's size, since the initializer below
    // would otherwise leave that field at its default unnoticed.
    static_assert(sizeof(display::ScreenView) == 7, "each of its fields is taken from the settings below");
    const Settings& settings = app.effective_settings;
    return {.layout = settings.layout,
            .orientation = settings.orientation,
            .top_shape = settings.top_shape,
            .stereo = settings.stereo,
            .filter = settings.filter,
            .integer_scale = settings.integer_scale,
            .swap_eyes = settings.swap_eyes};
}

SizedFor size_in_force(const App& app) {
    return {scale_in_force(app.args, app.effective_settings), layout_extent(screen_view(app))};
}

platform::PixelSize window_size_for_layout(const App& app, std::optional<platform::Monitor> monitor) {
    const auto [chosen_scale, screens] = size_in_force(app);
    const Size base{std::ceil(screens.width), std::ceil(screens.height)};
    const f64 scale = chosen_scale, factor = monitor ? monitor->scale_factor : 1;
    const bool must_fit = monitor && !app.args.scale;
    if (app.effective_settings.integer_scale) {
        // Here the monitor's factor goes into the multiple before rounding, so that each side ends
        // up a whole multiple in real pixels: scale 2 at factor 1.5 gives 3. `in_pixels` therefore
        // gets no factor beyond 1.
        f64 multiple = std::round(scale * factor);
        if (must_fit) multiple = std::min(multiple, largest_multiple(base, *monitor));
        return in_pixels(base, std::max(multiple, 1.0));
    }
    const Size scaled{base.width * scale, base.height * scale};
    return in_pixels(must_fit ? fitted(scaled, *monitor) : scaled, factor);
}

void resize_window_for_layout(App& app) {
    WindowState& state = app.window;
    const SizedFor wanted = size_in_force(app);
    // The new value is stored even if there is no presenter yet. An unchanged value ends the call
    // here, which is what preserves a size that the user has dragged.
    if (std::exchange(state.sized_for, wanted) == wanted || !state.presenter) return;
    platform::Window& window = state.presenter->window;
    if (window.is_fullscreen())
        state.resize_after_fullscreen = true;
    else if (!window.is_maximized())
        request_size_for_layout(app, window);
}

void on_monitor_entered(App& app, const platform::Monitor& monitor) {
    // The exchange clears the flag, so the correction happens once per guess. Whoever sets the
    // flag must have a presenter by then, as it is used unchecked.
    if (std::exchange(app.window.monitor_is_guessed, false))
        app.window.presenter->window.correct_inner_size(window_size_for_layout(app, monitor), monitor);
}

void toggle_fullscreen(App& app) {
    WindowState& state = app.window;
    if (!state.presenter) return;
    platform::Window& window = state.presenter->window;
    if (window.is_fullscreen()) {
        window.set_fullscreen(false);
        if (state.resize_after_fullscreen && !state.maximized_before_fullscreen)
            request_size_for_layout(app, window);
    } else {
        // Has to be read before the switch to fullscreen. On the way back it decides whether a
        // postponed resize is still carried out; a window that was maximised gets none.
        state.maximized_before_fullscreen = window.is_maximized();
        state.resize_after_fullscreen = false;
        window.set_fullscreen(true);
    }
}

void switch_layout_hotkey(App& app, display::Layout layout) {
    auto& per_game = app.settings.per_game;
    const auto program_id = running_program_id(app.game);
    const auto own = program_id ? per_game.find(title_key(*program_id)) : per_game.end();
    if (own != per_game.end() && own->second.layout)
        own->second.layout = layout;
    else
        app.settings.layout = layout;

    save_settings(app.settings);
    // Must come before the resize, which compares the size derived from the effective settings and
    // would otherwise still see the old layout.
    app.effective_settings = effective_game_settings(app.settings, program_id);
    resize_window_for_layout(app);
}

} // namespace frontend
