/*
 * Passes the player's input to a running console and answers the front end's questions, by setting
 * or reading fields of `System`. Sound and player messages are taken: the caller gets what has
 * gathered and an empty buffer stays behind. The other answers are looked up afresh on each call.
 * The title's id, name and product code first need a loaded title.
 */
#include "core/console.h"

#include <utility>

#include "core/loader/loader.h"
#include "core/saves/save_keeper.h"
#include "fs/smdh.h"

#include "core/system.h"

namespace core {

// Stands here because `delete` needs the whole type to run its destructor, and console.h only
// declares `System`.
void SystemDeleter::operator()(System* system) const {
    delete system;
}

void set_input(System& system, const PadInput& input) {
    system.hid.input = input;
}

const PadInput& input_of(const System& system) {
    return system.hid.input;
}

void set_3d_slider(System& system, f32 position) {
    // Stored first, as `write_3d_slider` is given no position of its own.
    system.config.depth_3d = position;
    write_3d_slider(system);
}

HostSampleBuffer take_samples(System& system) {
    return std::exchange(system.dsp.host_samples, {});
}

// Points into the applet's state and is no copy, so it is good only while `apt.keyboard` stays.
const KeyboardRequest* keyboard_request(const System& system) {
    return system.apt.keyboard ? &system.apt.keyboard->request : nullptr;
}

memory::Memory& guest_memory(System& system) {
    return system.memory;
}

bool shows_inbetween(const System& system) {
    return system.pacing.show_inbetween;
}

bool doubles_frame_rate(const System& system) {
    return system.pacing.doubles_frame_rate;
}

void end_inbetween(System& system) {
    system.pacing.show_inbetween = false;
}

std::optional<u64> program_id_of(const System& system) {
    if (!system.title.game) return std::nullopt;
    return system.kernel.program_id;
}

std::string title_name_of(const System& system) {
    // A missing title, a missing icon section and an icon that does not parse all end in the empty
    // name.
    const auto icon = system.title.game ? system.title.game->exefs_section("icon") : std::nullopt;
    const auto smdh = icon ? fs::parse_smdh(*icon) : std::nullopt;
    return smdh ? smdh->title : std::string{};
}

std::string_view product_code_of(const System& system) {
    return system.title.game ? system.title.game->header.product_code : std::string_view{};
}

std::optional<DlpLaunchParameter> dlp_launch_of(const System& system) {
    return system.config.dlp_launch_parameter;
}

bool is_saving(const System& system) {
    return system.fs.keeper && system.fs.keeper->is_saving();
}

bool wants_restart(const System& system) {
    // The successor counts only once the title has exited.
    return system.exited && system.apt.successor == Successor::same_title;
}

bool wants_other_program(const System& system) {
    return system.exited && system.apt.successor == Successor::other_program;
}

bool lacks_renderer(const System& system) {
    return system.config.hardware_rasterizer && !system.gpu.renderer;
}

bool runs_recompiled_code(const System& system) {
    return system.recompiled.registry.has_value();
}

bool runs_outdated_code(const System& system) {
    // Without a registry no recompiled code runs, so none can be outdated.
    const std::optional<CodeRegistry>& registry = system.recompiled.registry;
    return registry && contract::is_outdated(registry->code);
}

u64 elapsed_cycles(const System& system) {
    return system.cpu.cycles;
}

// A view of the console's own list, which is not emptied, unlike that of `take_player_messages`.
std::span<const std::string> fatal_errors(const System& system) {
    return system.diagnostics.fatal_errors;
}

std::vector<std::string> take_player_messages(System& system) {
    return std::exchange(system.diagnostics.untold, {});
}

} // namespace core
