// Writes one guest function as one C function: the test of its start, the switch over its entries,
// its blocks with their budget charges, and its exits. Functions are independent of each other, so
// any number may be written at once.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "recompiler/codegen/emit.h"
#include "recompiler/codegen/select.h"
#include "recompiler/image/guest_image.h"

namespace recompiler {

/// Where an instruction's text lies in the output of `emit_function`.
struct LineRecord {
    u32 address = 0;
    size_t begin = 0;
    size_t end = 0;
};

/// One pass: appends the function's body, with all guest state still named through the context.
/// `index` is the function's place in its unit's tables.
void emit_function(std::string& out, const GuestModule& image, EmitContext& context, const KeptFunction& kept,
                   size_t index, std::vector<LineRecord>* line_map);

/// The unit that a function belongs to.
struct UnitScope {
    const GuestModule& image;
    const FunctionNames& names;
    std::string_view prefix;
    bool in_module = false;
};

/// Discovery's entries and every instruction that follows an interpreted one, ascending.
using EntryList = std::vector<u32>;

struct WrittenFunction {
    std::string text; // the whole definition; it leaves the header's macros as it found them
    EntryList entries;
    /// The C functions that the text needs declared, with repeats. They point into the unit's names.
    std::vector<std::string_view> callees;
};

/// Runs both passes, hoists spans between them, and then moves guest state into locals.
WrittenFunction write_function(const UnitScope& unit, const KeptFunction& kept, size_t index);

} // namespace recompiler
