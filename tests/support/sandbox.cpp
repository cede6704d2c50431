/*
 * Gives tests folders, a working directory and environment variables that are put back when a
 * scope ends, and finds files relative to the running program. Guards of the same kind must end in
 * reverse order, or an outer value is lost.
 */
#include "support/sandbox.h"

#include <random>

#include <fmt/format.h>

#include "base/disk_thread.h"
#include "base/paths.h"

namespace {

std::filesystem::path make_unused_folder() {
    for (std::random_device random;;) {
        auto path = std::filesystem::temp_directory_path() / fmt::format("morvek-test-{:08x}", random());
        // False means that the folder exists already, so another number is tried.
        if (std::filesystem::create_directory(path)) return path;
    }
}

std::filesystem::path build_folder() {
    return base::program_dir().value().parent_path();
}

} // namespace

TempFolder::TempFolder() : path(make_unused_folder()) {}

TempFolder::~TempFolder() {
    // Pending jobs may still write into the folder, so they finish before it is removed.
    base::finish_disk_jobs();
    std::error_code ignored;
    std::filesystem::remove_all(path, ignored);
}

ScopedWorkingFolder::ScopedWorkingFolder(const std::filesystem::path& folder) {
    std::filesystem::current_path(folder);
}

ScopedWorkingFolder::~ScopedWorkingFolder() {
    std::filesystem::current_path(before);
}

ScopedVariable::ScopedVariable(std::string variable, const std::optional<std::string>& value)
    : name(std::move(variable)), before(base::environment_variable(name)) {
    base::set_environment_variable(name, value);
}

ScopedVariable::~ScopedVariable() {
    base::set_environment_variable(name, before);
}

std::filesystem::path title_file(std::string_view name) {
    return build_folder() / "titles" / name;
}

// For a build folder /a/build/debug this starts at /a.
std::filesystem::path source_file(std::string_view name) {
    return build_folder().parent_path().parent_path() / name;
}
