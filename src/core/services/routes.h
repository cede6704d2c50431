// Which handler serves which service name.
#pragma once

#include <string_view>

#include "core/services/ipc.h"

/// Names match byte for byte. A name without a handler of its own goes to `misc_handle`.
Handler* find_handler(std::string_view service);
