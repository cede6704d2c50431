// What a generated function must store into the context, and where. Two data-flow passes over its
// scanned lines find the locals that may differ from the context and those that are still needed.
#pragma once

#include <optional>
#include <span>
#include <vector>

#include "recompiler/codegen/scan.h"

namespace recompiler {

struct LineStores {
    /// Set for a line where somebody else looks at the context: every local that may differ from it.
    std::optional<SlotSet> at_sync;
    /// Set for the head of a block, in case the budget ends there: the locals that may differ and that the
    /// code reads before it writes them. Never r15, which the exit sets itself.
    std::optional<SlotSet> at_budget_exit;
};

/// One for each line. `used` holds every slot that the lines touch.
std::vector<LineStores> find_stores(std::span<const ScannedLine> lines, SlotSet used);

} // namespace recompiler
