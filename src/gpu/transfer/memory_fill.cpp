#include "gpu/transfer/memory_fill.h"

#include <algorithm>
#include <cstring>

#include "gpu/log.h"
#include "gpu/renderer.h"
#include "gpu/transfer/copies.h"

namespace gpu {

namespace {

/// Calls `write(offset, bytes)` for each piece of a fill of `size` bytes.
void for_each_piece(const FillBlock& block, u64 size, auto write) {
    for (u64 offset = 0; offset < size; offset += block.size())
        write(offset, std::span(block).first(std::min<u64>(block.size(), size - offset)));
}

/// Writes only the pieces that differ: most of a buffer that is cleared every frame is clear already, and
/// reading is cheaper than writing.
void fill_directly(std::span<u8> bytes, const FillBlock& block) {
    for_each_piece(block, bytes.size(), [&](u64 offset, std::span<const u8> piece) {
        if (std::memcmp(&bytes[offset], piece.data(), piece.size()) != 0)
            std::memcpy(&bytes[offset], piece.data(), piece.size());
    });
}

void fill_through_mappings(memory::Memory& memory, GuestRange range, const FillBlock& block) {
    for_each_piece(block, std::min<u64>(range.size, max_copy_size),
                   [&](u64 offset, std::span<const u8> piece) {
                       memory.write_bytes(static_cast<u32>(range.address + offset), piece);
                   });
}

} // namespace

FillBlock expand_fill_pattern(u32 value, u32 width) {
    FillBlock block;
    std::memcpy(block.data(), &value, width);
    for (size_t filled = width; filled < block.size(); filled *= 2)
        std::memcpy(&block[filled], block.data(), std::min(filled, block.size() - filled));
    return block;
}

void memory_fill(Gpu& gpu, GpuMemoryView& view, u32 start, u32 end, u32 value, u32 width) {
    if (end <= start) return;
    const GuestRange range{view.to_virtual(start), end - start};
    if (!direct_view(view, range)) {
        // The renderer can take part in a fill only if the range lies in VRAM or FCRAM.
        write_back_region(gpu, view, range.address, range.size);
    } else if (gpu.renderer) {
        if (const auto settled = gpu.renderer->before_fill(view, range, width); !settled)
            gpu_log.error("the GPU could not write back a buffer, {}", settled.error());
    }
    gpu_log.debug("memory fill: 0x{:08X}..0x{:08X} with 0x{:08X} ({}-byte pattern)", start, end, value,
                  width);
    ++gpu.counters.fills;

    const FillBlock block = expand_fill_pattern(value, width);
    const auto bytes = direct_view_for_write(view, range);
    if (!bytes) return fill_through_mappings(view.memory, range, block);

    fill_directly(*bytes, block);
    if (gpu.renderer) {
        if (const auto cleared = gpu.renderer->fill(range, *bytes); !cleared)
            gpu_log.error("the GPU could not clear a buffer, {}", cleared.error());
    }
}

} // namespace gpu
