// Writes addresses into a module whose tables are rebased: those of its own segments once, and those of its
// imports whenever they change. An import has a batch of records, one for each word that it is written to.
#pragma once

#include "core/cro/image.h"

namespace core {

struct CroRelocation {
    fs::cro::RelocationType type = fs::cro::RelocationType::Nothing;
    u32 addend = 0;
    /// Where the word is written, and where it will be when the module runs.
    u32 write_address = 0;
    u32 target_address = 0;
};

/// Writes read-only pages too. What cannot be done is a warning.
void apply_relocation(memory::Memory& memory, const CroRelocation& relocation, u32 symbol);

void apply_internal_relocations(CroImage& image);

/// The batch lies in `module`; its words are in `target`, which is the module itself or the executable.
void apply_relocation_batch(CroImage& module, const CroImage& target, u32 batch, u32 symbol, bool resolved);
bool is_batch_resolved(memory::Memory& memory, u32 batch);

/// The function of the module that stands in for imports which nobody exports, or 0.
u32 unresolved_handler(const CroImage& image);
void reset_imports_to_unresolved(CroImage& image);

} // namespace core
