#include "core/ipc/answers.h"

#include "base/log/log.h"
#include "memory/memory.h"

#include "core/system.h"

namespace core {

namespace {

constexpr base::Log logger{"morvek_core::services"};

} // namespace

void reply_and_signal(System& system, CommandBuffer request, ResultCode result, u32 word) {
    if (const auto event = system.kernel.resolve_handle(request[word])) system.kernel.signal_event(*event);
    reply_result(request, result);
}

void reply_new_handle(Kernel& kernel, CommandBuffer request, ObjectId id, std::string debug_name) {
    reply(request, {}, {}, {copied_handles(1), kernel.create_handle(id, std::move(debug_name))});
}

void reply_out_of_memory(CommandBuffer request) {
    logger.error("{}: no free page for its shared memory", request.target.name);
    reply_result(request, ResultCode{0xD86007F3});
}

std::vector<u8> read_buffer(memory::Memory& memory, u32 address, u32 size) {
    std::vector<u8> bytes(size);
    if (address != 0) memory.read_bytes(address, bytes);
    return bytes;
}

void fill_buffer(memory::Memory& memory, u32 address, u32 size, std::span<const u8> content) {
    static constexpr std::array<u8, memory::page_size> zeros{};
    content = content.first(std::min<size_t>(content.size(), size));
    memory.write_bytes(address, content);

    const u64 end = std::min(u64{address} + size, u64{1} << 32);
    for (u64 at = address + content.size(); at < end && memory.is_mapped(static_cast<u32>(at));) {
        const u64 next = std::min(align_up(at + 1, memory::page_size), end);
        memory.write_bytes(static_cast<u32>(at), std::span(zeros).first(next - at));
        at = next;
    }
}

u32 reply_with_static_buffer(CommandBuffer request, std::initializer_list<u32> words,
                             std::span<const u8> data, u32 limit) {
    const auto buffer = static_buffer(request.memory, request.tls, 0);
    const u32 size = std::min(limit, buffer.size);
    fill_buffer(request.memory, buffer.address, size, data);
    reply(request, {}, words, {static_buffer_descriptor(size, 0), buffer.address});
    return buffer.address;
}

} // namespace core
