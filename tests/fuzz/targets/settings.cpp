// The settings file: read, written and read again, then used for a boot, the window and the menus.
// Watches: frontend/settings/*.cpp frontend/boot/config.cpp frontend/window/size.cpp base/text.cpp
// Watches: frontend/ui/windows/@(*setting*|bindings|multiplayer).cpp frontend/gui/@(fields|text).cpp
// Watches: display/screen_layout.cpp
#include "frontend/boot/config.h"
#include "frontend/settings/document.h"
#include "frontend/window/size.h"
#include "fuzz/target.h"
#include "support/clicking.h"

using namespace frontend;

namespace {

// Reads the input as a settings file, writes it and reads it again, then puts the settings to use.
// The written form must read back without faults and give the same text when written once more.
// After that, the settings as they apply to this title go through the boot's configuration, the
// window's size and the screen's layout, and are shown in the open menus of a staged app that is
// kept between inputs.
constexpr u64 title_id = 0x1100;

// NaN fails both comparisons, so it does not count as a fraction.
bool is_fraction(f32 value) {
    return value >= 0 && value <= 1;
}

struct SettingsFile : FuzzTarget {
    SettingsFile() { user.stage(); }

    Seeds seeds() override {
        Settings full{
            .games = "/games", .camera_picture = "a.png", .nickname = "Zoé \"Z\"", .console_id = UINT64_MAX};
        // The key is the title that use asks for, so these values come into force there. A depth
        // of 9 is far over the 1 that the boot's configuration may give.
        full.per_game[title_key(title_id)] = {
            .resolution = 2, .scale = 3, .stereo = display::Stereo::anaglyph, .depth_3d = 9};
        switch_enhancement(full, title_id, "60 FPS", true);
        return seeds_of_texts(
            {*serialize_settings(full),
             "volume = nan\nscale = 0xFFFF_FFFF # a\nkeys.a = 'KeyP'\nroom_name = \"\"\"\\u0001\n\"\"\"\n"
             "per_game = {'' = {layout = 'top_only'}}\n[[other]]\nday = 2020-01-01T00:00:00Z\n"});
    }

    void feed(Input input) override {
        // Faults are ignored in this first reading, as any text may have them; only the second
        // reading must have none.
        const Settings settings = deserialize_settings(base::text_of(input)).settings;
        const auto text = serialize_settings(settings);
        promised(text.ok(), "what was read can be written");
        const SettingsDocument again = deserialize_settings(*text);
        promised(again.faults.empty() && *serialize_settings(again.settings) == *text,
                 "what was written can be read");
        // NaN is not equal to itself, so settings that hold one would seem changed. The sum is NaN
        // if either of the two numbers is.
        promised(same_settings(again.settings, settings) ||
                     std::isnan(settings.volume + settings.background_opacity),
                 "nothing is lost on the way");
        use(settings);
    }

    void use(const Settings& settings) {
        App& app = user.app;
        app.settings = settings;
        // Otherwise, the picture behind the game would be opened.
        app.settings.background.reset();
        // A reference to the app's own copy, so the checks and the window work from the same
        // settings.
        const Settings& in_force = app.effective_settings = effective_game_settings(settings, title_id);
        promised(is_fraction(volume_in_force(in_force)) &&
                     is_fraction(boot_config_from_app(app, in_force).depth_3d),
                 "sliders stay between their ends");
        resize_window_for_layout(app);
        const platform::PixelSize size = window_size_for_layout(app, std::nullopt);
        promised(size.width > 0 && size.height > 0, "the window has a size");
        screen_quads(size.width, size.height, screen_view(app), true);

        // The windows are marked as open before the mouse is moved, and the title is the one whose
        // settings are in force.
        app.ui.settings_open = app.ui.multiplayer_open = true;
        app.ui.game_settings_for = GameSettingsTarget{title_id, "A game"};
        user.move_mouse(0, 0);
        // Taken and dropped, so that no command is left waiting for the next input.
        user.take_commands();
    }

    Clicking user;
};

const Listed<SettingsFile> listed("settings");

} // namespace
