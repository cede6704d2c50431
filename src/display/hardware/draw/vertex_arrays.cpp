/*
 * Keeps copies of guest vertex arrays that have stopped changing in one storage buffer, filled
 * from front to back. `find` watches an array's pages and copies it once it has stayed unchanged
 * often enough; `make_room` empties the buffer when it gets crowded.
 */
#include "display/hardware/draw/vertex_arrays.h"

#include "memory/memory.h"

namespace display {

namespace {

// Emptying starts above 24 MiB, which leaves 8 MiB for copies made before the next `make_room`.
constexpr u64 buffer_size = 32 << 20, crowded_size = 24 << 20;
constexpr size_t max_entries = 16384;

} // namespace

base::Result<VertexArrayCache> VertexArrayCache::create(const Device& device) {
    auto made = create_buffer(device, buffer_size, VK_BUFFER_USAGE_STORAGE_BUFFER_BIT);
    TRY(made);
    VertexArrayCache cache;
    cache.buffer = std::move(*made);
    return cache;
}

base::Result<void> VertexArrayCache::make_room(Submissions& submissions) {
    bool full = used > crowded_size;
    if (arrays.size() > max_entries) {
        // Entries without a copy hold no space in the buffer and can go without waiting for the
        // GPU.
        std::erase_if(arrays, [](const auto& array) { return !array.second.offset; });
        full |= arrays.size() > max_entries / 2;
    }
    if (!full) return {};

    // Commands may still read the old copies, so they have to finish before the space is used
    // again.
    TRY(submissions.submit_commands());
    TRY(submissions.wait_idle_submissions());
    used = 0;
    arrays.clear();
    return {};
}

std::optional<u32> VertexArrayCache::find(const gpu::GpuMemoryView& view, gpu::GuestRange array) {
    const auto bytes = direct_view(view, array);
    if (!bytes || bytes->empty()) return std::nullopt;
    const u32 physical = view.memory.physical.physical_of(bytes->data()), size = static_cast<u32>(array.size);

    const auto [found, is_new] = arrays.try_emplace(u64{array.address} << 32 | size);
    Entry& entry = found->second;
    // A change drops the copy and restarts the count. An array that had been copied must then wait
    // twice as long, so one that keeps changing is copied ever more rarely.
    if (is_new || !view.memory.pages_unchanged_since(physical, size, entry.stamp)) {
        entry = {.stamp = view.memory.watch_pages(physical, size),
                 .patience = entry.offset ? 2 * entry.patience : entry.patience};
    } else if (!entry.offset && ++entry.times_unchanged >= entry.patience &&
               used + padded_array_size(size) <= buffer_size) {
        std::ranges::copy(*bytes, &buffer.bytes[used]);
        entry.offset = static_cast<u32>(used);
        used += padded_array_size(size);
    }
    // Empty until the array has been copied.
    return entry.offset;
}

} // namespace display
