// Turns what discovery found into the C sources of a title. Called once for a build; it uses the work
// pool, and gives the same bytes for the same input on any thread count.
#pragma once

#include <functional>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "base/result.h"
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

/// Called on the thread that writes the unit. Its failure ends the writing.
using CodeFileSink = std::function<base::Result<void>(GeneratedFile)>;

/// `units` holds the executable first. A title's code runs to gigabytes of text, so code000.c, code001.c and
/// so on go to `sink`, each as soon as it is complete. The result is the rest: recomp.h, a header for each
/// unit, entries.c, and overrides.h when there are overrides.
base::Result<std::vector<GeneratedFile>> stream_unit(std::span<const CodeUnit> units,
                                                     std::span<const OverrideSpec> overrides,
                                                     const CodeFileSink& sink,
                                                     base::WorkPool& pool = base::WorkPool::shared());

/// All files of `stream_unit` in memory, with the code files last.
std::vector<GeneratedFile> write_unit(std::span<const CodeUnit> units,
                                      std::span<const OverrideSpec> overrides,
                                      base::WorkPool& pool = base::WorkPool::shared());

} // namespace recompiler
