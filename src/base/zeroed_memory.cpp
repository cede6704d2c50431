#include "base/zeroed_memory.h"

#include <new>

#ifdef _WIN32
#include <windows.h>
#else
#include <sys/mman.h>
#endif

namespace base {

void* allocate_zeroed_pages(size_t bytes) {
    if (bytes == 0) return nullptr;
#ifdef _WIN32
    void* pages = VirtualAlloc(nullptr, bytes, MEM_RESERVE | MEM_COMMIT, PAGE_READWRITE);
    if (!pages) throw std::bad_alloc();
#else
    void* pages = mmap(nullptr, bytes, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
    if (pages == MAP_FAILED) throw std::bad_alloc();
    // Even reading a page for the first time costs a fault, and saving a state reads all of the console's
    // memory.
    prefer_large_pages({static_cast<u8*>(pages), bytes});
#endif
    return pages;
}

void prefer_large_pages([[maybe_unused]] std::span<u8> fresh) {
#ifndef _WIN32
    constexpr size_t large_page = 2 << 20;
    void* start = fresh.data();
    size_t size = fresh.size();
    if (std::align(large_page, large_page, start, size))
        madvise(start, size - size % large_page, MADV_HUGEPAGE);
#endif
}

void PageReleaser::operator()(void* pages) const {
#ifdef _WIN32
    VirtualFree(pages, 0, MEM_RELEASE);
#else
    munmap(pages, bytes);
#endif
}

} // namespace base
