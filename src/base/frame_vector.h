// Vectors for what every frame fills and frees again, such as its vertices. The C library gives large blocks
// back to the system as soon as they are free, on Windows always, and every page of the next one is paid for
// anew, which can take many times as long as the work on it. On Windows threads also queue for small ones.
// These vectors leave their memory to the next of them, and fresh memory comes from another core where it
// can. Any thread.
#pragma once

#include <vector>

#include "base/types.h"

namespace base {

void* take_frame_memory(size_t bytes);
void return_frame_memory(void* block, size_t bytes);

/// Gives the system all that no vector uses, and says how many bytes that were. By itself this happens when
/// it has become too much.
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
