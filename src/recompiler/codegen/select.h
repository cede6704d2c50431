// Decides which of a unit's discovered functions get code of their own, and which generated
// function runs each start. A long function that lies wholly inside another is folded into it.
#pragma once

#include <map>
#include <string>
#include <string_view>
#include <vector>

#include "base/types.h"
#include "recompiler/discover/discover.h"

namespace recompiler {

/// For each start (bit 0 set for Thumb), the C function that runs it.
using FunctionNames = std::map<u32, std::string>;

struct KeptFunction {
    u32 start = 0;
    const DiscoveredFunction* function = nullptr;
    std::string name;
};

struct Selection {
    std::vector<KeptFunction> kept; // ascending; the position is the function's index in the unit
    std::map<u32, u32> folded;      // each folded start, and the kept function that serves it
    FunctionNames names;
};

/// The result points into `functions`.
Selection select_functions(const FunctionMap& functions, std::string_view prefix);

} // namespace recompiler
