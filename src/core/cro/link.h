// Links imports with exports. A module can import a name from whichever module exports it. Or it names the
// module, and imports an export by its index, or any place in that module.
#pragma once

#include "core/cro/image.h"
#include "core/cro/registry.h"

namespace core {

/// What a rebased module offers.
CroModule describe_module(CroImage& image, bool auto_link);

/// Resolves what it can of a new module's imports, and notes the names that nobody exports.
void link_imports(CroRegistry& registry, CroImage& importer);

/// Writes into the executable the addresses that the module has for it.
void link_executable(CroImage& module, const CroImage& executable);

/// Resolves the open imports of an older module that `exporter` satisfies.
void link_to(memory::Memory& memory, CroModule& module, const CroModule& exporter);

/// Leads the imports that `exporter` may have satisfied to the module's handler for missing ones.
void unlink_from(memory::Memory& memory, CroModule& module, const CroModule& exporter);

} // namespace core
