// Which handler serves which service name.
#pragma once

#include <string_view>

#include "core/services/ipc.h"

/// Names match byte for byte. Null when no handler takes the name.
Handler* find_handler(std::string_view service);
