// Every window of the menus, on screens from the smallest to the largest. MORVEK_TEST_PICTURES keeps them
// all.
#include "base/environment.h"
#include "core/run_loop.h"
#include "frontend/ui/pass.h"
#include "mesa_window.h"
#include "support/clicking.h"
#include "support/library_scenes.h"
#include "support/pictures.h"
#include "support/room_scene.h"
#include "support/vulkan_window.h"

using namespace frontend;

namespace {

/// One frame, for a presenter that has seen all the stops before it.
struct Stop {
    // It names the picture file in `keep` and appears in a failure's message.
    std::string scene;
    display::ScreenImages screens;
    // The texture changes of every frame painted since the stop before, with the meshes of the
    // last frame alone. It is therefore of use only to a presenter that was given the earlier
    // stops in order.
    display::OverlayFrame overlay;
    std::vector<gui::Element> elements;
};

// Walks one app through its windows and records what it shows. The `paint` function holds `this`,
// so a tour must stay where it was constructed; `tour_on` takes out the stops and leaves the tour
// in place.
struct Tour : Clicking {
    explicit Tour(gui::Canvas screen) {
        canvas = screen;
        paint = [this](const display::OverlayFrame& frame) {
            // Texture updates and frees are changes, so those of frames between two stops have to
            // be added up: an upload lost here would be missing from later stops. Meshes describe
            // a whole frame, so the newest ones replace the rest.
            std::ranges::copy(frame.texture_updates, std::back_inserter(unseen.texture_updates));
            std::ranges::copy(frame.textures_to_free, std::back_inserter(unseen.textures_to_free));
            unseen.meshes = frame.meshes;
        };
    }

    // Records the window as it stands, with the pointer still where the last `click` or `point_at`
    // left it. The exchange empties `unseen`, so that no texture change is handed over twice.
    void stop_at(std::string scene) {
        settle();
        stops.push_back(
            {scene, screens_to_present(app), std::exchange(unseen, {}), app.window.gui->elements()});
        // Only after the recording, so that the next scene does not begin with the pointer on an
        // element of this one.
        move_mouse(0, 0);
    }

    // Must be the first part of the tour: it fills the library that the game settings are opened
    // from, and writes the picture that the camera setting uses.
    void through_the_library() {
        stage();
        stop_at("welcome");
        fill_library(app);
        stop_at("library");

        base::Image sunset{256, 160};
        // A gradient with a row in `i / 256` and a column in `i % 256`. It runs from (90, 0, 220)
        // in the first pixel to (249, 127, 61) in the last, so no channel overflows its byte.
        for (u32 i = 0; i < 256 * 160; ++i)
            sunset.rgba.insert(sunset.rgba.end(),
                               {u8(90 + i / 256), u8(i % 256 / 2), u8(220 - i / 256), 255});
        REQUIRE(base::write_png(folder / "sunset.png", sunset.rgba, sunset.width, sunset.height));
        app.settings.background = app.settings.camera_picture = folder / "sunset.png";
        // The texture appears some time after the setting changes. Without the wait the stop could
        // be recorded before the background is there.
        wait_until([&] { return app.ui.background_texture != nullptr; });
        rest_on({"Recompile again"});
        stop_at("picture");

        // The prompt and the message are put straight into the state of the interface, since
        // nothing in the tour recompiles a game or makes one fault.
        app.ui.recompile_prompt.emplace();
        stop_at("prompt");
        app.ui.recompile_prompt.reset();
        app.ui.message =
            "The game stopped on a fault. A read of 4 bytes at 0x00000010 found no memory there.";
        app.ui.fault_report = FaultReport{*app.ui.message};
        stop_at("message");
        click("OK");
    }

    void through_the_settings() {
        app.settings.camera = CameraChoice::Picture;
        click("Settings");
        stop_at("settings");
        click("Language");
        stop_at("list");
        // The steps that follow still look for elements by their English names, such as "Opacity"
        // and "Close", although another language has been chosen.
        click("French");
        point_at("Opacity");
        stop_at("settings-middle");
        click({"Circle pad down"});
        point_at("Default controller");
        stop_at("bindings");
        click("Close");

        // Opens the window for the second entry, so the library must hold at least two by now.
        app.ui.game_settings_for = {app.library.entries[1].program_id, app.library.entries[1].name};
        stop_at("game-settings");
        point_at("Follow the general settings in everything");
        stop_at("game-settings-end");
        click("Close");
    }

    void through_a_room() {
        click("Multiplayer");
        stop_at("multiplayer");
        stage([](UiFrame& frame) { frame.joining_room = true; });
        stop_at("joining");
        RoomView room = made_up_room();
        // The function keeps a reference to `room`, so the change to `download_play` below reaches
        // the next frames without another call of `stage`.
        stage([&](UiFrame& frame) { frame.room_view = room; });
        stop_at("room");
        room.download_play = DownloadView{"Downloading the game.", 0.4f};
        stop_at("download");
        click("Close");
        // Takes away the function that refers to `room` before `room` goes out of scope.
        stage();
    }

    void over_a_game() {
        boot("cube");
        // Gives the game time to draw, so that the overlay is seen over its picture and not over
        // empty screens.
        for (int frame = 0; frame < 20; ++frame) core::run_frame(*app.game->system);
        // Set after the frames have run, as are the values below, so that the overlay shows fixed
        // text instead of a measurement.
        app.game->fps = 59.8f;
        app.settings.show_fps = app.pacing.turbo_active = true;
        app.hook_display.marks = {{80, 60, 0}, {160, 120, 1}};
        app.hook_display.pointer = HookPointer{220, 70, 1, "Ada"};
        app.hook_display.corner_text = "2 players, 18 ms";
        app.hook_display.banner_text = "Round 2";
        stop_at("overlay");

        // Clears the first overlay, so that the menu is recorded with just the notice beside it.
        app.hook_display = {};
        app.settings.show_fps = app.pacing.turbo_active = false;
        app.ui.notice = Notice{"Saved to slot 1", now};
        app.ui.menu_open = true;
        stage([](UiFrame& frame) {
            frame.state_slot_age = "saved 59 minutes ago";
            // One cheat with a description, one without, and one whose name has to be shortened or
            // wrapped to stay inside the window.
            frame.cheat_rows = {
                {"Wide view", "Draws a wider scene, to go with a top screen shape of 16:9.", true, true},
                {"Endless chimes", "", true},
                {"A cheat whose name is longer than any window that it could be shown in"}};
        });
        stop_at("menu");
        app.ui.notice.reset();
        click("Cheats");
        stop_at("cheats");

        app.ui.menu_open = app.ui.cheats_open = false;
        const core::KeyboardRequest request{"Your name", "Nobody", 8, {"Cancel", "I Forgot", "OK"}};
        // The frame gets a pointer to the local `request`, so no frame may be painted with this
        // function once `over_a_game` has returned.
        stage([&](UiFrame& frame) { frame.keyboard_request = &request; });
        stop_at("keyboard");
    }

    void through_the_chat() {
        // Has to come before any frame is painted here, because it replaces the function that
        // points to the keyboard request of `over_a_game`.
        stage();
        const auto set_chat = [&](const ChatShared& state) {
            app.chat.shared->with([&](ChatShared& shared) { shared = state; });
        };
        app.chat.identity.nickname = "Ada";
        // The first line is 6.1 seconds old and the others are new, so one picture shows lines of
        // different ages. The long run of one letter tests a word that has no place to break.
        const std::chrono::milliseconds fading(6100);
        const ChatShared lively{
            {{"21:02", "YRB", "Bob", "Quelqu'un pour une partie ?", now - fading},
             {"21:03", "YRB", "Ada", "J'arrive !", now, true},
             {"21:03", "CS", "Jean_Pierre",
              "Attendez-moi, je finis ce niveau et je vous rejoins "
              "dans la salle de Bob, aaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaah",
              now}},
            3,
            2,
            ChatStatus::Online};
        set_chat(lively);
        stop_at("chat-recent");
        press(platform::Key::F7);
        stop_at("chat");
        // Replaces the whole state, so the lines and counts above go back to their defaults and
        // only the status is set.
        set_chat({.status = ChatStatus::Outdated});
        stop_at("chat-outdated");
    }

    std::vector<Stop> stops;
    display::OverlayFrame unseen;
};

// The order matters: the settings need the library's entries, and the chat clears what the game
// left on the stage. The move is written out because a member of a local object is not moved by a
// plain return.
std::vector<Stop> tour_on(gui::Canvas canvas) {
    Tour tour(canvas);
    tour.through_the_library();
    tour.through_the_settings();
    tour.through_a_room();
    tour.over_a_game();
    tour.through_the_chat();
    return std::move(tour.stops);
}

// The shared part must exceed 1 both across and down, which forgives rounding and borders that
// touch. Boxes from 0 to 100 and from 99.5 to 150 share 0.5 and pass; had the second begun at 98,
// they would share 2. For boxes that are apart the result is negative.
bool overlap(display::ScreenRect a, display::ScreenRect b) {
    return std::min(a.x + a.width, b.x + b.width) - std::max(a.x, b.x) > 1 &&
           std::min(a.y + a.height, b.y + b.height) - std::max(a.y, b.y) > 1;
}

// Only the sides are checked against the view, as a part that scrolls may hold elements above or
// below it. Elements that belong to no window are still checked at the sides, but not for
// overlaps.
void check_layout(std::span<const gui::Element> elements) {
    for (const gui::Element& element : elements) {
        const auto [box, view] = std::pair(element.box, element.view);
        INFO(element.name);
        if (box.x < view.x - 1 || box.x + box.width > view.x + view.width + 1)
            FAIL_CHECK("is cut off at the side");
        for (const gui::Element& other : elements) {
            // Elements of one window, or of one part of it that scrolls, share their view.
            const bool neighbours = &other < &element && other.view == view && other.window == element.window;
            if (neighbours && !element.window.empty() && overlap(box, other.box))
                FAIL_CHECK("overlaps ", other.name);
        }
    }
}

void keep(std::span<const Stop> stops, gui::Canvas canvas) {
    if (!base::environment_variable("MORVEK_TEST_PICTURES")) return;
    const auto [width, height] = canvas.size;
    // Mesa's buffer is square, so its side has to be the longer one of the canvas. One window
    // shows all the stops in turn, since each overlay builds on the textures of those before.
    MesaWindow mesa(std::max(width, height));
    for (const Stop& stop : stops) {
        mesa.show(width, height, {}, stop.screens, stop.overlay);
        std::vector<u8> rgba;
        for (u32 i = 0; i < width * height; ++i) {
            const auto [red, green, blue] = mesa.at(i % width, i / width);
            rgba.insert(rgba.end(), {u8(red), u8(green), u8(blue), 255});
        }
        keep_picture(fmt::format("menus/{}x{}@{}/{}", width, height, canvas.scale, stop.scene), rgba, width,
                     height);
    }
}

} // namespace

// The layout is checked on the elements' boxes alone, so nothing is drawn here unless the pictures
// are to be kept.
TEST_CASE("in no window does anything overlap or run over the side, whatever the screen") {
    const gui::Canvas screens[] = {{{320, 360}, 1},     {{400, 480}, 1},   {{800, 960}, 1},  {{800, 960}, 2},
                                   {{1200, 900}, 1.5f}, {{2560, 1440}, 1}, {{2560, 1440}, 2}};
    for (const gui::Canvas canvas : screens) {
        const std::vector<Stop> stops = tour_on(canvas);
        for (const Stop& stop : stops) {
            INFO(stop.scene, " at ", canvas.size.width, "x", canvas.size.height);
            check_layout(stop.elements);
        }
        keep(stops, canvas);
    }
}

TEST_CASE("Vulkan shows every window as OpenGL does") {
    for (const f32 scale : {1.0f, 2.0f}) {
        const std::vector<Stop> stops = tour_on({{800, 960}, scale});
        // Both presenters are new for each scale, because the first stop of a tour assumes that no
        // textures exist yet.
        VulkanWindow vulkan;
        MesaWindow mesa;
        vulkan.resize(800, 960);
        vulkan.start_presenter();
        for (const Stop& stop : stops) {
            INFO(stop.scene, " at scale ", scale);
            mesa.show(800, 960, {}, stop.screens, stop.overlay);
            // An empty string means success. A failure ends the test here, as later stops would
            // lack the textures of this one.
            REQUIRE(vulkan.present(stop.screens, stop.overlay) == "");
            REQUIRE(vulkan.shows([&](u32 x, u32 y) { return mesa.at(x, y); }));
        }
    }
}
