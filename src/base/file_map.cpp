#include "base/file_map.h"

#ifdef _WIN32
#include <io.h>
#include <windows.h>
#else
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

} // namespace base
