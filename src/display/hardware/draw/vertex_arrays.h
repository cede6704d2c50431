// Keeps a title's vertex arrays on the GPU from batch to batch, for as long as their pages are not written.
// Many arrays are rewritten for every frame, so one is copied only when it is seen unchanged a second time.
// Whenever it changes after that, it has to be seen unchanged twice as often before the next copy.
#pragma once

#include <unordered_map>

#include "display/hardware/draw/recorded_draw.h"
#include "gpu/memory_view.h"

namespace display {

/// The room that an array takes. The shader reads whole words, and one more than it needs for a value that is
/// not aligned.
constexpr u64 padded_array_size(u64 size) {
    return align_up(size, 4) + 4;
}

class VertexArrayCache {
public:
    static base::Result<VertexArrayCache> create(const Device& device);

    /// Call this before a draw. When the cache is full it submits the batch, waits for the GPU and starts
    /// again.
    base::Result<void> make_room(Submissions& submissions);

    /// Where in `whole_buffer` the array lies. None when the draw has to upload it.
    std::optional<u32> find(const gpu::GpuMemoryView& view, gpu::GuestRange array);
    BufferRange whole_buffer() const { return {*buffer.buffer, 0, buffer.bytes.size()}; }

    /// The copies stay where they are, since the GPU may still read them.
    void forget_guest_memory() { arrays.clear(); }

private:
    struct Entry {
        std::optional<u32> offset;
        u64 stamp = 0; ///< the generation at which its pages were watched
        u32 times_unchanged = 0;
        u32 patience = 1; ///< how often the array has to be seen unchanged
    };

    BufferRecord buffer;
    u64 used = 0;
    std::unordered_map<u64, Entry> arrays; ///< by address and size
};

} // namespace display
