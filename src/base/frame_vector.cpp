#include "base/frame_vector.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <bit>
#include <new>
#include <thread>
#include <utility>

#include "base/environment.h"
#include "base/work_pool.h"

namespace base {

namespace {

/// Smaller blocks come from the C library, which has some ready for each thread. On Windows all threads would
/// queue for them, and a frame of small draws would take four times as long.
constexpr size_t smallest_kept = on_windows ? 1 : 16 << 10;

#ifdef __SANITIZE_ADDRESS__
constexpr size_t max_kept = 0; // so that the sanitizer sees a use after free
#else
constexpr size_t max_kept = 64 << 20;
#endif

/// A free block points to the next free block of its size.
struct FreeBlock {
    FreeBlock* next;
    /// No vector has used it yet.
    bool is_fresh;
};

std::atomic<size_t> kept_bytes = 0;

/// The free blocks of one size. That is a power of two, so that a block serves vectors of similar lengths.
/// All cores take the lock thousands of times a frame, for some nanoseconds each, so no thread may go to
/// sleep over it.
class FreeBlocks {
public:
    FreeBlock* take() {
        lock();
        FreeBlock* const block = first;
        if (block) first = block->next;
        busy.clear(std::memory_order_release);
        return block;
    }

    void add(void* block, bool is_fresh) {
        lock();
        first = new (block) FreeBlock{first, is_fresh};
        busy.clear(std::memory_order_release);
    }

private:
    void lock() {
        while (busy.test_and_set(std::memory_order_acquire)) std::this_thread::yield();
    }

    std::atomic_flag busy;
    FreeBlock* first = nullptr;
};

constinit std::array<FreeBlocks, 64> free_blocks;

bool is_kept(size_t bytes) {
    return bytes >= smallest_kept && bytes <= max_kept;
}

size_t size_of_block(size_t bytes) {
    return std::bit_ceil(std::max(bytes, sizeof(FreeBlock)));
}

FreeBlocks& blocks_of(size_t size) {
    return free_blocks[std::countr_zero(size)];
}

/// The system takes its time to hand out a page that is touched for the first time. Whoever needed a fresh
/// block will soon need another, as when textures stream in, so another core gets that one ready.
void prepare_next(size_t size) {
    constexpr size_t smallest = 64 << 10, largest = 1 << 20, page = 4096;
    if (size < smallest || size > largest) return;
    WorkPool::shared().submit([size] {
        u8* const block = static_cast<u8*>(::operator new(size, std::nothrow));
        if (!block) return;
        for (size_t at = 0; at < size; at += page) block[at] = 0;
        kept_bytes += size;
        blocks_of(size).add(block, true);
    });
}

} // namespace

void* take_frame_memory(size_t bytes) {
    if (!is_kept(bytes)) return ::operator new(bytes);
    const size_t size = size_of_block(bytes);
    FreeBlock* const kept = blocks_of(size).take();
    if (!kept || kept->is_fresh) prepare_next(size);
    if (!kept) return ::operator new(size);
    kept_bytes -= size;
    return kept;
}

void return_frame_memory(void* block, size_t bytes) {
    if (!is_kept(bytes)) return ::operator delete(block);
    const size_t size = size_of_block(bytes);
    // The free blocks may be of sizes that nobody wants any more.
    if (kept_bytes + size > max_kept) release_frame_memory();
    kept_bytes += size;
    blocks_of(size).add(block, false);
}

size_t release_frame_memory() {
    size_t released = 0;
    for (size_t exponent = 0; exponent < free_blocks.size(); ++exponent)
        while (FreeBlock* const block = free_blocks[exponent].take()) {
            ::operator delete(block);
            released += size_t{1} << exponent;
        }
    kept_bytes -= released;
    return released;
}

} // namespace base
