// What comes in through the page that gsp::Gpu shares with the title: commands and framebuffer changes. The
// title can write anything there, so nothing read from it is trusted.
#include "core/services/gsp/gsp.h"

#include <utility>

#include <fmt/ranges.h>

#include "core/gpu_view.h"
#include "core/services/gsp/gsp_commands.h"

#include "core/system.h"

namespace core {

namespace {

/// A word with the next command's index and the count in its low bytes, then a ring of commands.
namespace command_queue {
constexpr u32 command_size = 32;
constexpr u32 ring = 32;
constexpr u32 capacity = 15;

/// More commands than the count can name: a queue that lasts longer refills itself, or cannot be written.
constexpr u32 max_run_length = 256;
} // namespace command_queue

/// A word with the index of an entry and a flag that it is new, then the entries; these are their words.
namespace framebuffer_entry {
constexpr u32 left = 1;
constexpr u32 right = 2;
constexpr u32 stride = 3;
constexpr u32 format = 4;
constexpr u32 size = 28;
} // namespace framebuffer_entry

u32 framebuffer_info_address(const GspState& gsp, u32 screen) {
    return gsp.shared_memory_address + 0x200 + 0x80 * gsp.thread_slot + 0x40 * screen;
}

u32 command_queue_address(const GspState& gsp) {
    return gsp.shared_memory_address + 0x800 + 0x200 * gsp.thread_slot;
}

struct PostedEntry {
    u32 index;
    u32 address;
};

std::optional<PostedEntry> posted_entry(System& system, u32 screen) {
    const u32 info = framebuffer_info_address(system.gsp, screen);
    const u32 header = bus_read16(system.memory, info);
    if (bits(header, 8, 8) == 0) return std::nullopt;
    const u32 index = bits(header, 0, 8);
    return PostedEntry{index, info + 4 + framebuffer_entry::size * index};
}

/// Stands in place of a posted picture's address, once the GPU has drawn another picture there.
constexpr u32 replaced = 0;

/// Titles may post a picture that is shown or posted already, as when one call always posts both screens.
void note_posted_swap(System& system, u32 screen, std::optional<PostedSwap>& seen) {
    const auto entry = posted_entry(system, screen);
    if (!entry) return;
    const PostedSwap swap{entry->index, read_word(system.memory, entry->address, framebuffer_entry::left)};
    const gpu::GpuMemoryView view = gpu_view(system);
    const u32 latest = seen ? view.to_physical(seen->left_address) : 0;
    const bool is_first = !seen || latest == system.gpu.screens[screen].shown_left();
    if (is_first || latest == view.to_physical(swap.left_address))
        seen = swap;
    else if (*seen != PostedSwap{swap.index, replaced})
        system.gsp.queue_deferred = true;
}

/// A title with a single framebuffer posts the same one for each new picture.
void note_picture(System& system, const GxCommand& command) {
    if (static_cast<GxCommandId>(command.command) != GxCommandId::display_transfer) return;
    const gpu::GpuMemoryView view = gpu_view(system);
    for (std::optional<PostedSwap>* seen : {&system.gsp.top_swap_seen, &system.gsp.bottom_swap_seen}) {
        if (*seen && view.to_physical((*seen)->left_address) == view.to_physical(command.params[1]))
            (*seen)->left_address = replaced;
    }
}

std::optional<GxCommand> take_command(System& system, u32 queue) {
    using namespace command_queue;
    memory::Memory& memory = system.memory;
    const u32 header = bus_read32(memory, queue);
    const u32 index = bits(header, 0, 8), count = bits(header, 8, 8);
    if (count == 0) return std::nullopt;

    const u32 address = queue + ring + command_size * (index % capacity);
    GxCommand command{static_cast<u8>(read_word(memory, address, 0))};
    for (u32 i = 0; i < command.params.size(); ++i) command.params[i] = read_word(memory, address, 1 + i);
    system.cpu.exclusive.reset();
    bus_write32(memory, queue, (index + 1) % capacity | (count - 1) << 8);
    return command;
}

} // namespace

void run_gx_command_queue(System& system) {
    if (system.gsp.shared_memory_address == 0) return;
    for (u32 done = 0; done < command_queue::max_run_length; ++done) {
        const auto command = take_command(system, command_queue_address(system.gsp));
        if (!command) return;
        gsp_log.trace("gx command 0x{:02X}: [{:08X}]", command->command, fmt::join(command->params, ", "));
        note_picture(system, *command);
        run_gx_command(system, *command);
    }
}

void trigger_gx_command_queue(System& system) {
    GspState& gsp = system.gsp;
    if (gsp.shared_memory_address == 0 || gsp.queue_deferred) return;
    note_posted_swap(system, 0, gsp.top_swap_seen);
    note_posted_swap(system, 1, gsp.bottom_swap_seen);
    if (!gsp.queue_deferred) run_gx_command_queue(system);
}

void apply_framebuffer_info(System& system) {
    using namespace framebuffer_entry;
    if (system.gsp.shared_memory_address == 0) return;
    const gpu::GpuMemoryView view = gpu_view(system);
    for (u32 screen = 0; screen < system.gpu.screens.size(); ++screen) {
        const auto entry = posted_entry(system, screen);
        if (!entry) continue;
        const auto word = [&](u32 index) { return read_word(system.memory, entry->address, index); };
        set_framebuffer(system.gpu, screen, entry->index, view.to_physical(word(left)),
                        view.to_physical(word(right)), word(stride), word(format));
        system.cpu.exclusive.reset();
        bus_write32(system.memory, framebuffer_info_address(system.gsp, screen), entry->index);
    }
}

void finish_gsp_frame(System& system) {
    apply_framebuffer_info(system);
    system.gsp.top_swap_seen.reset();
    system.gsp.bottom_swap_seen.reset();
    if (std::exchange(system.gsp.queue_deferred, false)) run_gx_command_queue(system);
}

} // namespace core
