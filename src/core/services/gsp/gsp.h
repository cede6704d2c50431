// gsp::Gpu, the title's only door to the GPU. It answers requests, and owns a page shared with the title
// through which commands, framebuffer changes and interrupts are queued. On the emulation thread: a command
// is complete before the reply is written, but reported later, as titles expect the GPU to take its time.
// Titles change the page with exclusive accesses, which end whenever the service writes there.
#pragma once

#include <array>
#include <optional>
#include <vector>

#include "core/guest_time.h"
#include "core/kernel/object.h"

namespace core {

struct CommandBuffer;
struct System;

enum class GspInterrupt : u8 { fill0, fill1, top_vblank, bottom_vblank, transfer, command_list, dma };

struct GxCommand {
    u8 command = 0;
    std::array<u32, 7> params{};
};

/// The interrupt for work that the GPU has done, and when the title is to get it.
struct GpuReport {
    GspInterrupt interrupt{};
    u64 due = 0;
    /// The thread that asked for the work. The report is put off until that thread has gone on, but for two
    /// milliseconds at most.
    std::optional<ThreadSlot> caller;
    /// How often the report was put off, and whether the caller was running the last time.
    u32 looks = 0;
    bool caller_ran = false;
};

/// A framebuffer change that the title has posted.
struct PostedSwap {
    u32 index = 0;
    u32 left_address = 0;

    bool operator==(const PostedSwap&) const = default;
};

struct GspState {
    /// The block of the shared page.
    std::optional<u32> shared_memory;

    /// Written by the kernel when the title maps the block named "GSP"; until then 0, and nothing is queued.
    u32 shared_memory_address = 0;

    /// The title's event that announces interrupts.
    std::optional<u32> relay_event;

    /// Which of the shared page's queues are the title's.
    u32 thread_slot = 0;
    bool rights_held = false;

    /// Unused, but the format of saved states has a field for it.
    std::vector<GxCommand> gx_commands;

    /// The first change seen for each screen in this frame. A second, different one holds the command queue
    /// back until the first is shown.
    std::optional<PostedSwap> top_swap_seen;
    std::optional<PostedSwap> bottom_swap_seen;
    bool queue_deferred = false;

    std::vector<GpuReport> reports;

    /// When the bottom screen's next vertical blank comes. Never saved: at the end of a frame, where states
    /// are saved, it is always still to come.
    u64 bottom_vblank_due = end_of_time;
};

bool gsp_gpu_handler(System&, CommandBuffer, u32 header);

/// Queues the interrupt in the shared page and signals the title's event.
void signal_gsp_interrupt(System&, GspInterrupt);

/// Signals the interrupt some 50 microseconds later, and one piece of work after the other. Titles count on
/// hearing of it only after their request has returned, when they have noted that the GPU is at work.
void report_gpu_work(System&, GspInterrupt);

/// At the end of a frame, and after loading a state: the bottom screen's vertical blank comes a tenth of a
/// millisecond after the top one's, so a title can wait for one and then for the other.
void expect_bottom_vblank(System&);

/// Signals what has come due. The scheduling pass calls it at the kernel's alarm.
void signal_due_gsp_interrupts(System&);

/// Called when a title registers its event: it never takes the interrupts from before, and enough of them
/// would fill the queue, which then signals nobody.
void drop_gsp_interrupts(System&);

/// Runs every command in the title's queue.
void run_gx_command_queue(System&);

/// Runs the queue's commands, unless the title is a frame ahead of the screens: then the frame's end does.
void trigger_gx_command_queue(System&);

/// Shows the framebuffers that the title has posted.
void apply_framebuffer_info(System&);

/// What a frame's end does before the two vertical blanks: `apply_framebuffer_info`, then the commands that
/// were held back for it.
void finish_gsp_frame(System&);

} // namespace core
