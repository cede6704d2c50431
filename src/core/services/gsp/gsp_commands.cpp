/*
 * Carries out one GPU command at a time: the command's number picks a case, the parameters go to
 * the GPU's own functions, and the finished work goes to report_gpu_work with the interrupt that
 * stands for it. Addresses are made physical first, except for dma, whose copy gets them as the
 * title gave them. Cache flushes and unknown commands report nothing.
 */
#include "core/services/gsp/gsp_commands.h"

#include "core/gpu_view.h"
#include "gpu/command/command_list.h"
#include "gpu/transfer/copies.h"
#include "gpu/transfer/display_transfer.h"
#include "gpu/transfer/memory_fill.h"

#include "core/system.h"

namespace core {

namespace {

struct Fill {
    u32 start, value, end, control;
};

// A start of 0 or an empty or reversed range is skipped without an interrupt, so a command with
// one usable range reports only that fill.
void fill_buffer(System& system, gpu::GpuMemoryView& view, const Fill& fill, GspInterrupt done) {
    if (fill.start == 0 || fill.start >= fill.end) return;
    // Field values 0, 1 and 2 give 2, 3 and 4; a value of 3 would give 5 and is held at 4.
    const u32 width = std::min(2 + bits(fill.control, 8, 2), 4u);

    // The end may lie just past the memory, where it has no physical address.
    const u32 start = view.to_physical(fill.start);
    memory_fill(system.gpu, view, start, start + (fill.end - fill.start), fill.value, width);
    report_gpu_work(system, done);
}

} // namespace

void run_gx_command(System& system, const GxCommand& command) {
    gpu::Gpu& gpu = system.gpu;
    gpu::GpuMemoryView view = gpu_view(system);
    const auto& p = command.params;

    switch (static_cast<GxCommandId>(command.command)) {
    case GxCommandId::dma:
        dma_copy(gpu, view, p[0], p[1], p[2]);
        return report_gpu_work(system, GspInterrupt::dma);
    case GxCommandId::command_list:
        // The low bits are dropped: a size of 0x17 becomes 0x14.
        process_command_list(gpu, view, view.to_physical(p[0] & ~7u), p[1] & ~3u);
        return report_gpu_work(system, GspInterrupt::command_list);
    case GxCommandId::memory_fill:
        fill_buffer(system, view, {p[0], p[1], p[2], bits(p[6], 0, 16)}, GspInterrupt::fill0);
        return fill_buffer(system, view, {p[3], p[4], p[5], bits(p[6], 16, 16)}, GspInterrupt::fill1);
    case GxCommandId::display_transfer:
        display_transfer(gpu, view, view.to_physical(p[0]), view.to_physical(p[1]), p[2], p[3], p[4]);
        return report_gpu_work(system, GspInterrupt::transfer);
    case GxCommandId::texture_copy:
        texture_copy(gpu, view, view.to_physical(p[0]), view.to_physical(p[1]), p[2], p[3], p[4]);
        return report_gpu_work(system, GspInterrupt::transfer);
    case GxCommandId::flush_cache: return;
    }
    gsp_log.warn("unknown GX command 0x{:02X}", command.command);
}

} // namespace core
