// Brings imports and exports together. A module imports by name from whoever has the name, or from a module
// that it names, by an export's index or by any place in it.
#pragma once

#include "core/cro/image.h"
#include "core/cro/registry.h"

namespace core {

/// What a rebased module offers.
CroModule describe_module(CroImage& image, bool auto_link);

/// Resolves what it can of a new module's imports, and notes the names that nobody has.
void link_imports(CroRegistry& registry, CroImage& importer);

/// Writes the addresses into the executable that the module has for it.
void link_executable(CroImage& module, const CroImage& executable);

/// Resolves the open imports of an older module that `exporter` satisfies.
void link_to(memory::Memory& memory, CroModule& module, const CroModule& exporter);

/// Leads the imports that `exporter` may have satisfied to the module's handler.
void unlink_from(memory::Memory& memory, CroModule& module, const CroModule& exporter);

} // namespace core
