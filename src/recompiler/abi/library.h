// Module libraries hold a title's recompiled code. This says where they lie, loads them and checks them. The
// recompiler installs them under the names given here, and the runtime looks for the same names. Any thread
// may call; each result owns its handle.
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
    /// An index into `LoadedCode::modules`.
    size_t index = 0;

    bool operator==(const PlacedModule&) const = default;
};

/// Recompiled code, ready to activate. The tables belong to the library and last as long as this value.
struct LoadedCode {
    /// Nothing when the tables are linked into the program.
    std::optional<base::DynamicLibrary> library;
    /// Empty until the runtime places a module.
    std::vector<PlacedModule> placements;
    std::span<const Entry> entries;
    std::span<const Module> modules;
    /// What the code was made from: the executable's, then one for each module. Null for older code, which
    /// doesn't say.
    const Origins* origins = nullptr;
    /// Not 0 while the host does the divisions of the title's C library. Null when the code has no such
    /// switch.
    u8* natives = nullptr;
    u32 abi = 0;
    u32 generation = 0;
};

/// Such as "000400000FACE000.so". The extension is the system's own.
std::string library_file_name(u64 program_id);

/// Where libraries are installed; the folder need not exist. Nothing when the user has no folder for data.
std::optional<std::filesystem::path> library_dir();

/// The title's library in `library_dir`, when it is there.
std::optional<std::filesystem::path> library_path(u64 program_id);

/// A library shipped beside the program wins over an installed one, unless the shipped one needs a recompile:
/// otherwise the recompiled library could never take its place.
std::optional<std::filesystem::path> find_library_file(u64 program_id);

base::Result<LoadedCode> open_library(const std::filesystem::path& path);

/// Gives the tables as code to run, or an error when we cannot run their version of the contract.
base::Result<LoadedCode> check_abi_version(const LinkedTitle& tables);

/// Whether an older recompiler wrote the code.
bool is_outdated(const LoadedCode& code);

/// Whether the library is refused or outdated. It is only loaded for this check.
bool needs_recompile(const std::filesystem::path& path);

/// Whether any of the library's functions was translated from other code than `code`, which lies at `address`
/// in guest memory. False for a library too old to tell.
bool is_from_other_code(const std::filesystem::path& path, std::span<const u8> code, u32 address);

/// Switches the code's natives off if the environment variable MORVEK_NATIVES is 0. Call it before running
/// the code.
void apply_natives_setting(LoadedCode& code);

} // namespace contract
