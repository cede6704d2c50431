/*
 * Finds the library of recompiled code for a title, loads it and decides whether it can still be
 * used. `load` does the central work: it resolves the exported tables, checks their version and
 * soundness, and returns them together with the library that they point into. The public functions
 * that open a library hold one mutex around `load`, which does not lock by itself. Because that
 * mutex is not recursive, none of them may be called while it is held.
 */
#include "recompiler/abi/library.h"

#include <mutex>

#include "base/bytes.h"
#include "base/environment.h"
#include "base/files.h"
#include "base/hash.h"
#include "base/log/log.h"
#include "base/paths.h"
#include "recompiler/abi/library_seal.h"
#include "recompiler/abi/table_check.h"

namespace contract {
namespace {

constexpr base::Log logger{"morvek_core::recompiled"};

constexpr u32 oldest_version = 4;
constexpr u32 first_generation_with_origins = 3;

std::optional<std::filesystem::path> library_in(const std::optional<std::filesystem::path>& folder,
                                                u64 program_id) {
    if (!folder) return std::nullopt;
    std::filesystem::path path = *folder / library_file_name(program_id);
    if (!base::is_file(path)) return std::nullopt;
    return path;
}

// Leaves `table` untouched on failure. The type is taken on trust from the caller, since a symbol
// is just an address.
template <class T>
base::Result<void> find_table(const base::DynamicLibrary& library, const char* name, T*& table) {
    const base::Result<void*> address = library.symbol(name);
    TRY(address);
    table = static_cast<T*>(*address);
    return {};
}

// The symbol is the address of a variable, so the number is read through it.
base::Result<void> read_number(const base::DynamicLibrary& library, const char* name, u32& number) {
    const u32* address = nullptr;
    TRY(find_table(library, name, address));
    number = *address;
    return {};
}

// Gives null for a symbol that the library lacks, where `find_table` would fail.
template <class T> T* optional_export(const base::DynamicLibrary& library, const char* name) {
    return static_cast<T*>(library.symbol(name).value_or(nullptr));
}

// The first missing symbol ends the search with its error. `generation` and `origins` keep their
// defaults here, and `load` fills them in later.
base::Result<LinkedTitle> required_exports(const base::DynamicLibrary& library) {
    LinkedTitle tables{};
    TRY(read_number(library, "recomp_abi", tables.abi));
    TRY(find_table(library, "recomp_entries", tables.entries));
    TRY(read_number(library, "recomp_entry_count", tables.entry_count));
    TRY(find_table(library, "recomp_modules", tables.modules));
    TRY(read_number(library, "recomp_module_count", tables.module_count));
    return tables;
}

/// Held while a library is opened. As long as one is loaded, the system hands out the same one for its path,
/// even if the file has been replaced since. So a check must unload the old library before anybody opens the
/// new one.
std::mutex opening;

base::Result<LoadedCode> load(const std::filesystem::path& path) {
    // This comes before opening, because the system may run a library's initialisers as soon as it
    // loads it.
    if (is_damaged(path)) return base::fail("its file is damaged");
    base::Result<base::DynamicLibrary> library = base::DynamicLibrary::open(path);
    TRY(library);
    const base::Result<LinkedTitle> tables = required_exports(*library);
    TRY(tables);
    base::Result<LoadedCode> code = check_abi_version(*tables);
    TRY(code);

    const u32* generation = optional_export<const u32>(*library, "recomp_generation");
    // Replaces the current generation that `check_abi_version` filled in. A library without this
    // export counts as 0 and is therefore outdated.
    code->generation = generation ? *generation : 0;
    if (code->generation >= first_generation_with_origins)
        code->origins = optional_export<const Origins>(*library, "recomp_origins");
    code->natives = optional_export<u8>(*library, "recomp_natives");
    if (!tables_are_sound(*code)) return base::fail("its tables are damaged");
    // The tables point into the library's memory, so it moves into the result that carries them.
    // On an earlier return the local handle is dropped instead.
    code->library = std::move(*library);
    return code;
}

} // namespace

std::string library_file_name(u64 program_id) {
    return fmt::format("{:016X}{}", program_id, base::library_extension);
}

std::optional<std::filesystem::path> library_dir() {
    return base::user_data_dir("tolvane");
}

std::optional<std::filesystem::path> library_path(u64 program_id) {
    return library_in(library_dir(), program_id);
}

std::optional<std::filesystem::path> find_library_file(u64 program_id) {
    const auto shipped = library_in(base::program_dir(), program_id);
    const auto installed = library_path(program_id);
    // The shipped library wins unless it needs a rebuild and an installed one exists. The order of
    // the tests avoids loading the shipped file when there is nothing to replace it. The installed
    // one is returned without such a check.
    if (!shipped || (installed && needs_recompile(*shipped))) return installed;
    return shipped;
}

base::Result<LoadedCode> open_library(const std::filesystem::path& path) {
    const std::lock_guard lock(opening);
    return load(path);
}

base::Result<LoadedCode> check_abi_version(const LinkedTitle& tables) {
    // Both ends are accepted, from `oldest_version` up to `recomp_abi`. A newer library is refused
    // too, as its layout is unknown here.
    if (tables.abi < oldest_version || tables.abi > recomp_abi)
        return base::fail("it was built for version {} of the interface, this is {}", tables.abi, recomp_abi);
    return LoadedCode{
        .entries = {tables.entries, tables.entry_count},
        .modules = {tables.modules, tables.module_count},
        .origins = tables.generation >= first_generation_with_origins ? tables.origins : nullptr,
        .abi = tables.abi,
        .generation = recomp_generation,
    };
}

bool is_outdated(const LoadedCode& code) {
    return code.generation < recomp_generation;
}

// A library that fails to load counts as needing a rebuild, like an outdated one. `code` is
// declared after the lock, so it is destroyed, and the library let go, before the lock is
// released.
bool needs_recompile(const std::filesystem::path& path) {
    const std::lock_guard lock(opening);
    const base::Result<LoadedCode> code = load(path);
    return !code || is_outdated(*code);
}

// Compares the hash of each recorded piece with the bytes of `code`, which starts at the guest
// address `address`. False can also mean that there was nothing to compare with: the library did
// not load or has no origins.
bool is_from_other_code(const std::filesystem::path& path, std::span<const u8> code, u32 address) {
    const std::lock_guard lock(opening);
    const base::Result<LoadedCode> library = load(path);
    if (!library || !library->origins) return false;
    const Origins& executable = library->origins[0];
    return std::ranges::any_of(std::span(executable.pieces, executable.piece_count), [&](const Piece& piece) {
        // With `address` 0x100000, a piece from 0x100100 to 0x100140 is the 0x40 bytes at offset
        // 0x100. A piece for which `slice` gives no bytes counts as different.
        const auto bytes = base::slice(code, piece.start - address, piece.end - piece.start);
        return !bytes || base::fnv1a(*bytes) != piece.hash;
    });
}

void apply_natives_setting(LoadedCode& code) {
    // Just the exact value "0" turns them off. The write below goes into the loaded library's own
    // memory, so the file stays as it is.
    if (!code.natives || base::environment_variable("MORVEK_NATIVES") != "0") return;
    *code.natives = 0;
    logger.info("the library's natives are off, the title's own code runs for them");
}

} // namespace contract
