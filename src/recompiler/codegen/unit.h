// Turns what discovery found into the C sources of a title, in memory. Called once for a build; it
// uses the work pool, cannot fail, and gives the same bytes for the same input on any thread count.
#pragma once

#include <optional>
#include <span>
#include <string>
#include <vector>

#include "base/work_pool.h"
#include "recompiler/discover/discover.h"
#include "recompiler/image/guest_image.h"
#include "recompiler/overrides.h"

namespace recompiler {

/// The executable or one relocatable module. What it refers to must outlive `write_unit`.
struct CodeUnit {
    const GuestModule& code_image;
    const FunctionMap& functions;
    std::optional<std::string> module_name; // none for the executable
};

struct GeneratedFile {
    std::string name; // a bare name: all files go into one folder
    std::string contents;

    bool operator==(const GeneratedFile&) const = default;
};

/// The text of recomp.h, the same for every title.
std::string contract_header();

/// `units` holds the executable first. The files come in this order: recomp.h, a header for each
/// unit, entries.c, overrides.h when there are overrides, then code000.c, code001.c and so on.
std::vector<GeneratedFile> write_unit(std::span<const CodeUnit> units,
                                      std::span<const OverrideSpec> overrides,
                                      base::WorkPool& pool = base::WorkPool::shared());

} // namespace recompiler
