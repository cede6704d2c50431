#include "frontend/input/pointer.h"

#include <cmath>
#include <numbers>

#include "base/sat.h"
#include "frontend/app.h"
#include "frontend/attention.h"
#include "frontend/input/gui_events.h"
#include "frontend/input/keyboard_pad.h"
#include "frontend/window/size.h"

namespace frontend {

namespace {

/// Turns a point of the turned picture into one of the upright picture. Both run from 0 to 1.
CursorPoint turned_back(CursorPoint point, display::Orientation orientation) {
    switch (orientation) {
    case display::Orientation::east: return {point.y, 1 - point.x};
    case display::Orientation::south: return {1 - point.x, 1 - point.y};
    case display::Orientation::west: return {1 - point.y, point.x};
    case display::Orientation::north: break;
    }
    return point;
}

u16 pixel_at(f32 part, u16 count) {
    return std::min<u16>(base::sat<u16>(part * count), count - 1);
}

/// Side-by-side stereo draws the bottom screen twice, and either can be touched. Nothing when it is not
/// drawn.
std::optional<TouchPoint> touch_point_in(const platform::Window& window, const display::ScreenView& view,
                                         CursorPoint cursor) {
    const auto [width, height] = window.inner_size();
    std::optional<TouchPoint> point;
    for (const display::ScreenQuad& quad : screen_quads(width, height, view, false)) {
        if (quad.slot == display::ScreenSlot::bottom && !(point && point->valid))
            point = touch_point_at(cursor, quad.rect, view.orientation);
    }
    return point;
}

void follow_drag(App& app) {
    if (app.window.presenter) update_tilt(app.held, app.window.presenter->window.scale_factor());
}

} // namespace

TouchPoint touch_point_at(CursorPoint cursor, display::ScreenRect placed, display::Orientation orientation) {
    const f32 x = cursor.x - placed.x, y = cursor.y - placed.y;
    if (!(x >= 0 && x < placed.width && y >= 0 && y < placed.height)) return {};
    const CursorPoint upright = turned_back({x / placed.width, y / placed.height}, orientation);
    return {pixel_at(upright.x, gpu::bottom_screen_width), pixel_at(upright.y, gpu::screen_height), true};
}

void update_tilt(HeldInput& held, f32 scale_factor) {
    constexpr f32 radians_per_pixel = 0.01f, quarter_turn = std::numbers::pi_v<f32> / 2;
    const f32 x = (held.cursor.x - held.drag_origin.x) / scale_factor;
    const f32 y = (held.cursor.y - held.drag_origin.y) / scale_factor;
    const f32 length = std::hypot(x, y), angle = std::min(length * radians_per_pixel, quarter_turn);
    const bool tilted = held.tilt_drag && length > 0;
    held.keyboard_pad.tilt_x = tilted ? x / length * angle : 0;
    held.keyboard_pad.tilt_y = tilted ? y / length * angle : 0;
}

void touch_from_mouse(App& app) {
    if (!app.window.presenter) return;
    KeyboardPad& pad = app.held.keyboard_pad;
    const auto point = touch_point_in(app.window.presenter->window, screen_view(app), app.held.cursor);
    const core::PadInput before = player_input(app);
    pad.touching = point && point->valid && app.held.touch_button;
    if (!point) return;
    pad.touch_x = point->x;
    pad.touch_y = point->y;
    note_presses(app.held.lasting_presses, before, player_input(app));
    app.hooks->on_touch(*point, pad.touching);
}

void on_cursor_moved(App& app, platform::CursorMoved position) {
    app.held.cursor = {position.x, position.y};
    touch_from_mouse(app);
    follow_drag(app);
}

void on_mouse_button(App& app, platform::MouseButtonEvent event) {
    const bool for_console = event.pressed && attention(app).on_game && !gui_wants_pointer(app);
    if (event.button == platform::MouseButton::left) {
        app.held.touch_button = for_console;
        touch_from_mouse(app);
    } else {
        app.held.tilt_drag = for_console;
        app.held.drag_origin = app.held.cursor;
        follow_drag(app);
    }
}

void take_input_away(App& app) {
    release_all_input(app.held);
    touch_from_mouse(app);
}

} // namespace frontend
