// The keys of the settings file, each listed once and in the order of writing. `visit` is called with a key
// and the field that it stands for, of each record that is given; reading and writing walk the same lists.
#pragma once

#include "frontend/settings/settings.h"

namespace frontend {

/// The keys that hold one value. The four tables follow them in the file.
template <class Visit, Like<Settings>... S> void for_each_field(Visit&& visit, S&... settings) {
    // The dots expand to one field for each record: with one record the call is `visit("games",
    // a.games)`, with two it is `visit("games", a.games, b.games)`. A constant record gives
    // constant fields, which is how the writer uses the list.
    visit("games", settings.games...);
    visit("language", settings.language...);
    visit("renderer", settings.renderer...);
    visit("hardware_rasterizer", settings.hardware_rasterizer...);
    visit("resolution", settings.resolution...);
    visit("texture_packs", settings.texture_packs...);
    visit("frame_interpolation", settings.frame_interpolation...);
    visit("recompiled", settings.recompiled...);
    visit("scale", settings.scale...);
    visit("layout", settings.layout...);
    visit("orientation", settings.orientation...);
    visit("filter", settings.filter...);
    visit("integer_scale", settings.integer_scale...);
    visit("top_shape", settings.top_shape...);
    visit("stereo", settings.stereo...);
    visit("depth_3d", settings.depth_3d...);
    visit("swap_eyes", settings.swap_eyes...);
    visit("volume", settings.volume...);
    visit("mute", settings.mute...);
    visit("show_fps", settings.show_fps...);
    visit("background", settings.background...);
    visit("background_opacity", settings.background_opacity...);
    visit("camera", settings.camera...);
    visit("camera_picture", settings.camera_picture...);
    visit("microphone", settings.microphone...);
    visit("nickname", settings.nickname...);
    // Written in plain decimal, which may exceed TOML's highest integer. The reader's second
    // attempt looks for this key by name, so a new name here has to be given there too.
    visit("console_id", settings.console_id...);
    visit("room_address", settings.room_address...);
    visit("room_name", settings.room_name...);
    // A map or a record cannot join this list: the writer makes one `key = value` line of each
    // visit and has no such form for them. They get a table of their own.
    visit("room_port", settings.room_port...);
}

// The record's type selects the overload. A control missing from this list would be neither
// written nor read, so a new member of `Keys` needs a line here. The text is what files hold: with
// another one, the binding in an existing file is no longer found.
template <class Visit, Like<Keys>... S> void for_each_field(Visit&& visit, S&... keys) {
    visit("a", keys.a...);
    visit("b", keys.b...);
    visit("x", keys.x...);
    visit("y", keys.y...);
    visit("l", keys.l...);
    visit("r", keys.r...);
    visit("start", keys.start...);
    visit("select", keys.select...);
    visit("up", keys.up...);
    visit("down", keys.down...);
    visit("left", keys.left...);
    visit("right", keys.right...);
    visit("circle_up", keys.circle_up...);
    visit("circle_down", keys.circle_down...);
    visit("circle_left", keys.circle_left...);
    visit("circle_right", keys.circle_right...);
    visit("zl", keys.zl...);
    visit("zr", keys.zr...);
    visit("c_up", keys.c_up...);
    visit("c_down", keys.c_down...);
    visit("c_left", keys.c_left...);
    visit("c_right", keys.c_right...);
}

// The names are those of the keyboard's list, which does not clash because each list is written
// below its own header, `[keys]` or `[pad]`.
template <class Visit, Like<PadButtons>... S> void for_each_field(Visit&& visit, S&... pad) {
    visit("a", pad.a...);
    visit("b", pad.b...);
    visit("x", pad.x...);
    visit("y", pad.y...);
    visit("l", pad.l...);
    visit("r", pad.r...);
    visit("start", pad.start...);
    visit("select", pad.select...);
    visit("up", pad.up...);
    visit("down", pad.down...);
    visit("left", pad.left...);
    visit("right", pad.right...);
    visit("zl", pad.zl...);
    visit("zr", pad.zr...);
}

/// Here `visit` also gets the general setting that the field overrides.
template <class Visit, Like<GameSettings>... S> void for_each_override(Visit&& visit, S&... game) {
    // The pointer comes after the fields of all records and has to name the same setting as the
    // key. With it a visitor can reach the general value, as in `settings.*general`; the reader
    // and the writer accept the pointer and ignore it.
    visit("hardware_rasterizer", game.hardware_rasterizer..., &Settings::hardware_rasterizer);
    visit("resolution", game.resolution..., &Settings::resolution);
    visit("texture_packs", game.texture_packs..., &Settings::texture_packs);
    visit("frame_interpolation", game.frame_interpolation..., &Settings::frame_interpolation);
    visit("scale", game.scale..., &Settings::scale);
    visit("layout", game.layout..., &Settings::layout);
    visit("orientation", game.orientation..., &Settings::orientation);
    visit("filter", game.filter..., &Settings::filter);
    visit("integer_scale", game.integer_scale..., &Settings::integer_scale);
    visit("top_shape", game.top_shape..., &Settings::top_shape);
    visit("stereo", game.stereo..., &Settings::stereo);
    visit("depth_3d", game.depth_3d..., &Settings::depth_3d);
    visit("language", game.language..., &Settings::language);
    // What is not listed here, such as `volume` or `nickname`, is neither read nor written for a
    // single game. The order matters only for the written file, as the reader looks each key up by
    // name.
    visit("recompiled", game.recompiled..., &Settings::recompiled);
}

} // namespace frontend
