/*
 * Turns the boot settings into a console's starting values: its clock, its user folder and its
 * handling of spin loops.
 */
#include "core/system.h"

namespace core {

// `memory` reads the member `config`, not the parameter that was moved from; this needs `config`
// to stay declared before `memory`.
System::System(BootConfig boot_config) : config(std::move(boot_config)), memory(config.new3ds) {
    clocks.clock_base_ms = config.clock ? *config.clock : host_time_ms();
    if (config.data_dir) fs.user_dir = *config.data_dir / fs.user_dir;
    // Comes second, so that an explicit `user_dir` replaces the one placed under `data_dir`.
    if (config.user_dir) fs.user_dir = *config.user_dir;
    if (!config.spin_detection) idle.next_check = end_of_time;
    recompiled.spin = spin_setting(config.spin_detection);
}

} // namespace core
