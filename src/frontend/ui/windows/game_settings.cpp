/*
 * Edits the settings a single game has of its own, each an optional value that falls back on the
 * general one. `open_per_game_settings` names the game, and that target also keeps the window open
 * until it is reset. In each frame the stored values are copied, the panel edits the copy, and the
 * copy is written back if it differs. The general settings are just read here.
 */
#include "frontend/ui/windows/setting_widgets.h"
#include "frontend/ui/windows/windows.h"

namespace frontend {

namespace {

// The window's fixed identity, by which it is also brought to the front. The visible title changes
// with the game.
constexpr std::string_view window_name = "Game settings";

/// A tick that makes the value the game's own, and the setting's usual control, which works only then.
template <class T>
void override_row(std::string_view key, std::optional<T>& own, T general, void (*widget)(T&)) {
    bool ticked = own.has_value();
    // The key is not shown but tells this checkbox from those of the other rows, so it must differ
    // from theirs.
    gui::checkbox(key, ticked, gui::Naming::hidden);
    gui::help("This game's own, rather than the general setting.");
    gui::beside(10);

    // A row just ticked has no value of its own yet and starts from the general one. One just
    // unticked shows the general value at once.
    T value = ticked ? own.value_or(general) : general;
    const gui::Enabled if_ticked(ticked);
    widget(value);
    // Unticking forgets the value: with 3 of its own and 2 in general, the game goes to 2, and a
    // later tick starts from 2 again.
    own = ticked ? std::optional(value) : std::nullopt;
}

void graphics_rows(GameSettings& own, const Settings& general) {
    override_row("hardware_rasterizer", own.hardware_rasterizer, general.hardware_rasterizer,
                 hardware_rasterizer_widget);
    override_row("resolution", own.resolution, general.resolution, resolution_widget);
    override_row("texture_packs", own.texture_packs, general.texture_packs, texture_packs_widget);
    override_row("frame_interpolation", own.frame_interpolation, general.frame_interpolation,
                 frame_interpolation_widget);
    override_row("scale", own.scale, general.scale, scale_widget);
    override_row("layout", own.layout, general.layout, layout_widget);
    override_row("orientation", own.orientation, general.orientation, orientation_widget);
    override_row("filter", own.filter, general.filter, filter_widget);
    override_row("integer_scale", own.integer_scale, general.integer_scale, integer_scale_widget);
    override_row("top_shape", own.top_shape, general.top_shape, top_shape_widget);
    override_row("stereo", own.stereo, general.stereo, stereo_widget);
    override_row("depth_3d", own.depth_3d, general.depth_3d, depth_3d_widget);
}

void per_game_settings_panel(GameSettings& own, const Settings& general) {
    gui::text("Tick what this game is to have of its own. The rest follows the general settings.",
              gui::style::weak);
    gui::section("Graphics");
    graphics_rows(own, general);
    gui::section("Emulation");
    override_row("language", own.language, general.language, language_widget);
    override_row("recompiled", own.recompiled, general.recompiled, recompiled_widget);

    gui::separator();
    gui::text("Where the 3D is drawn, its resolution, the texture packs, the language and what runs the code "
              "change the next time the game starts, or with Reset.",
              gui::style::weak);
    gui::gap(2);
    // Works only while something is set. The rows above are already drawn, so they show the change
    // in the next frame.
    if (gui::button("Follow the general settings in everything", {.enabled = own != GameSettings{}}))
        own = {};
}

} // namespace

void open_per_game_settings(UiState& ui, GameSettingsTarget target) {
    ui.game_settings_for = std::move(target);
    gui::bring_to_front(window_name);
}

void show_per_game_settings(UiFrame& frame) {
    auto& per_game = frame.settings.per_game;
    const std::string key = title_key(frame.ui.game_settings_for->title_id);
    // A game without an entry counts as one that has nothing of its own.
    const GameSettings stored = per_game.contains(key) ? per_game.at(key) : GameSettings{};
    GameSettings edited = stored;

    bool open = true;
    const std::string title = fmt::format("Settings for {}", frame.ui.game_settings_for->name);
    gui::window({.name = window_name, .title = title, .width = 420, .height = 540, .open = &open},
                [&] { per_game_settings_panel(edited, frame.settings); });
    // Done after the panel, and with the key already worked out, so an edit made in the frame of
    // closing is still stored below.
    if (!open) frame.ui.game_settings_for.reset();

    if (edited == stored) return;
    // A game with nothing of its own gets no entry, so the map does not fill up with empty ones.
    if (edited == GameSettings{})
        per_game.erase(key);
    else
        per_game[key] = edited;
}

} // namespace frontend
