// Large arrays of zeros straight from the system. A page costs nothing until it is written, which suits
// guest RAM and page tables. The address is page-aligned and stays the same when the owner moves.
#pragma once

#include <memory>
#include <span>

#include "base/types.h"

namespace base {

struct PageReleaser {
    size_t bytes = 0;
    void operator()(void* pages) const;
};

/// Null for 0 bytes; throws `std::bad_alloc` like `new`.
void* allocate_zeroed_pages(size_t bytes);

/// A hint for memory that nothing has touched yet: where the system has pages of 2 MiB, one fault brings as
/// much as 512 do otherwise.
void prefer_large_pages(std::span<u8> fresh);

template <class T> class ZeroedArray {
    static_assert(std::is_trivial_v<T>);

public:
    ZeroedArray() = default;
    explicit ZeroedArray(size_t count)
        : pages(static_cast<T*>(allocate_zeroed_pages(count * sizeof(T))), {count * sizeof(T)}) {}

    T* data() { return pages.get(); }
    const T* data() const { return pages.get(); }
    size_t size() const { return pages ? pages.get_deleter().bytes / sizeof(T) : 0; }

    T& operator[](size_t index) { return data()[index]; }
    const T& operator[](size_t index) const { return data()[index]; }

    std::span<T> span() { return {data(), size()}; }
    std::span<const T> span() const { return {data(), size()}; }

private:
    std::unique_ptr<T, PageReleaser> pages;
};

} // namespace base
