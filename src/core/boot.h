// From a title's image to a console that is about to run its first instruction.
#pragma once

#include "base/result.h"
#include "core/boot_config.h"
#include "core/console.h"

namespace core {

/// Loads the title with the update, add-on content and mods that `config` names, on the model and in the
/// region that the title asks for. An extra that cannot be used is logged and left out; only a fault of the
/// title itself makes this fail.
base::Result<OwnedSystem> boot_console(BootConfig config, const std::filesystem::path& image);

} // namespace core
