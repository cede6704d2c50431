#include "gpu/transfer/copies.h"

#include <algorithm>

#include "gpu/log.h"
#include "gpu/renderer.h"

namespace gpu {

namespace {

struct Lines {
    /// Without a width, the `copied` bytes are one line.
    Lines(u32 word, u32 copied) : width(bits(word, 0, 16) * 16), gap(bits(word, 16, 16) * 16) {
        if (width == 0) width = std::max(copied, 1u), gap = 0;
    }

    /// How many bytes `size` bytes take up together with the gaps between their lines.
    u64 span(u32 size) const { return size + align_up(size, width) / width * gap; }

    /// Where byte number `index` lies, and how many bytes of its line are left from there.
    u32 offset_of(u32 index) const { return index + index / width * gap; }
    u32 left_at(u32 index) const { return width - index % width; }

    u32 width;
    u32 gap;
};

/// The result is as if all bytes were read before the first is written.
void move_bytes(memory::Memory& memory, u32 source, u32 destination, u32 size) {
    std::array<u8, memory::page_size> buffer;
    const bool backwards = destination - source < size;
    for (u32 left = size; left != 0;) {
        const u32 length = std::min(left, memory::page_size);
        const u32 offset = backwards ? left - length : size - left;
        memory.read_bytes(source + offset, std::span(buffer).first(length));
        memory.write_bytes(destination + offset, std::span(buffer).first(length));
        left -= length;
    }
}

/// Each side skips a gap at the end of each of its lines. If the lines of both are equally wide, an
/// incomplete last line is not copied.
void copy_lines(memory::Memory& memory, u32 source, u32 destination, u32 size, Lines from, Lines to) {
    if (from.width == to.width) size -= size % from.width;
    for (u32 done = 0; done < size;) {
        // With their gaps the lines could go round the whole address space, and over all the title's memory.
        if (std::max(from.offset_of(done), to.offset_of(done)) >= max_copy_size) return;
        const u32 length = std::min({from.left_at(done), to.left_at(done), size - done});
        move_bytes(memory, source + from.offset_of(done), destination + to.offset_of(done), length);
        done += length;
    }
}

/// The copy in the form that a renderer takes. None when the two sides have gaps after lines of different
/// length, or the last line is not whole.
std::optional<TextureCopy> as_even_lines(u32 source, u32 destination, u32 size, Lines from, Lines to) {
    if (from.width == to.width) size -= size % from.width;
    if (from.gap == 0 && to.gap == 0) return TextureCopy{source, destination, size, 1};
    if (from.gap != 0 && to.gap != 0 && from.width != to.width) return std::nullopt;
    const u32 line = from.gap != 0 ? from.width : to.width;
    if (size % line != 0) return std::nullopt;
    return TextureCopy{source, destination, line, size / line, line + from.gap, line + to.gap};
}

bool copy_on_renderer(Gpu& gpu, GpuMemoryView& view, const std::optional<TextureCopy>& copy) {
    if (!gpu.renderer || !copy) return false;
    const auto done = gpu.renderer->copy(view, *copy);
    if (!done) gpu_log.error("the GPU could not copy a buffer, {}", done.error());
    return done.value_or(false);
}

bool is_writable(const memory::Memory& memory, GuestRange range) {
    for (u64 at = align_down(range.address, memory::page_size); at < range.address + range.size;
         at += memory::page_size) {
        if (!memory.write_backing[static_cast<u32>(at) >> memory::page_bits]) return false;
    }
    return true;
}

} // namespace

void dma_copy(Gpu& gpu, GpuMemoryView& view, u32 source, u32 destination, u32 size) {
    write_back_region(gpu, view, source, size);
    // What is about to be replaced need not be written back. So a title that starts each frame with a copy of
    // its background does not wait for the last frame.
    const u32 copied = std::min(size, max_copy_size);
    if (gpu.renderer && is_writable(view.memory, {destination, copied}))
        gpu.renderer->before_overwrite({destination, copied});
    write_back_region(gpu, view, destination, size);
    move_bytes(view.memory, source, destination, copied);
}

void texture_copy(Gpu& gpu, GpuMemoryView& view, u32 input, u32 output, u32 size, u32 input_line,
                  u32 output_line) {
    const u32 copied = std::min(size, max_copy_size);
    const Lines from(input_line, copied), to(output_line, copied);
    const u32 source = view.to_virtual(input), destination = view.to_virtual(output);
    gpu_log.debug("texture copy: 0x{:08X} -> 0x{:08X} size 0x{:X}", input, output, size);
    ++gpu.counters.transfers;
    if (copy_on_renderer(gpu, view, as_even_lines(source, destination, copied, from, to))) return;

    write_back_region(gpu, view, source, from.span(size));
    write_back_region(gpu, view, destination, to.span(size));
    copy_lines(view.memory, source, destination, copied, from, to);
}

} // namespace gpu
