// The memory through which one batch gets all that changes from draw to draw: uniform blocks, tables,
// vertices, texels. Nothing in it is freed until the batch is done. It may be write-combined: never read it.
#pragma once

#include "display/vulkan/memory.h"

namespace display {

/// Bytes for the processor to fill, and where the GPU finds them.
struct UploadSpace {
    VkBuffer buffer = VK_NULL_HANDLE;
    u64 offset = 0;
    std::span<u8> bytes;
};

class UploadRing {
public:
    static constexpr u64 capacity = 64 << 20;
    /// Past this a batch is submitted before the next draw, so that each draw finds half of the ring free.
    static constexpr u64 crowded = capacity / 2;

    static base::Result<UploadRing> create(const Device& device);

    /// `alignment` is a power of two.
    base::Result<UploadSpace> reserve(u64 size, u64 alignment) {
        const u64 offset = (fill + alignment - 1) & ~(alignment - 1);
        if (offset > capacity || size > capacity - offset) return no_room(size);
        fill = offset + size;
        return UploadSpace{*record.buffer, offset, record.bytes.subspan(offset, size)};
    }

    /// Usable for uniforms, storage, indices, vertices and as the source of a copy.
    VkBuffer buffer() const { return *record.buffer; }
    u64 used() const { return fill; }
    void clear() { fill = 0; }

private:
    static base::Error no_room(u64 size);

    BufferRecord record;
    u64 fill = 0;
};

} // namespace display
