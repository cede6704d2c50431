// Writes entries.c, the one generated file that holds data: where each unit's code can be entered,
// which guest bytes each function was made from, and the exports through which a host finds both.
#pragma once

#include <optional>
#include <span>
#include <string>
#include <string_view>

#include "recompiler/codegen/function.h"
#include "recompiler/codegen/select.h"
#include "recompiler/image/guest_image.h"
#include "recompiler/overrides.h"

namespace recompiler {

/// A unit whose functions have been written.
struct UnitTables {
    const GuestModule& image;
    const std::optional<std::string>& module_name;
    std::string_view prefix;
    std::span<const KeptFunction> kept;
    std::span<const EntryList> entries; // in the order of `kept`
    std::span<const OverrideSpec> overrides;
};

class EntriesFile {
public:
    /// Takes the executable first.
    void add_unit(const UnitTables& unit);

    std::string finish();

private:
    std::string text = "#include \"recomp.h\"\n";
    std::string module_rows;
    std::string origins_rows;
    size_t module_count = 0;
};

} // namespace recompiler
