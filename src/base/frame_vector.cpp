#include "base/frame_vector.h"

#include <array>
#include <bit>
#include <new>
#include <utility>

#include "base/guarded.h"

namespace base {

namespace {

/// Smaller blocks come from pages that the C library keeps anyway.
constexpr size_t smallest_kept = 16 << 10;

#ifdef __SANITIZE_ADDRESS__
constexpr size_t max_kept = 0; // so that it sees a use after the end
#else
constexpr size_t max_kept = 64 << 20;
#endif

/// A free block holds the way to the next of its size.
struct FreeBlock {
    FreeBlock* next;
};

/// Their sizes are powers of two, so that a block serves vectors of similar lengths.
struct FreeBlocks {
    std::array<FreeBlock*, 64> lists{};
    size_t bytes = 0;

    void* take(size_t size) {
        FreeBlock*& first = lists[std::countr_zero(size)];
        if (!first) return nullptr;
        bytes -= size;
        return std::exchange(first, first->next);
    }

    void add(void* block, size_t size) {
        // They may be of sizes that nobody wants any more.
        if (bytes + size > max_kept) release();
        FreeBlock*& first = lists[std::countr_zero(size)];
        first = new (block) FreeBlock{first};
        bytes += size;
    }

    size_t release() {
        for (FreeBlock*& first : lists)
            while (first) ::operator delete(std::exchange(first, first->next));
        return std::exchange(bytes, 0);
    }
};

/// Never destroyed, since a static object's vectors may outlive any other.
Guarded<FreeBlocks>& free_blocks() {
    static auto& blocks = *new Guarded<FreeBlocks>;
    return blocks;
}

bool is_kept(size_t bytes) {
    return bytes >= smallest_kept && bytes <= max_kept;
}

} // namespace

void* take_frame_memory(size_t bytes) {
    if (!is_kept(bytes)) return ::operator new(bytes);
    const size_t size = std::bit_ceil(bytes);
    void* const kept = free_blocks().with([=](FreeBlocks& blocks) { return blocks.take(size); });
    return kept ? kept : ::operator new(size);
}

void return_frame_memory(void* block, size_t bytes) {
    if (!is_kept(bytes)) return ::operator delete(block);
    free_blocks().with([=](FreeBlocks& blocks) { blocks.add(block, std::bit_ceil(bytes)); });
}

size_t release_frame_memory() {
    return free_blocks().with([](FreeBlocks& blocks) { return blocks.release(); });
}

} // namespace base
