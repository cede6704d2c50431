// A picture that needs no title, to try the way from guest memory to the window.
#pragma once

#include "core/boot_config.h"
#include "core/console.h"

namespace core {

/// Makes the top screen of a fresh console red and the bottom one blue.
OwnedSystem boot_test_pattern(BootConfig config);

} // namespace core
