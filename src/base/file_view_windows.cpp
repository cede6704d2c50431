#ifdef _WIN32

#include <io.h>
#include <windows.h>

#include <memory>
#include <mutex>

#include "base/file_view.h"
#include "base/system_error.h"

namespace base::file_view {
namespace {

// A placeholder keeps addresses reserved while the memory there is exchanged; without it another thread's
// memory could get in between. Windows has had placeholders since 2018.
constexpr DWORD reserve_placeholder = 0x40000, replace_placeholder = 0x4000, leave_placeholder = 2;
using AllocateMemory = void* WINAPI(HANDLE, void*, SIZE_T, ULONG, ULONG, void*, ULONG);
using MapView = void* WINAPI(HANDLE, HANDLE, void*, ULONG64, SIZE_T, ULONG, ULONG, void*, ULONG);
using UnmapView = BOOL WINAPI(HANDLE, void*, ULONG);

template <class Function> Function* find(const char* name) {
    const HMODULE library = GetModuleHandleW(L"kernelbase.dll");
    return library ? reinterpret_cast<Function*>(reinterpret_cast<void*>(GetProcAddress(library, name)))
                   : nullptr;
}

AllocateMemory* const allocate_memory = find<AllocateMemory>("VirtualAlloc2");
MapView* const map_view = find<MapView>("MapViewOfFile3");
UnmapView* const unmap_view = find<UnmapView>("UnmapViewOfFile2");
const bool has_placeholders = allocate_memory && map_view && unmap_view;

void* map_into_placeholder(HANDLE mapping, size_t size) {
    if (!has_placeholders) return nullptr;
    const HANDLE self = GetCurrentProcess();
    void* const place = allocate_memory(self, nullptr, align_up(size, page_size),
                                        MEM_RESERVE | reserve_placeholder, PAGE_NOACCESS, nullptr, 0);
    if (!place) return nullptr;
    void* const view =
        map_view(mapping, self, place, 0, size, replace_placeholder, PAGE_READONLY, nullptr, 0);
    if (!view) VirtualFree(place, 0, MEM_RELEASE);
    return view;
}

/// Removes the view from its addresses, but keeps them reserved.
bool empty_out(void* start, size_t size) {
    const HANDLE self = GetCurrentProcess();
    const bool kept = has_placeholders && unmap_view(self, start, leave_placeholder);
    if (!kept && !UnmapViewOfFile(start)) return false;
    return (has_placeholders && allocate_memory(self, start, size, MEM_RESERVE | replace_placeholder,
                                                PAGE_NOACCESS, nullptr, 0)) ||
           VirtualAlloc(start, size, MEM_RESERVE, PAGE_NOACCESS);
}

/// Reading a lost page is an "in page error". While another thread's `put_zeros` exchanges the view, its
/// addresses have no memory, and reading there is an access violation.
LONG CALLBACK on_exception(EXCEPTION_POINTERS* exception) {
    const EXCEPTION_RECORD& record = *exception->ExceptionRecord;
    const bool is_fault = record.ExceptionCode == static_cast<DWORD>(EXCEPTION_IN_PAGE_ERROR) ||
                          record.ExceptionCode == static_cast<DWORD>(EXCEPTION_ACCESS_VIOLATION);
    constexpr ULONG_PTR read = 0;
    if (!is_fault || record.NumberParameters < 2 || record.ExceptionInformation[0] != read)
        return EXCEPTION_CONTINUE_SEARCH;
    const uintptr_t page = align_down(record.ExceptionInformation[1], page_size);
    return survive_lost_page(page) ? EXCEPTION_CONTINUE_EXECUTION : EXCEPTION_CONTINUE_SEARCH;
}

} // namespace

Result<Range> open(std::FILE* file, size_t size) {
    const auto handle = reinterpret_cast<HANDLE>(_get_osfhandle(_fileno(file)));
    const std::unique_ptr<void, decltype(&CloseHandle)> mapping(
        CreateFileMappingW(handle, nullptr, PAGE_READONLY, 0, 0, nullptr), CloseHandle);
    if (!mapping) return last_system_error();
    const void* start = map_into_placeholder(mapping.get(), size);
    if (!start) start = MapViewOfFile(mapping.get(), FILE_MAP_READ, 0, 0, size);
    if (!start) return last_system_error();
    return Range{reinterpret_cast<uintptr_t>(start), reinterpret_cast<uintptr_t>(start) + size};
}

void close(Range view) {
    void* const start = reinterpret_cast<void*>(view.start);
    if (!UnmapViewOfFile(start)) VirtualFree(start, 0, MEM_RELEASE);
}

void watch_for_lost_pages() {
    [[maybe_unused]] static void* const handler = AddVectoredExceptionHandler(true, on_exception);
}

bool put_zeros(Range view, uintptr_t page) {
    static std::mutex exchange;
    const std::lock_guard lock(exchange);
    void* const start = reinterpret_cast<void*>(view.start);
    MEMORY_BASIC_INFORMATION present{};
    VirtualQuery(start, &present, sizeof present);
    if (present.Type == MEM_MAPPED && !empty_out(start, align_up(view.end - view.start, page_size)))
        return false;
    return VirtualAlloc(reinterpret_cast<void*>(page), page_size, MEM_COMMIT, PAGE_READONLY);
}

void take_zeros_back(Range pages) {
    VirtualFree(reinterpret_cast<void*>(pages.start), pages.end - pages.start, MEM_DECOMMIT);
}

} // namespace base::file_view

#endif
