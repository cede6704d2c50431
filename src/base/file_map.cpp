#include "base/file_map.h"

#include <algorithm>
#include <array>
#include <atomic>

#ifdef _WIN32
#include <io.h>
#include <windows.h>
#else
#include <signal.h>
#include <sys/mman.h>
#endif

#include "base/files.h"

namespace base {
namespace {

Result<const void*> map_view(std::FILE* file, size_t size) {
#ifdef _WIN32
    const auto handle = reinterpret_cast<HANDLE>(_get_osfhandle(_fileno(file)));
    const std::unique_ptr<void, decltype(&CloseHandle)> mapping(
        CreateFileMappingW(handle, nullptr, PAGE_READONLY, 0, 0, nullptr), CloseHandle);
    const void* start = mapping ? MapViewOfFile(mapping.get(), FILE_MAP_READ, 0, 0, size) : nullptr;
    if (!start) return last_system_error();
#else
    const void* start = mmap(nullptr, size, PROT_READ, MAP_PRIVATE, fileno(file), 0);
    if (start == MAP_FAILED) return last_system_error();
#endif
    return start;
}

} // namespace

#ifdef _WIN32

// Windows lets nobody cut a mapped file short.

namespace {

void watch(uintptr_t, size_t) {}

} // namespace

void FileMap::Unmapper::operator()(const u8* start) const {
    UnmapViewOfFile(start);
}

bool survive_shrinking_files(const std::function<void()>& read) {
    read();
    return true;
}

bool take_lost_page() {
    return false;
}

#else

namespace {

/// The maps that live, for the signal's handler, which can take no lock. One that finds no place goes
/// unwatched.
struct Watched {
    std::atomic<uintptr_t> start = 0, end = 0;
};
std::array<Watched, 512> watched_maps;

std::atomic<bool> lost_page = false;
thread_local volatile sig_atomic_t lost_page_here = false;
struct sigaction handler_before {};

bool is_watched(uintptr_t address) {
    return std::ranges::any_of(watched_maps,
                               [&](const Watched& map) { return map.start <= address && address < map.end; });
}

void on_bus_error(int number, siginfo_t* info, void*) {
    constexpr size_t page_size = 4096;
    const uintptr_t address = align_down(reinterpret_cast<uintptr_t>(info->si_addr), page_size);
    auto* const page = reinterpret_cast<void*>(address);
    if (info->si_code == BUS_ADRERR && is_watched(address) &&
        mmap(page, page_size, PROT_READ, MAP_PRIVATE | MAP_ANONYMOUS | MAP_FIXED, -1, 0) == page) {
        lost_page = true;
        lost_page_here = true;
        return;
    }
    // A faulting instruction runs again after the return, and then meets whoever handled it before.
    sigaction(number, &handler_before, nullptr);
    if (info->si_code <= 0) raise(number);
}

void watch_for_bus_errors() {
    struct sigaction action {};
    action.sa_sigaction = on_bus_error;
    action.sa_flags = SA_SIGINFO;
    struct sigaction before {};
    sigaction(SIGBUS, &action, &before);
    if (before.sa_sigaction != on_bus_error) handler_before = before;
}

void watch(uintptr_t start, size_t size) {
    watch_for_bus_errors();
    for (Watched& map : watched_maps) {
        uintptr_t free = 0;
        if (!map.start.compare_exchange_strong(free, start)) continue;
        map.end = start + size;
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

void FileMap::Unmapper::operator()(const u8* start) const {
    stop_watching(reinterpret_cast<uintptr_t>(start));
    munmap(const_cast<u8*>(start), size);
}

bool survive_shrinking_files(const std::function<void()>& read) {
    lost_page_here = false;
    read();
    return !lost_page_here;
}

bool take_lost_page() {
    return lost_page.exchange(false);
}

#endif

Result<FileMap> FileMap::open(const std::filesystem::path& path) {
    // The size comes first: it refuses a pipe or a device, whose opening could wait for ever.
    std::error_code code;
    const u64 size = std::filesystem::file_size(path, code);
    if (code) return Error{code.message()};
    const auto file = open_file(path, "rb");
    TRY(file);
    if (size == 0) return FileMap(nullptr, 0);
    const auto start = map_view(file->get(), size);
    TRY(start);
    watch(reinterpret_cast<uintptr_t>(*start), size);
    return FileMap(*start, size);
}

} // namespace base
