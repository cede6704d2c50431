/*
 * Answers the title's GPU requests by looking up the command's number in a table. Register
 * requests go straight to the GPU's registers, while copies, fills, transfers and command lists
 * are turned into the same `GxCommand` that the shared queue uses and run before the reply.
 * Registering the relay queue comes first for a title that wants interrupts: it stores the event
 * and hands out the shared page, both kept in `GspState`. Virtual addresses of framebuffers become
 * physical on the way in and virtual again on the way out.
 */
#include "core/services/gsp/gsp.h"

#include <utility>

#include "base/bytes.h"
#include "core/gpu_view.h"
#include "core/ipc/answers.h"
#include "core/kernel/page_pool.h"
#include "core/kernel/results.h"
#include "core/services/gsp/gsp_commands.h"

#include "core/system.h"

namespace core {

namespace {

constexpr u16 last_command = 0x001F;
constexpr u16 unanswered_command = 0x001D;

/// A success, although it is not 0.
constexpr ResultCode registered{0x2A07};

constexpr u32 register_offset_limit = 0x420000;
constexpr u32 max_register_write = 128;

/// For the two commands that check no size, which then take at most the whole range of offsets.
u32 word_count(u32 size) {
    // The division drops a broken last word: a size of 10 gives 2 words. The largest answer is
    // 0x108000 words.
    return std::min(size, register_offset_limit) / 4;
}

void write_hw_regs(System& system, u32 offset, u32 size, u32 data, std::optional<u32> masks) {
    // At most 128 bytes, or 32 words, are taken at once. A refused write changes no register and
    // is only logged; both callers still reply with a success.
    if (offset >= register_offset_limit || size > max_register_write)
        return gsp_log.warn("gsp WriteHWRegs out of range: offset 0x{:X} size 0x{:X}", offset, size);

    for (u32 i = 0; i < size / 4; ++i) {
        const u32 mask = masks ? read_word(system.memory, *masks, i) : ~u32{0};
        // Bits outside the mask keep their old value: 0xAABBCCDD with the mask 0xFF and the data
        // 0x11 becomes 0xAABBCC11. Without masks every bit counts as set, and nothing is kept.
        const u32 kept = read_io_register(system.gpu, offset + 4 * i) & ~mask;
        write_io_register(system.gpu, offset + 4 * i, kept | (read_word(system.memory, data, i) & mask));
    }
}

void write_io_registers(System& system, CommandBuffer request) {
    write_hw_regs(system, request[1], request[2], request[4], std::nullopt);
    reply_success(request);
}

void write_io_registers_masked(System& system, CommandBuffer request) {
    write_hw_regs(system, request[1], request[2], request[4], request[6]);
    reply_success(request);
}

void write_io_register_repeatedly(System& system, CommandBuffer request) {
    const u32 offset = request[1], count = word_count(request[2]), data = request[4];
    // The offset stays the same while the data moves on, so one register gets all the words, in
    // their order.
    for (u32 i = 0; i < count; ++i) write_io_register(system.gpu, offset, read_word(system.memory, data, i));
    reply_success(request);
}

void read_io_registers(System& system, CommandBuffer request) {
    const u32 offset = request[1], count = word_count(request[2]);
    std::vector<u8> values;
    for (u32 i = 0; i < count; ++i) base::append(values, read_io_register(system.gpu, offset + 4 * i));
    reply_with_static_buffer(request, {}, values, 4 * count);
}

void set_buffer_swap(System& system, CommandBuffer request) {
    const u32 screen = request[1], active = request[2], left = request[3], right = request[4];
    const u32 stride = request[5], format = request[6];
    gsp_log.debug(
        "gsp: SetBufferSwap screen {} active {} left 0x{:08X} right 0x{:08X} stride {} format 0x{:X}", screen,
        active, left, right, stride, format);
    const gpu::GpuMemoryView view = gpu_view(system);
    // The title gives virtual addresses, but the screens' registers hold physical ones.
    set_framebuffer(system.gpu, screen, active, view.to_physical(left), view.to_physical(right), stride,
                    format);
    reply_success(request);
}

/// The request's words are the command's parameters.
template <GxCommandId id> void run_at_once(System& system, CommandBuffer request) {
    GxCommand command{static_cast<u8>(id)};
    // Word 0 is the request's header, so the seven parameters are words 1 to 7.
    for (u32 i = 0; i < command.params.size(); ++i) command.params[i] = request[1 + i];

    // A request has a word for each buffer's control bits, the queue one for both.
    if (id == GxCommandId::memory_fill) command.params.back() = bits(request[7], 0, 16) | request[8] << 16;
    run_gx_command(system, command);
    reply_success(request);
}

void set_force_black(System& system, CommandBuffer request) {
    // Only the low byte counts: 0x100 does not turn the screens black.
    system.screens.force_black = bits(request[1], 0, 8) != 0;
    reply_success(request);
}

void trigger_queue(System& system, CommandBuffer request) {
    trigger_gx_command_queue(system);
    reply_success(request);
}

void answer_zero(System&, CommandBuffer request) {
    reply_words(request, {0});
}

void hold_relay_event(System& system, std::optional<ObjectId> event) {
    // The new event is retained before the old one is released. If the title registers the same
    // event twice, the other order could free it in between.
    if (event) system.kernel.objects.retain(*event);
    if (const auto before = std::exchange(system.gsp.relay_event, event))
        system.kernel.objects.release(*before);
}

std::optional<ObjectId> create_shared_page(System& system) {
    const auto block = create_service_block(system.kernel.objects, system.memory, "GSP", memory::page_size);
    return block ? std::optional(block->id) : std::nullopt;
}

void register_relay_queue(System& system, CommandBuffer request) {
    GspState& gsp = system.gsp;
    hold_relay_event(system, system.kernel.resolve_handle(request[3]));
    // The page is made once. A title that registers again gets a new handle to the same block,
    // since `unregister_relay_queue` lets go of the event but not of the page.
    if (!gsp.shared_memory) gsp.shared_memory = create_shared_page(system);
    if (!gsp.shared_memory) {
        gsp_log.error("gsp: no memory is left for the shared page");
        return reply_result(request, svc_result::out_of_memory);
    }
    drop_gsp_interrupts(system);
    gsp_log.debug("gsp: registered interrupt relay queue, slot {}", gsp.thread_slot);
    reply(request, registered, {gsp.thread_slot},
          {copied_handles(1), system.kernel.create_handle(*gsp.shared_memory, "GSP shared memory")});
}

void unregister_relay_queue(System& system, CommandBuffer request) {
    hold_relay_event(system, std::nullopt);
    reply_success(request);
}

template <bool held> void set_rights(System& system, CommandBuffer request) {
    // Nobody is made to wait: trying to acquire the rights and acquiring them both succeed at
    // once.
    system.gsp.rights_held = held;
    reply_success(request);
}

std::array<u32, 9> display_capture_info(System& system) {
    const gpu::GpuMemoryView view = gpu_view(system);
    const auto& [top, bottom] = system.gpu.screens;
    // clang-format off
    return {view.to_virtual(top.shown_left()), view.to_virtual(top.shown_right()), top.format, top.stride,
            view.to_virtual(bottom.shown_left()), view.to_virtual(bottom.shown_right()), bottom.format,
            bottom.stride, 0};
    // clang-format on
}

/// The last word lies beyond what the header counts.
void get_capture_info(System& system, CommandBuffer request) {
    const auto info = display_capture_info(system);
    reply_words(request, std::span(info).first(8));
    // The header is word 0, the result word 1 and the eight counted values words 2 to 9, which
    // makes 10 the first word behind them.
    request.set(10, info.back());
}

// clang-format off
constexpr Command commands[] = {
    {0x0001, "WriteHWRegs",          write_io_registers},
    {0x0002, "WriteMaskedRegisters", write_io_registers_masked},
    {0x0003, "RepeatRegisterWrite",  write_io_register_repeatedly},
    {0x0004, "ReadRegisters",        read_io_registers},
    {0x0005, "SetBufferSwap",        set_buffer_swap},
    {0x0006, "RunCommandList",       run_at_once<GxCommandId::command_list>},
    {0x0007, "Copy",                 run_at_once<GxCommandId::dma>},
    {0x000B, "ForceBlack",           set_force_black},
    {0x000C, "TriggerQueue",         trigger_queue},
    {0x000D, "DisplayTransfer",      run_at_once<GxCommandId::display_transfer>},
    {0x000E, "TextureCopy",          run_at_once<GxCommandId::texture_copy>},
    {0x000F, "MemoryFill",           run_at_once<GxCommandId::memory_fill>},
    {0x0012, "AnswerZero",           answer_zero},
    {0x0013, "RegisterRelayQueue",   register_relay_queue},
    {0x0014, "UnregisterRelayQueue", unregister_relay_queue},
    {0x0015, "TryAcquireRights",     set_rights<true>},
    {0x0016, "AcquireRights",        set_rights<true>},
    {0x0017, "ReleaseRights",        set_rights<false>},
    {0x0018, "GetCaptureInfo",       get_capture_info},
};
// clang-format on

} // namespace

bool gsp_gpu_handler(System& system, CommandBuffer request, u32 header) {
    const u16 id = command_id(header);
    // These numbers are left to the caller, without a reply. A number within the range that the
    // table lacks, such as 0x0008, gets a plain success below.
    if (id == 0 || id > last_command || id == unanswered_command) return false;
    if (!run_command(commands, system, request, header)) reply_success(request);
    return true;
}

} // namespace core
