/*
 * Draws single settings as toggles, sliders, drop-down lists or radio buttons, most with a help
 * text. Each function gets a reference and writes the new value through it at once, so the caller
 * decides whose setting changes and needs no result back. None of them checks whether its setting
 * has an effect at present: disabling a row is up to the caller. The lists go through
 * choice_widget, which finds the current value among the choices offered.
 */
#include "frontend/ui/windows/setting_widgets.h"

#include "frontend/gui/layout.h"
#include "frontend/gui/text.h"

namespace frontend {

void hardware_rasterizer_widget(bool& on) {
    gui::toggle("Draw the 3D on the GPU", on);
}

void resolution_widget(u32& resolution) {
    // The number multiplies both width and height, so the pixels grow with its square: 4x draws 16
    // times as many as 1x, and 8x draws 64 times. The format shows a 2 as "2x".
    gui::slider("Resolution", resolution, {1, 8, "%ux"});
    gui::help("How many times the console's resolution the 3D is drawn at. Past what the window shows, the "
              "extra pixels smooth the edges, at a cost to the GPU that grows fast.");
}

void texture_packs_widget(bool& on) {
    gui::toggle("Texture packs", on);
    gui::help("Draw a game's texture pack, put in the textures folder of the game's mods folder.");
}

// The toggle does not look at the renderer or the rasterizer that its help names. graphics_section
// disables it when either is missing.
void frame_interpolation_widget(bool& on) {
    gui::toggle("Frame interpolation", on);
    gui::help("A game at 30 frames a second gets a picture drawn in between each two of its own, with "
              "everything halfway between where it was in both, so it moves at 60. The screens show a 60th "
              "of a second late. It takes the 3D drawn on the GPU and the Vulkan presenter.");
}

void scale_widget(u32& scale) {
    // A window that grew during the drag would move the slider away under the mouse.
    gui::slider("Window scale", scale, {.min = 1, .max = 6, .sets_on_release = true});
}

void layout_widget(display::Layout& layout) {
    using enum display::Layout;
    // The list must hold each layout a setting can have. For a value that is missing, the search
    // in choice_widget ends one past the last label. The order here is the order on screen and has
    // no bearing on the value stored.
    choice_widget("Screens", layout,
                  {{stacked, "Top over bottom"},
                   {side_by_side, "Screens side by side"},
                   {large_top, "Big top screen, small bottom one"},
                   {top_only, "Top screen only"},
                   {bottom_only, "Bottom screen only"}});
}

void orientation_widget(display::Orientation& orientation) {
    using enum display::Orientation;
    // The choices name compass directions and the labels give the turn clockwise from north, so a
    // new entry has to keep the two in step.
    choice_widget("Rotation", orientation,
                  {{north, "0 degree"}, {east, "90 degree"}, {south, "180 degree"}, {west, "270 degree"}});
}

void filter_widget(display::Filter& filter) {
    using enum display::Filter;
    choice_widget("Filter", filter, {{smooth, "Smooth"}, {sharp, "Sharp"}, {pixels, "Pixels"}});
    gui::help("How the screens' pixels look scaled up: smooth, sharp with soft edges, or plain squares.");
}

void integer_scale_widget(bool& on) {
    gui::toggle("Scale by whole numbers only", on);
    gui::help("Every pixel gets the same size, with a border around the screens.");
}

void top_shape_widget(display::TopShape& shape) {
    using enum display::TopShape;
    choice_widget("Top screen shape", shape,
                  {{console, "The console's, 5:3"}, {wide16x9, "16:9"}, {wide21x9, "21:9"}});
    gui::help("Shows the top screen wider than the console's. Games still draw it at the console's shape, so "
              "only turn this on with a widescreen code for the game, which draws a wider scene to match.");
}

// The enumerators are brought in inside each function, not for the whole file, because
// display::Layout has a side_by_side too and the two names would clash.
void stereo_widget(display::Stereo& stereo) {
    using enum display::Stereo;
    choice_widget("3D", stereo,
                  {{off, "Off"},
                   {anaglyph, "Red and cyan glasses"},
                   {side_by_side, "Side by side"},
                   {half_side_by_side, "Side by side, half width"},
                   {interlaced, "Alternate rows"}});
    gui::help("The top screen in 3D, for games that draw it: red and cyan for glasses of those colors, side "
              "by side for 3D TVs and headsets, alternate rows for passive 3D monitors. Off, games draw "
              "flat, as with the console's 3D slider down.");
}

void depth_3d_widget(u32& percent) {
    // The doubled percent sign prints one, so a value of 70 reads as "70%".
    gui::slider("Depth", percent, {0, 100, "%u%%"});
    gui::help("The console's 3D slider, how deep games draw the 3D.");
}

void language_widget(Language& language) {
    using enum Language;
    // The labels are in English whatever language is chosen, and the choice is stored as the
    // enumerator, so rewording or moving an entry leaves saved choices alone.
    choice_widget("Language", language,
                  {{japanese, "Japanese"},
                   {english, "English"},
                   {french, "French"},
                   {german, "German"},
                   {italian, "Italian"},
                   {spanish, "Spanish"},
                   {chinese_simplified, "Chinese (Simplified)"},
                   {korean, "Korean"},
                   {dutch, "Dutch"},
                   {portuguese, "Portuguese"},
                   {russian, "Russian"},
                   {chinese_traditional, "Chinese (Traditional)"}});
    gui::help("The console's system language, which titles pick their localised text and files by. It "
              "changes with the next game started, or Reset.");
}

// Two buttons show one bool, the second as its opposite. The second reads the value after the
// first may have set it, so they never both appear chosen after a click on the first.
void recompiled_widget(bool& recompiled) {
    gui::group([&] {
        // Takes away the space between the two, so that they read as one choice. It ends with the
        // group.
        const gui::Spacing together({0, 0});
        if (gui::radio_button("Recompiled code when there is some", recompiled)) recompiled = true;
        if (gui::radio_button("Interpreter only", !recompiled)) recompiled = false;
    });
}

} // namespace frontend
