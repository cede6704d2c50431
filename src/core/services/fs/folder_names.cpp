#include "core/services/fs/folder_names.h"

#include <algorithm>
#include <chrono>
#include <list>
#include <set>

#include "base/environment.h"
#include "base/files.h"
#include "base/text.h"
#include "core/services/fs/log.h"

namespace core {

namespace {

using namespace std::chrono_literals;
using Path = std::filesystem::path;
using Time = std::filesystem::file_time_type;

/// File systems may count the time of a change in steps as long as this, so a second change may leave the
/// time as it was.
constexpr auto coarsest_clock = 2s;
/// That is why names that were read just after a change are trusted no longer than this.
constexpr auto moment = 1s;
constexpr size_t max_folders = 8;

struct Folder {
    Path path;
    /// When somebody last changed it, and when its names were read.
    Time changed, read;
    /// Each name in lower case, and then as it is.
    std::set<std::pair<std::string, std::string>> names;
};

/// The folder that was used last comes first.
thread_local std::list<Folder> folders;

std::optional<Time> time_of_change(const Path& folder) {
    std::error_code unknown;
    const Time time = std::filesystem::last_write_time(folder, unknown);
    return unknown ? std::nullopt : std::optional(time);
}

bool is_current(const Folder& folder) {
    const bool was_settled = folder.read - folder.changed > coarsest_clock;
    return time_of_change(folder.path) == folder.changed &&
           (was_settled || Time::clock::now() - folder.read < moment);
}

std::pair<std::string, std::string> key_of(const Path& entry) {
    std::string name = base::path_to_text(entry.filename());
    return {base::ascii_lower(name), std::move(name)};
}

Folder* find_current(const Path& path) {
    const auto found = std::ranges::find(folders, path, &Folder::path);
    if (found == folders.end()) return nullptr;
    folders.splice(folders.begin(), folders, found);
    if (is_current(*found)) return &*found;
    folders.erase(found);
    return nullptr;
}

Folder read_names(const Path& path) {
    host_archive_log.trace("fs: reading the names in {}", base::path_to_text(path));
    Folder folder{path, time_of_change(path).value_or(Time{}), Time::clock::now(), {}};
    std::error_code code;
    for (std::filesystem::directory_iterator at(path, code), end; !code && at != end; at.increment(code))
        folder.names.insert(key_of(at->path()));
    return folder;
}

} // namespace

std::optional<Path> find_in_any_case(const Path& path, std::string_view name) {
    // Windows itself ignores case.
    if (base::on_windows) return std::nullopt;
    Folder* folder = find_current(path);
    if (!folder) {
        folder = &folders.emplace_front(read_names(path));
        if (folders.size() > max_folders) folders.pop_back();
    }
    const std::string lower = base::ascii_lower(name);
    for (auto at = folder->names.lower_bound({lower, ""}); at != folder->names.end() && at->first == lower;
         ++at)
        if (Path entry = path / base::text_to_path(at->second); base::path_exists(entry)) return entry;
    return std::nullopt;
}

OwnChange::OwnChange(const Path& entry) : entry(entry), was_known(find_current(entry.parent_path())) {}

OwnChange::~OwnChange() {
    const auto folder = std::ranges::find(folders, entry.parent_path(), &Folder::path);
    if (!was_known || folder == folders.end()) return;
    if (base::path_exists(entry))
        folder->names.insert(key_of(entry));
    else
        folder->names.erase(key_of(entry));
    folder->changed = time_of_change(folder->path).value_or(Time{});
}

} // namespace core
