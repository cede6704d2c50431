#include "gpu/command/command_list.h"

#include <algorithm>
#include <utility>

#include "base/environment.h"
#include "gpu/command/register_writes.h"
#include "gpu/draw/draw_kick.h"
#include "gpu/draw/draw_queue.h"
#include "gpu/draw/prepared_draws.h"
#include "gpu/log.h"
#include "gpu/renderer.h"

namespace gpu {

namespace {

// A list could jump in a circle for ever, and would hold up the window, which the same thread serves.
constexpr u32 max_jumps = 65536;
constexpr u64 max_words = u64{1} << 28;

/// Each draw, and each element that it draws, counts as so many words that were read. Every title's frame
/// stays far below `max_words`.
constexpr u64 words_of_draw = 1 << 14, words_of_element = 1 << 6;

/// The longest list that a jump can name.
constexpr u32 max_jump_size = 1 << 24;
constexpr u32 first_read_after_jump = 4096;

/// How much of a list can be read: it ends at the latest where the memory that it starts in does.
u32 readable_size(const GpuMemoryView& view, CommandBufferJump list) {
    const memory::PhysicalMemory& physical = view.memory.physical;
    const auto start = backing_address(view, view.to_virtual(list.address));
    if (!start) return std::min(list.size, max_jump_size);
    const u64 end = *start >= memory::fcram_base ? memory::fcram_base + physical.fcram.size()
                                                 : memory::vram_base + memory::vram_size;
    return static_cast<u32>(std::min<u64>(list.size, end - *start));
}

/// Runs a list to its end, or up to a command that asks for a jump. Each command is a value, a header, more
/// values, and padding to eight bytes. The list is copied first: `first_read` bytes of it, and more as
/// needed.
void run_commands(Gpu& gpu, GpuMemoryView& view, CommandBufferJump list, u32 first_read) {
    constexpr size_t max_command_words = 258;
    const u32 size = readable_size(view, list) / 4 * 4;
    std::span<u32> words;
    for (size_t position = 0; !gpu.pending_jump;) {
        if (words.empty() || (position + max_command_words > words.size() && words.size_bytes() < size)) {
            const u32 length =
                static_cast<u32>(std::min<u64>(size, std::max<u64>(first_read, 4 * words.size_bytes())));
            announce_read(view, {view.to_virtual(list.address), length});
            read_physical_for_gpu(view.memory, view.linear_heap_base, list.address, length,
                                  gpu.command_words);
            words = gpu.command_words;
        }
        if (position + 1 >= words.size()) return;
        const u32 header = words[position + 1];
        const u32 id = bits(header, 0, 16);
        if (id >= register_count) {
            gpu_log.debug("command list stops at word {}/{}: register 0x{:04x} is out of range", position,
                          size / 4, id);
            return;
        }

        const u32 mask = bits(header, 16, 4), extra = bits(header, 20, 8);
        if (extra == 0) {
            write_register(gpu, view, id, words[position], mask);
        } else {
            // `words` is our own copy, so the first value may overwrite the header: then all values lie in a
            // row.
            words[position + 1] = words[position];
            const auto values =
                words.subspan(position + 1, std::min<size_t>(1 + extra, words.size() - position - 1));
            write_registers(gpu, view, {id, values, mask, bit(header, 31)});
        }
        position += align_up(2 + extra, 2);
    }
}

void run_command_list(Gpu& gpu, GpuMemoryView& view, CommandBufferJump list) {
    gpu.pending_jump.reset();
    const GpuCounters before = gpu.counters;
    u64 words_read = 0;
    for (u32 jumps = 1;; ++jumps) {
        // A jump often names all the rest of a buffer, and leaves it again after a few commands.
        run_commands(gpu, view, list, jumps == 1 ? list.size : first_read_after_jump);
        words_read += gpu.command_words.size();

        const auto jump = std::exchange(gpu.pending_jump, std::nullopt);
        if (!jump) break;
        const u64 words_drawn = words_of_draw * (gpu.counters.draws - before.draws) +
                                words_of_element * (gpu.counters.vertices - before.vertices);
        if (jumps > max_jumps) {
            gpu_log.warn("command list jumps more than {} times; stopping", jumps);
            break;
        }
        if (words_read + words_drawn > max_words) {
            gpu_log.warn("command list reads or draws too much; stopping after {} jumps", jumps);
            break;
        }
        list = *jump;
    }
    draw_immediate_vertices(gpu, view);
    ++gpu.counters.command_lists;
}

bool shade_ahead_enabled() {
    static const bool enabled = base::environment_variable("MORVEK_SHADE_AHEAD") != "0";
    return enabled;
}

/// The shadow gets everything that decides what a list's draws shade. It also gets the counters, so that both
/// number the draws alike.
Gpu& updated_shadow(Gpu& gpu) {
    if (!gpu.shadow) gpu.shadow = std::make_unique<Gpu>();
    Gpu& shadow = *gpu.shadow;
    shadow.is_shadow = true;
    shadow.registers = gpu.registers;
    shadow.vertex_unit = gpu.vertex_unit;
    shadow.geometry_unit = gpu.geometry_unit;
    shadow.default_attributes = gpu.default_attributes;
    shadow.fixed_attribute_words = gpu.fixed_attribute_words;
    shadow.fixed_attribute_word_index = gpu.fixed_attribute_word_index;
    shadow.immediate_vertex = gpu.immediate_vertex;
    shadow.immediate_attribute = gpu.immediate_attribute;
    shadow.immediate_vertices.clear();
    shadow.counters = gpu.counters;
    shadow.prepared_draws = gpu.prepared_draws;
    return shadow;
}

} // namespace

void process_command_list(Gpu& gpu, GpuMemoryView& view, u32 address, u32 size) {
    const auto start = std::chrono::steady_clock::now();
    advance_texture_epoch(gpu.raster.texture_cache);
    std::optional<PreparedDraws> prepared;
    if (gpu.renderer && !gpu.renderer->shades_on_gpu() && shade_ahead_enabled()) {
        prepared.emplace(gpu);
        run_command_list(updated_shadow(gpu), view, {address, size});
    }
    // Draws wait in a queue only when they are drawn in software, and not while the trace gives each draw's
    // result before the next draw.
    std::optional<DrawQueue> queue;
    if (gpu.renderer)
        view.before_read = [&](GuestRange range) { write_back_region(gpu, view, range.address, range.size); };
    else if (!raster_log.enabled(base::LogLevel::trace))
        queue.emplace(gpu, view);
    run_command_list(gpu, view, {address, size});
    if (queue) queue->finish();
    view.before_read = nullptr;
    gpu.gpu_time += std::chrono::steady_clock::now() - start;
}

} // namespace gpu
