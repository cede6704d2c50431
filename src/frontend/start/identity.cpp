/*
 * Fills in the console's id and nickname, first from the settings and then from the environment.
 */
#include "frontend/start/identity.h"

#include <random>

#include "base/environment.h"
#include "frontend/settings/store.h"

namespace frontend {

namespace {

/// Odd, and so never the 0 that stands for none.
u64 random_console_id() {
    std::random_device device;
    return std::uniform_int_distribution<u64>{}(device) | 1;
}

} // namespace

void settle_identity(Settings& settings) {
    if (settings.console_id == 0) {
        settings.console_id = random_console_id();
        save_settings(settings);
    }
    // Must follow the save above, which has already taken its copy of the settings, so that the
    // lasting id is what it writes.
    if (base::environment_variable("YRB_UNIQUE_CONSOLE_ID") == "1") settings.console_id = random_console_id();
    if (const auto nickname = base::first_given_variable({"YRB_UDS_NICK"}))
        settings.nickname = cut_nickname(*nickname);
}

} // namespace frontend
