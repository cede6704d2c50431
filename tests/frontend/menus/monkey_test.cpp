// Somebody who clicks and types at random, in a window that changes its size all the time.
#include <random>

#include <doctest/doctest.h>

#include "support/clicking.h"
#include "support/library_scenes.h"

using namespace frontend;
using platform::Key;

namespace {

// Each step is drawn from one generator with a fixed seed, and below() takes a plain remainder
// instead of a standard distribution, whose results differ between libraries. So a failing run can
// be repeated. open_something() flips the two flags at the end, and the stage in the test reads
// them when it fills a frame.
struct Monkey : Clicking {
    u32 below(size_t count) { return random() % count; }

    void aim_at_something() {
        const auto& elements = app.window.gui->elements();
        // The empty list has to be ruled out first, as below(0) would divide by zero. One time in
        // five the pointer goes to some pixel instead of the middle of an element.
        if (elements.empty() || below(5) == 0)
            return move_mouse(below(canvas.size.width), below(canvas.size.height));
        const display::ScreenRect box = elements[below(elements.size())].box;
        move_mouse(box.x + box.width / 2, box.y + box.height / 2);
    }

    void strike_a_key() {
        constexpr Key keys[] = {Key::Tab,     Key::Enter,     Key::Space,      Key::Escape,   Key::Backspace,
                                Key::ArrowUp, Key::ArrowDown, Key::ArrowRight, Key::PageDown, Key::End,
                                Key::KeyA,    Key::KeyV,      Key::KeyX,       Key::KeyZ};
        press(keys[below(std::size(keys))], {below(3) == 0, below(5) == 0});
    }

    void open_something() {
        UiState& ui = app.ui;
        switch (below(8)) {
        // Up to 2999 letters without a space, then a byte that is never valid in UTF-8 and a %s
        // that would matter if the text were taken for a format.
        case 0: ui.message = std::string(below(3000), 'm') + "\n\n\xFF%s ## 漢字"; break;
        case 1: ui.recompile_prompt.emplace(); break;
        case 2: ui.game_settings_for = GameSettingsTarget{below(3), "###"}; break;
        case 3: ui.cheats_open = true; break;
        case 4: asks_for_text = !asks_for_text; break;
        case 5: in_game = !in_game; break;
        default: ui.menu_open = !ui.menu_open; break;
        }
    }

    void act() {
        constexpr const char* texts[] = {"7", "-99999999999", "%n", "é🎮 ", "\xC3"};
        constexpr u32 sides[] = {1, 60, 240, 400, 800, 800, 800, 1300};
        switch (below(16)) {
        case 0: return open_something();
        case 1: canvas = {{sides[below(8)], sides[below(8)]}, 1 + below(5) * 0.25f}; return;
        // From -3 to 3. The float constant matters: below() is unsigned, so 0 - 3 in integers
        // would wrap to 4294967293.
        case 2: return turn_wheel(below(7) - 3.0f);
        case 3: return type(texts[below(std::size(texts))]);
        case 4:
        case 5:
        case 6: return strike_a_key();
        default:
            aim_at_something();
            set_mouse_button(true);
            // One time in four the pointer moves while the button is down, which makes a drag. The
            // button is released in either case, so that the next step starts with it up.
            if (below(4) == 0) aim_at_something();
            return set_mouse_button(false);
        }
    }

    std::mt19937 random{1};
    bool in_game = false, asks_for_text = false;
};

} // namespace

TEST_CASE_FIXTURE(Monkey,
                  "whatever the user does, the settings stay in range and the presenter gets sound frames") {
    std::map<u64, platform::PixelSize> textures;
    size_t faults = 0;
    paint = [&](const display::OverlayFrame& overlay) {
        for (const auto& update : overlay.texture_updates) {
            if (!update.position) textures[update.id] = {update.width, update.height};
            const auto [x, y] = update.position.value_or(std::array<u32, 2>{});
            // An update without a position has just set the size of its texture. One with a
            // position needs a texture from earlier, and at() throws if there is none.
            const auto [width, height] = textures.at(update.id);
            faults += x + update.width > width || y + update.height > height;
            faults += update.rgba.size() != update.width * update.height * 4;
        }
        for (const auto& mesh : overlay.meshes) {
            faults +=
                !textures.contains(mesh.texture) || std::ranges::max(mesh.indices) >= mesh.vertices.size();
            faults += mesh.clip.max_x > canvas.size.width || mesh.clip.max_y > canvas.size.height;
        }
        // Forgotten last, because the meshes of this same frame may still draw with them.
        for (const u64 id : overlay.textures_to_free) textures.erase(id);
    };
    fill_library(app);
    const core::KeyboardRequest request{"Hint", "Longer than allowed", 5, {"Same", "Same", ""}};
    stage([&](UiFrame& frame) {
        if (!in_game) return;
        frame.running = RunningGameView{"Game"};
        frame.title = 1;
        frame.cheat_rows = std::vector<CheatRow>(20, {"", "Notes"});
        if (asks_for_text) frame.keyboard_request = &request;
    });

    for (int step = 0; step < 1500; ++step) act();
    const Settings& settings = app.settings;
    CHECK(faults == 0);
    CHECK(textures.size() <= 3);
    CHECK((settings.resolution - 1 < 8 && settings.scale - 1 < 6 && settings.depth_3d <= 100));
    // Holds for 1 to 9: a slot of 0 wraps to the largest unsigned number and fails.
    CHECK(app.ui.state_slot - 1u < 9);
    CHECK(take_commands().size() > 20);
}
