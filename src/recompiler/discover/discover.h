// Finds the functions of one module from its code bytes and seeds alone. Nothing is executed and
// nothing can fail; a run keeps no state, so modules may be discovered side by side.
#pragma once

#include <functional>
#include <map>
#include <vector>

#include "base/types.h"
#include "recompiler/image/guest_image.h"

namespace recompiler {

/// Functions may overlap, and one whose start turned out to be data, or was left to another function as an
/// entry, has no instructions.
struct DiscoveredFunction {
    /// Ascending, no duplicates. A Thumb BL or BLX pair is one instruction.
    std::vector<u32> instructions;
    /// Where generated code must be enterable: ascending, no duplicates, a subset of `instructions`.
    std::vector<u32> entries;
    bool thumb = false;
    StartKind kind = StartKind::EntryPoint;

    bool operator==(const DiscoveredFunction&) const = default;
};

/// By start address, bit 0 clear.
using FunctionMap = std::map<u32, DiscoveredFunction>;

/// Whether some function can be entered at the address, odd for Thumb. Looks through all of them.
bool has_entry(const FunctionMap& functions, u32 address);

enum class ByteKind : u8 { unclaimed, instruction, data };

struct DiscoveryResult {
    std::vector<ByteKind> byte_kinds; // one for each code byte
    FunctionMap functions;
};

/// `keep_running` may be empty, and is asked often. After a false the result is incomplete.
DiscoveryResult discover_functions(const GuestModule& module, const std::function<bool()>& keep_running = {});

} // namespace recompiler
