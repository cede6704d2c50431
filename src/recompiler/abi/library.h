// Module libraries: where a title's lies, and how it is loaded and checked. The recompiler installs them by
// these names, and the runtime finds them by the same. Any thread may call; each result owns its handle.
#pragma once

#include <filesystem>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "base/dynamic_library.h"
#include "base/result.h"
#include "recompiler/abi/contract.h"

namespace contract {

/// Where a relocatable module lies in guest memory.
struct PlacedModule {
    u32 address = 0;
    u32 size = 0;
    /// Into `LoadedCode::modules`.
    size_t index = 0;

    bool operator==(const PlacedModule&) const = default;
};

/// Recompiled code, ready to activate. The tables belong to the library and last as long as this value.
struct LoadedCode {
    /// Nothing for tables linked into the program.
    std::optional<base::DynamicLibrary> library;
    /// Empty until the runtime places a module.
    std::vector<PlacedModule> placements;
    std::span<const Entry> entries;
    std::span<const Module> modules;
    /// The executable's, then one for each module. Null for code too old to tell what it was made from.
    const Origins* origins = nullptr;
    /// The switch that lets the host do the C library's divisions; null when the code has none.
    u8* natives = nullptr;
    u32 abi = 0;
    u32 generation = 0;
};

/// "000400000077A100.dll", or ".so" where libraries end so.
std::string library_file_name(u64 program_id);

/// Where libraries are installed. Only forms the path; nothing when the user has no folder for data.
std::optional<std::filesystem::path> library_dir();

/// The title's library in `library_dir`, when it is there.
std::optional<std::filesystem::path> library_path(u64 program_id);

/// A library shipped beside the program wins over an installed one, unless it needs a recompile: else
/// recompiling could never take its place.
std::optional<std::filesystem::path> find_library_file(u64 program_id);

base::Result<LoadedCode> open_library(const std::filesystem::path& path);

/// Takes tables that are linked into the program, when their contract version is one we run.
base::Result<LoadedCode> check_abi_version(const LinkedTitle& tables);

/// Whether an older recompiler wrote the code.
bool is_outdated(const LoadedCode& code);

/// Whether the library is refused or outdated. It is unloaded again.
bool needs_recompile(const std::filesystem::path& path);

/// Whether any of its functions was translated from other code than this, which lies at `address`. Not for
/// one that is too old to tell.
bool is_from_other_code(const std::filesystem::path& path, std::span<const u8> code, u32 address);

/// For whoever activates the code: MORVEK_NATIVES=0 switches its natives off.
void apply_natives_setting(LoadedCode& code);

} // namespace contract
