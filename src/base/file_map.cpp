#include "base/file_map.h"

#include <algorithm>
#include <array>
#include <atomic>

#include "base/file_view.h"
#include "base/files.h"

namespace base {
namespace {

using file_view::Range;

/// All open maps. Threads that meet a lost page look here, and cannot take a lock then. A map that finds no
/// free place is not watched.
struct Watched {
    std::atomic<uintptr_t> start = 0, end = 0;

    Range view() const { return {start, end}; }
};
std::array<Watched, 512> watched_maps;

/// Whether this thread has met a lost page since the last `take_lost_page`, and since the last
/// `survive_shrinking_files` began.
thread_local bool lost_page = false, lost_any_here = false;
/// The pages that it lost in one map since then, from the first to the last.
thread_local Range lost_here;

void watch(Range view) {
    file_view::watch_for_lost_pages();
    for (Watched& map : watched_maps) {
        uintptr_t free = 0;
        if (!map.start.compare_exchange_strong(free, view.start)) continue;
        map.end = view.end;
        return;
    }
}

void stop_watching(uintptr_t start) {
    const auto map =
        std::ranges::find(watched_maps, start, [](const Watched& one) { return one.start.load(); });
    if (map == watched_maps.end()) return;
    map->end = 0;
    map->start = 0;
}

} // namespace

bool file_view::survive_lost_page(uintptr_t page) {
    const auto map =
        std::ranges::find_if(watched_maps, [&](const Watched& one) { return one.view().has(page); });
    if (map == watched_maps.end() || !put_zeros(map->view(), page)) return false;
    lost_page = lost_any_here = true;
    if (!map->view().has(lost_here.start)) lost_here = {page, page};
    lost_here = {std::min(lost_here.start, page), std::max(lost_here.end, page + page_size)};
    return true;
}

void FileMap::Unmapper::operator()(const u8* start) const {
    const auto address = reinterpret_cast<uintptr_t>(start);
    const Range closing{address, address + size};
    stop_watching(address);
    // The map's addresses may soon belong to something else.
    if (closing.has(lost_here.start)) lost_here = {};
    file_view::close(closing);
}

Result<FileMap> FileMap::open(const std::filesystem::path& path) {
    // The size is asked first, since that fails for a pipe or a device, and to open one could wait for ever.
    const auto size = size_of_file(path);
    TRY(size);
    const auto file = open_file(path, "rb");
    TRY(file);
    if (*size == 0) return FileMap(nullptr, 0);
    const auto view = file_view::open(file->get(), *size);
    TRY(view);
    watch(*view);
    return FileMap(reinterpret_cast<const u8*>(view->start), *size);
}

bool survive_shrinking_files(const std::function<void()>& read) {
    lost_here = {};
    lost_any_here = false;
    read();
    if (lost_here.start != 0) file_view::take_zeros_back(lost_here);
    return !lost_any_here;
}

bool take_lost_page() {
    return std::exchange(lost_page, false);
}

} // namespace base
