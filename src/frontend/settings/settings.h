// The user's whole configuration as one plain value, with what single titles override. `App` owns it and the
// main thread changes it in place; `store.h` brings it to and from its file. No field is bounded beyond its
// type: whoever uses a number limits it.
#pragma once

#include <filesystem>
#include <map>
#include <optional>
#include <string>
#include <vector>

#include "frontend/settings/bindings.h"
#include "frontend/settings/choices.h"

namespace frontend {

/// What one title has of its own. Each field that is set replaces the general setting of the same name.
struct GameSettings {
    std::optional<bool> hardware_rasterizer;
    std::optional<u32> resolution;
    std::optional<bool> texture_packs;
    std::optional<bool> frame_interpolation;
    std::optional<u32> scale;
    std::optional<display::Layout> layout;
    std::optional<display::Orientation> orientation;
    std::optional<display::Filter> filter;
    std::optional<bool> integer_scale;
    std::optional<display::TopShape> top_shape;
    std::optional<display::Stereo> stereo;
    std::optional<u32> depth_3d;
    std::optional<Language> language;
    std::optional<bool> recompiled;

    bool operator==(const GameSettings&) const = default;
};

struct Settings {
    /// The folder that the library lists.
    std::optional<std::filesystem::path> games;
    /// Takes effect at the next start of the program.
    display::BackendKind renderer = display::BackendKind::Vulkan;

    // These take effect when a title starts.
    Language language = Language::french;
    bool hardware_rasterizer = true;
    /// How many times the console's resolution the 3D is drawn at.
    u32 resolution = 3;
    bool texture_packs = true;
    /// Draw a picture between each two frames of a title that runs at 30 a second.
    bool frame_interpolation = false;
    bool recompiled = true;

    // The window.
    u32 scale = 2;
    display::Layout layout = display::Layout::stacked;
    display::Orientation orientation = display::Orientation::north;
    display::Filter filter = display::Filter::smooth;
    bool integer_scale = false;
    display::TopShape top_shape = display::TopShape::console;
    display::Stereo stereo = display::Stereo::off;
    /// The console's 3D slider, in percent.
    u32 depth_3d = 50;
    bool swap_eyes = false;
    bool show_fps = false;
    /// The picture behind the library.
    std::optional<std::filesystem::path> background;
    f32 background_opacity = 0.35f;

    // Sound, controls and devices.
    f32 volume = 1;
    bool mute = false;
    Keys keys;
    PadButtons pad;
    CameraChoice camera = CameraChoice::Webcam;
    std::optional<std::filesystem::path> camera_picture;
    MicrophoneChoice microphone = MicrophoneChoice::Nothing;

    // By `title_key`. Keys of another form are kept as they were read.
    /// The enhancements that are switched on, in the order in which they were.
    std::map<std::string, std::vector<std::string>> enhancements;
    std::map<std::string, GameSettings> per_game;

    // Playing with others.
    std::string nickname;
    /// 0 until start-up has chosen one.
    u64 console_id = 0;
    std::string room_address;
    std::string room_name;
    u16 room_port = 24873;

    /// As for any float, a volume or opacity that is not a number equals nothing.
    bool operator==(const Settings&) const = default;
};

/// Like `==`, but floats are compared by their bits, so one that is not a number equals itself.
bool same_settings(const Settings& a, const Settings& b);

/// Copies to `onto` what has changed from `before` to `now`, down to a single key or a title's single
/// setting.
void put_changes(const Settings& before, const Settings& now, Settings& onto);

/// A title id as the settings, and the names of files, spell it: 16 upper-case hexadecimal digits.
std::string title_key(u64 program_id);

/// Also true for an entry that overrides nothing.
bool has_game_settings(const Settings& settings, u64 program_id);

/// The settings with the title's own over them; without a title, a plain copy.
Settings effective_game_settings(const Settings& settings, std::optional<u64> program_id);

/// The title's key stays when its last enhancement goes.
void switch_enhancement(Settings& settings, u64 program_id, const std::string& name, bool on);

/// The factor for every output sample, 0 to 1.
f32 volume_in_force(const Settings& settings);

/// Where the console's 3D slider stands, 0 to 1.
f32 slider_in_force(const Settings& settings);

/// The nickname as the console can hold it, and never empty.
std::string player_name(const Settings& settings);

/// Trimmed, and cut to the 10 characters of a console user's name.
std::string cut_nickname(std::string_view nickname);

} // namespace frontend
