// Turns the offsets in a module's header and tables into addresses and back, and trims the tables that a
// loaded module can do without.
#pragma once

#include "core/cro/image.h"
#include "core/cro/registry.h"

namespace core {

struct CroVariables {
    CroBuffer data;
    CroBuffer bss;
};

/// Whether an image already holds addresses where a file has offsets.
bool is_rebased(const CroImage& image);

/// Turns the offsets into addresses, and applies the internal relocations. Without `variables` the segments
/// are kept: those of the executable are addresses already.
base::Result<void, CroError> rebase_segments(CroImage& image, std::optional<CroVariables> variables);

/// The data segment's offset is lost: it comes back as its buffer's distance from the base.
void undo_rebasing(CroImage& image);

/// See `CroLoad::trim_level`. Gives the bytes that remain in use, in whole pages; 0 when all is kept.
u32 trim_module(CroImage& image, u32 level);

} // namespace core
