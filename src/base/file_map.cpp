#include "base/file_map.h"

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
    return FileMap(*start, size);
}

void FileMap::Unmapper::operator()(const u8* start) const {
#ifdef _WIN32
    UnmapViewOfFile(start);
#else
    munmap(const_cast<u8*>(start), size);
#endif
}

#ifdef _WIN32

bool survive_shrinking_files(const std::function<void()>& read) {
    // Windows lets nobody cut a mapped file short.
    read();
    return true;
}

#else

namespace {

thread_local volatile sig_atomic_t forgiving = false, page_was_lost = false;
struct sigaction handler_before {};

void on_bus_error(int number, siginfo_t* info, void*) {
    constexpr size_t page_size = 4096;
    auto* const page =
        reinterpret_cast<void*>(align_down(reinterpret_cast<uintptr_t>(info->si_addr), page_size));
    if (forgiving && info->si_code == BUS_ADRERR &&
        mmap(page, page_size, PROT_READ, MAP_PRIVATE | MAP_ANONYMOUS | MAP_FIXED, -1, 0) == page) {
        page_was_lost = true;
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

} // namespace

bool survive_shrinking_files(const std::function<void()>& read) {
    watch_for_bus_errors();
    forgiving = true;
    page_was_lost = false;
    read();
    forgiving = false;
    return !page_was_lost;
}

#endif

} // namespace base
