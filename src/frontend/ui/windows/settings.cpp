/*
 * Draws the settings window as one column of sections, from the games folder down to the
 * controller. Values are edited in place in the frame's settings, which the sections share, so a
 * change made in one row is seen by the rows drawn after it. Choosing a file or folder is
 * different: the row pushes a command and shows the stored path. Rows that depend on another
 * setting are disabled by a gui::Enabled object that lasts for its scope, or are left out.
 */
#include "base/text.h"
#include "frontend/ui/windows/bindings.h"
#include "frontend/ui/windows/setting_widgets.h"
#include "frontend/ui/windows/windows.h"

namespace frontend {

namespace {

// Used both to draw the window and to bring it to the front, so the two must keep sharing it.
constexpr std::string_view window_name = "Settings";

using OptionalPath = std::optional<std::filesystem::path>;

constexpr std::string_view choose = "Choose…", remove = "Remove";

void note(std::string_view text) {
    gui::text(text, gui::style::weak);
}

// Takes a share where 1 is the whole and rounds to a whole number: 0.35 becomes "35%".
std::string percent_label(f64 value) {
    return fmt::format("{:.0f}%", value * 100);
}

// For rows where the folder does not matter. An unset path stays unset, so path_row still shows
// "none".
OptionalPath file_name_of(const OptionalPath& path) {
    return path ? OptionalPath(path->filename()) : std::nullopt;
}

/// The path, and "Choose…" at the row's end, or before `reserved` points that are left free there.
void path_row(UiFrame& frame, const OptionalPath& shown, UiCommand command, f32 reserved = 0) {
    // Rows have a "Choose…" button with the same label, and the kind of command tells them apart.
    // Two rows with the same kind of command in one window would share an identity.
    const gui::Identity identity(command.index());
    const f32 buttons = gui::button_width(choose) + reserved;
    // With a room of 400, buttons of 80 and a spacing of 8, the path gets 312 points. In a very
    // narrow window the difference can fall below zero, so at least 1 point is kept.
    const f32 width = std::max(gui::room() - buttons - gui::spacing.x, 1.0f);
    if (shown)
        gui::label(base::lossy_utf8(base::path_to_text(*shown)), {}, width, gui::Cut::start);
    else
        gui::label("none", gui::style::weak, width);
    gui::beside();
    gui::align(buttons);
    // The command is moved away here, so anything that reads it, such as its index above, has to
    // come earlier.
    if (gui::button(choose)) frame.commands.push_back(std::move(command));
}

/// The picture's row stands beside its label if there is room for a name and two buttons, else below it.
void picture_label(std::string_view text) {
    constexpr f32 min_row_width = 400;
    if (gui::room() >= min_row_width)
        gui::form_label(text);
    else
        gui::text(text);
}

void graphics_section(Settings& settings) {
    using display::BackendKind;
    choice_widget("Presented with", settings.renderer,
                  {{BackendKind::Vulkan, "Vulkan"}, {BackendKind::OpenGl, "OpenGL"}});
    hardware_rasterizer_widget(settings.hardware_rasterizer);
    {
        // Covers the three rows down to the closing brace. The renderer's condition is added after
        // the first two, so it applies to frame interpolation alone, which needs both. A disabled
        // row keeps its value for when it is enabled again.
        const gui::Enabled on_gpu(settings.hardware_rasterizer);
        resolution_widget(settings.resolution);
        texture_packs_widget(settings.texture_packs);
        const gui::Enabled with_vulkan(settings.renderer == BackendKind::Vulkan);
        frame_interpolation_widget(settings.frame_interpolation);
    }
    scale_widget(settings.scale);
    layout_widget(settings.layout);
    orientation_widget(settings.orientation);
    filter_widget(settings.filter);
    integer_scale_widget(settings.integer_scale);
    top_shape_widget(settings.top_shape);
    stereo_widget(settings.stereo);
    {
        // The depth means nothing while the 3D is off. The scope ends before "Swap eyes", which
        // stays enabled.
        const gui::Enabled in_3d(settings.stereo != display::Stereo::off);
        depth_3d_widget(settings.depth_3d);
    }
    gui::toggle("Swap eyes", settings.swap_eyes);
    gui::help("Each eye gets the other's picture, for viewing cross-eyed, glasses worn the other way round, "
              "or a monitor whose rows start with the other eye.");
    note("F9 switches them while playing, F10 between the top and the bottom screen alone.");
    note("The presenter changes the next time Morvek starts, the 3D with the next game.");
}

void emulation_section(UiFrame& frame) {
    Settings& settings = frame.settings;
    language_widget(settings.language);

    choice_widget("Cameras", settings.camera,
                  {{CameraChoice::Webcam, "The computer's camera"},
                   {CameraChoice::Picture, "A picture"},
                   {CameraChoice::Nothing, "Nothing"}});
    gui::help(
        "What the console's cameras see. The computer's camera turns on only while a game takes pictures.");
    // The row is left out for the other choices, but the stored picture is kept and shows again
    // when this one returns.
    if (settings.camera == CameraChoice::Picture) {
        picture_label("Picture");
        path_row(frame, file_name_of(settings.camera_picture), ui_command::ChooseCameraPicture{});
    }

    choice_widget(
        "Microphone", settings.microphone,
        {{MicrophoneChoice::Computer, "The computer's microphone"}, {MicrophoneChoice::Nothing, "Nothing"}});
    gui::help(
        "What the console's microphone hears. The computer's microphone is open only while a game listens, "
        "which some do all the time. Holding M blows into it either way, for games that ask you to.");

    recompiled_widget(settings.recompiled);
    note("It changes with the next game started, or Reset.");
}

void sound_section(Settings& settings) {
    gui::slider("Volume", settings.volume);
    gui::toggle("Mute", settings.mute);
}

void interface_section(UiFrame& frame) {
    Settings& settings = frame.settings;
    gui::toggle("Show the frame rate", settings.show_fps);

    picture_label("Library background");
    // Passes the width of "Remove" and one spacing as the reserve, so that the button below fits
    // on the same line. Without a picture there is no such button, and "Choose…" moves to the
    // row's end. The two conditions must stay the same.
    path_row(frame, file_name_of(settings.background), ui_command::ChooseLibraryPicture{},
             settings.background ? gui::spacing.x + gui::button_width(remove) : 0);
    if (settings.background) {
        gui::beside();
        // Removing takes effect at once, without a command, since there is no file to ask for.
        if (gui::button(remove)) settings.background.reset();
    }

    // Looks at the picture after "Remove" may have cleared it, so the slider is disabled in the
    // same frame.
    const gui::Enabled with_picture(settings.background.has_value());
    gui::slider("Opacity", settings.background_opacity, percent_label(settings.background_opacity));
}

void controls_section(UiFrame& frame) {
    key_binding_grid(frame.settings.keys, frame.ui);
    if (gui::button("Default controls")) {
        // An empty initializer brings back the defaults of the type, for the whole table at once.
        // The binding in progress is dropped with the old table, so that it does not carry over
        // into the new one.
        frame.settings.keys = {};
        frame.ui.binding_key.reset();
    }
    note("Drag with the right mouse button to tilt the console, for games that use the motion sensors.");
}

void controller_section(UiFrame& frame) {
    button_binding_grid(frame.settings.pad, frame.ui);
    note("The circle pad is the left stick, and Home opens the menu over the game.");
    if (gui::button("Default controller")) {
        // Works as the keyboard's button does, with the controller's own table and its own binding
        // in progress. Neither reset touches the other's.
        frame.settings.pad = {};
        frame.ui.binding_button.reset();
    }
}

void settings_panels(UiFrame& frame) {
    // The title is tested first because it is unset when no game is there to ask about, and the
    // second test reads its value.
    if (frame.title && has_game_settings(frame.settings, *frame.title)) {
        note("This game has settings of its own, which go over these. They are in Settings for this game, in "
             "the menu.");
        gui::gap(6);
    }
    gui::text("Games", gui::style::heading);
    // The games folder is shown with its full path, unlike the pictures, which show the file name
    // alone.
    path_row(frame, frame.settings.games, ui_command::ChooseGamesFolder{});
    gui::section("Graphics");
    graphics_section(frame.settings);
    gui::section("Emulation");
    emulation_section(frame);
    gui::section("Sound");
    sound_section(frame.settings);
    gui::section("Interface");
    interface_section(frame);
    gui::section("Controls");
    controls_section(frame);
    gui::section("Controller");
    controller_section(frame);
}

} // namespace

void open_settings(UiState& ui) {
    ui.settings_open = true;
    gui::bring_to_front(window_name);
}

void show_settings(UiFrame& frame) {
    // Takes the full height of the screen.
    gui::window(
        {.name = window_name, .width = 460, .height = gui::screen_size().y, .open = &frame.ui.settings_open},
        [&] { settings_panels(frame); });
}

} // namespace frontend
