// The front end's entry: everything from the command line to the end of the program.
#pragma once

#include <memory>
#include <span>
#include <string>

#include "frontend/hooks.h"

namespace contract {
struct LinkedTitle;
}

namespace frontend {

/// Once, on the main thread. `linked_title` may be null. Gives the exit code: 2 for a wrong command line, 1
/// when what it asks for cannot be started, else 0, however the title ended.
int run(std::span<const std::string> arguments, const contract::LinkedTitle* linked_title,
        std::unique_ptr<AppHooks> hooks);

} // namespace frontend
