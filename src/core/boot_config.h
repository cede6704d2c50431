// Everything that a `System` needs to know besides the title's image. The front end fills it from the
// settings, the command line and the files beside the title; the `System` keeps it whole.
#pragma once

#include <array>
#include <filesystem>
#include <map>
#include <optional>
#include <string>
#include <vector>

#include "base/types.h"
#include "core/region.h"

namespace contract {
struct LinkedTitle;
}

namespace core {

/// Counted in UTF-16 units.
inline constexpr size_t max_nickname_length = 10;

/// What a Download Play child is told about its host: the host's address (6 bytes), then the passphrase.
using DlpLaunchParameter = std::array<u8, 16>;

struct BootConfig {
    // The console.
    bool new3ds = false;
    bool new3ds_requested = false;
    ConsoleRegion region = ConsoleRegion::america;
    /// The console's own code: 0 Japanese, 1 English, 2 French and so on.
    u8 language = 1;
    /// The user's name.
    std::string nickname = "Player";
    u64 console_id = 0;
    /// Where the clock starts, in local milliseconds since 1900; without it, at the computer's time.
    std::optional<u64> clock;
    /// The 3D slider, 0 to 1.
    f32 depth_3d = 0;

    // What comes with the title.
    /// The folder in which saves, mods and cheats lie.
    std::optional<std::filesystem::path> data_dir;
    /// The folder of the saves and the SD card; without it, "user" in `data_dir`.
    std::optional<std::filesystem::path> user_dir;
    std::optional<std::filesystem::path> update_file;
    std::vector<std::filesystem::path> dlc_files;
    std::optional<std::filesystem::path> dlp_child_file;
    std::optional<DlpLaunchParameter> dlp_launch_parameter;
    /// The names of the enhancements that are switched on, by title id.
    std::map<u64, std::vector<std::string>> enhancements;

    // How the title's code runs.
    /// False leaves everything to the interpreter.
    bool recompiled = true;
    /// The recompiled title that is part of this program, if there is one.
    const contract::LinkedTitle* linked_title = nullptr;
    /// A module library, or a folder that holds one, named on the command line.
    std::optional<std::filesystem::path> recompiled_path;
    /// Skip the time that a title spends waiting in a loop.
    bool spin_detection = true;

    // How the title's 3D is drawn.
    bool hardware_rasterizer = false;
    /// How many times the console's resolution the hardware renderer draws at.
    u32 resolution = 1;
    bool texture_packs = false;
    bool frame_interpolation = false;
};

} // namespace core
