/*
 * Turns the front end's state into the configuration that a console boots with. Command-line
 * arguments are weighed against the settings in force, and the enhancement lists are keyed anew on
 * the way, from text to title numbers. The nickname is taken from `app.settings`, while the other
 * preferences come from `in_force`, so the two must not be mixed up.
 */
#include "frontend/boot/config.h"

#include "base/text.h"

namespace frontend {

namespace {

/// Keys that are no hexadecimal number are left out; of two that are the same number, the later one wins.
std::map<u64, std::vector<std::string>> enhancements_by_title(const Settings& settings) {
    std::map<u64, std::vector<std::string>> by_title;
    for (const auto& [key, names] : settings.enhancements)
        if (const auto title_id = base::parse_integer<u64>(key, 16)) by_title[*title_id] = names;
    return by_title;
}

} // namespace

core::BootConfig boot_config_from_app(const App& app, const Settings& in_force) {
    const CommandLine& args = app.args;
    // The interpreter argument beats the setting. The linked title and the recompiled path depend
    // on this result too, so a boot with the interpreter is handed neither of them.
    const bool recompiled = in_force.recompiled && !args.interpreter;
    return {
        .new3ds_requested = args.new3ds,
        .language = static_cast<u8>(in_force.language),
        .nickname = player_name(app.settings),
        .console_id = in_force.console_id,
        .depth_3d = slider_in_force(in_force),
        .data_dir = app.data_dir,
        .enhancements = enhancements_by_title(in_force),
        .recompiled = recompiled,
        .linked_title = recompiled ? app.linked_title : nullptr,
        .recompiled_path = recompiled ? args.recompiled_path : std::nullopt,
        .hardware_rasterizer =
            args.rasterizer ? args.rasterizer == Rasterizer::hardware : in_force.hardware_rasterizer,
        .resolution = in_force.resolution,
        .texture_packs = in_force.texture_packs,
        .frame_interpolation = in_force.frame_interpolation,
    };
}

std::filesystem::path user_dir(const std::optional<std::filesystem::path>& data_dir) {
    return data_dir.value_or("") / "user";
}

} // namespace frontend
