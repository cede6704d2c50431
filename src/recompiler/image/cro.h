// The tables of a relocatable module (.cro), or of the executable's description for them (static.crs), as
// far as they tell where code starts. The file is outside input: reading it takes time and memory in
// proportion to its size.
#pragma once

#include <optional>
#include <span>
#include <string>
#include <vector>

#include "base/types.h"
#include "fs/cro_format.h"

namespace recompiler {

struct CroSegment {
    u32 offset = 0;
    u32 size = 0;
    u32 type = 0;

    bool is_code() const { return type == 0; }
    bool is_constants() const { return type == 1; }
};

/// A segment's index in the low four bits, and above them an offset into that segment.
using CroLocation = u32;

struct CroRelocation {
    CroLocation target = 0;
    fs::cro::RelocationType type = fs::cro::RelocationType::Nothing;
    /// The segment that the value points into.
    u8 segment = 0;
    u32 addend = 0;
};

/// What a module takes from another by location, without an export's name.
struct CroImports {
    std::string module;
    std::vector<CroLocation> locations;
};

struct CroModule {
    std::string name;
    std::vector<CroSegment> segments;
    /// The named exports, then the indexed ones.
    std::vector<CroLocation> exports;
    std::vector<CroRelocation> internal_relocations;
    std::vector<CroRelocation> external_relocations;
    /// Those that change places in the executable.
    std::vector<CroRelocation> executable_relocations;
    std::vector<CroImports> anonymous_imports;

    /// The location's offset in the file; nothing when it is outside its segment.
    std::optional<u32> resolve(CroLocation location) const;
    /// The same, but also nothing for a location that is not in code.
    std::optional<u32> resolve_code(CroLocation location) const;
};

/// Nothing when the file is no module, or one of its tables reaches past its end.
std::optional<CroModule> parse_cro(std::span<const u8> file);

} // namespace recompiler
