/*
 * Builds the `UiFrame` that the windows read. Settings, chat, library and jobs are passed as
 * references and spans into `App`, so the frame must not outlive them, while the cheats and the
 * marks are built anew each time. The parts about a title are filled only while a game runs. Touch
 * marks are also converted here, from pixels of the bottom screen to points of the window.
 */
#include "frontend/ui/views.h"

#include "core/cheats/cheat.h"
#include "frontend/app.h"
#include "frontend/attention.h"
#include "frontend/states/slots.h"
#include "frontend/window/size.h"

namespace frontend {

namespace {

/// Turns a point of the upright picture into one of the turned picture. Both run from 0 to 1.
CursorPoint turned(CursorPoint point, display::Orientation orientation) {
    // The upper left corner, 0 and 0, becomes 1 and 0 for east, 1 and 1 for south, and 0 and 1 for
    // west.
    switch (orientation) {
    case display::Orientation::east: return {1 - point.y, point.x};
    case display::Orientation::south: return {1 - point.x, 1 - point.y};
    case display::Orientation::west: return {point.y, 1 - point.x};
    case display::Orientation::north: break;
    }
    return point;
}

void place_marks(UiFrame& frame, const App& app, gui::Canvas canvas) {
    const f32 scale = canvas.scale;
    const display::ScreenView view = screen_view(app);
    const auto bottom = place_screens(canvas.size.width, canvas.size.height, view).bottom;
    // A layout may leave out the bottom screen. Then there are no marks, and `bottom_scale` keeps
    // its 1.
    if (!bottom) return;

    const auto placed = [&](const auto& mark) {
        // Half a pixel is added so that the mark sits in the middle of its pixel, not at its
        // corner.
        const CursorPoint middle{(mark.x + 0.5f) / gpu::bottom_screen_width,
                                 (mark.y + 0.5f) / gpu::screen_height};
        const auto [u, v] = turned(middle, view.orientation);
        // The placement is in the window's pixels, and dividing by the scale gives points. With
        // the screen at 100, a width of 640, `u` at 0.5 and a scale of 2, x is (100 + 320) / 2 =
        // 210.
        return TouchMark{(bottom->x + u * bottom->width) / scale, (bottom->y + v * bottom->height) / scale,
                         mark.style != 0};
    };
    frame.bottom_scale = bottom->width / scale / gpu::bottom_screen_width;
    for (const HookMark& mark : app.hook_display.marks) frame.touch_marks.push_back(placed(mark));
    if (const auto& pointer = app.hook_display.pointer)
        frame.pointer_mark = PointerMark{placed(*pointer), pointer->label};
}

std::vector<CheatRow> cheat_rows_of(core::System& system) {
    std::vector<CheatRow> rows;
    // No cheat is skipped or moved, since `SetCheatEnabled` names a cheat by its position among
    // all.
    for (const core::Cheat& cheat : cheats_of(system))
        rows.push_back(
            {cheat.name, fmt::to_string(fmt::join(cheat.notes, "\n")), cheat.enabled, cheat.is_enhancement});
    return rows;
}

void add_game(UiFrame& frame, const App& app) {
    const core::System& system = *app.game->system;
    frame.running = RunningGameView{app.game->title, app.game->fps, runs_recompiled_code(system)};
    frame.title = program_id_of(system);
    frame.fast_forward = app.pacing.turbo_active;
    // This reads `frame.title`, which must be set before. The test pattern has no title, so it
    // never counts as paused.
    frame.paused = app.pacing.paused && frame.title && attention(app).on_game;
    frame.keyboard_request = keyboard_request(system);
    frame.corner_text = app.hook_display.corner_text;
    frame.banner_text = app.hook_display.banner_text;
    if (app.ui.cheats_open) frame.cheat_rows = cheat_rows_of(*app.game->system);
    // The age is looked up only while the menu is open, as nothing else shows it.
    if (const auto age = app.ui.menu_open ? state_slot_age(app) : std::nullopt)
        frame.state_slot_age = state_age_text(*age);
}

} // namespace

UiFrame gather_frame(App& app, gui::Canvas canvas) {
    UiFrame frame{.ui = app.ui,
                  .settings = app.settings,
                  .chat = app.chat,
                  .library = app.library,
                  .recompile_jobs = app.jobs.recompile_jobs,
                  .waiting_recompiles = app.jobs.recompile_queue,
                  .now = app.clock.now()};
    if (app.game) {
        add_game(frame, app);
        place_marks(frame, app, canvas);
    }
    // These two do not depend on a game, so the multiplayer window also works over the library.
    if (app.ui.multiplayer_open) frame.room_view = room_view(app.multiplayer, app.library);
    frame.joining_room = app.multiplayer.joining.pending();
    return frame;
}

std::string state_age_text(std::chrono::seconds age) {
    using namespace std::chrono_literals;
    // The limits are tested in rising order, and each belongs to the next text: 119 seconds is "a
    // minute ago", 120 is "2 minutes ago". The divisions drop the remainder, so 3599 seconds gives
    // 59 minutes. The plural always fits, as each number is at least 2. An age below zero, from a
    // clock that was set back, reads "just now".
    if (age < 1min) return "saved just now";
    if (age < 2min) return "saved a minute ago";
    if (age < 1h) return fmt::format("saved {} minutes ago", age / 1min);
    if (age < 2h) return "saved an hour ago";
    if (age < 24h) return fmt::format("saved {} hours ago", age / 1h);
    if (age < 48h) return "saved yesterday";
    return fmt::format("saved {} days ago", age / 24h);
}

} // namespace frontend
