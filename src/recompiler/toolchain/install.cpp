#include "recompiler/toolchain/install.h"

#include "base/file_map.h"
#include "base/files.h"
#include "base/paths.h"
#include "base/text.h"
#include "recompiler/abi/library.h"

namespace recompiler {
namespace {

using std::filesystem::path;

/// Old libraries get names with numbers below this. If all of these are in use, this number is tried too.
constexpr int old_name_count = 16;

void try_to_remove(const path& file) {
    std::error_code ignored;
    std::filesystem::remove(file, ignored);
}

path old_name(const path& target, int number) {
    return path(target) += fmt::format(".old{}", number);
}

/// The name for the library that is replaced. Removes older ones, except those that a program still has
/// loaded.
path make_room_for_old(const path& target) {
    for (int number = 0; number < old_name_count; ++number) try_to_remove(old_name(target, number));
    int number = 0;
    while (number < old_name_count && base::path_exists(old_name(target, number))) ++number;
    return old_name(target, number);
}

/// Windows lets a loaded library be renamed, but neither removed nor replaced.
base::Result<void> move_into_place(const path& fresh, const path& target) {
    if (!base::path_exists(target)) return base::rename_file(fresh, target);

    const path old = make_room_for_old(target);
    TRY(base::rename_file(target, old));
    const base::Result<void> moved = base::rename_file(fresh, target);
    if (moved)
        try_to_remove(old);
    else
        std::ignore = base::rename_file(old, target);
    return moved;
}

base::Result<void> copy_into_place(const path& built, const path& target) {
    TRY(base::create_folders(target.parent_path()));
    const base::Result<base::FileMap> library = base::FileMap::open(built);
    TRY(library);

    const path fresh = path(target) += ".new";
    // The file gets the library's name next, and must not lack any of its pages after a power cut.
    base::Result<void> result = base::write_file_durably(fresh, library->bytes());
    if (result) result = move_into_place(fresh, target);
    // Half a copy would only keep a full disk full.
    if (!result) try_to_remove(fresh);
    return result;
}

} // namespace

path work_root() {
    std::error_code ignored;
    return base::user_cache_dir("tolvane").value_or(std::filesystem::temp_directory_path(ignored) /
                                                    "tolvane");
}

path work_dir(u64 program_id) {
    return work_root() / fmt::format("{:016X}", program_id);
}

base::Result<void> replace_library(const path& fresh, const path& target) {
    if (base::rename_file(fresh, target)) return {};
    return move_into_place(fresh, target);
}

base::Result<path> install_library(const path& built, u64 program_id) {
    const std::optional<path> folder = contract::library_dir();
    if (!folder) return base::fail("there is no place to install the library");

    const path target = *folder / contract::library_file_name(program_id);
    const base::Result<void> installed = copy_into_place(built, target);
    if (!installed)
        return base::fail("could not install {}, {}", base::path_to_text(target), installed.error());
    return target;
}

} // namespace recompiler
