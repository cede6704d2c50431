// What a maintainer needs first when a game misbehaves, as a text for the clipboard.
#pragma once

#include <string>
#include <string_view>

namespace core {
struct System;
}

namespace frontend {

/// The game, the computer, two lines for the user to fill in, and the end of the log.
std::string problem_report(std::string_view name, const core::System& system);

} // namespace frontend
