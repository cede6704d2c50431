// Vectors for what every frame fills and frees again, such as its vertices. Any thread may use them. A vector
// leaves its memory to the next one, and another core prepares fresh memory in advance. The C library gives
// large blocks back to the system as soon as they are free, on Windows always; then the system has to supply
// every page of the next block anew, which can take many times as long as the work on it. On Windows, threads
// also queue for small blocks.
#pragma once

#include <vector>

#include "base/types.h"

namespace base {

void* take_frame_memory(size_t bytes);
void return_frame_memory(void* block, size_t bytes);

/// Gives the memory that no vector uses back to the system, and returns its size. This happens by itself when
/// there is too much of it.
size_t release_frame_memory();

template <class T> struct FrameAllocator {
    static_assert(alignof(T) <= __STDCPP_DEFAULT_NEW_ALIGNMENT__);
    using value_type = T;

    FrameAllocator() = default;
    template <class Other> FrameAllocator(const FrameAllocator<Other>&) {}

    T* allocate(size_t count) { return static_cast<T*>(take_frame_memory(count * sizeof(T))); }
    void deallocate(T* block, size_t count) { return_frame_memory(block, count * sizeof(T)); }

    bool operator==(const FrameAllocator&) const = default;
};

template <class T> using FrameVector = std::vector<T, FrameAllocator<T>>;

} // namespace base
