/*
 * Plays the part of a title on an otherwise complete system. The constructor gives one thread
 * memory and makes it current; after that, system calls go through the processor's registers and
 * service requests through the command buffer in that thread's local storage. Both are dispatched
 * directly, without executing a guest instruction.
 */
#include "support/bare_console.h"

#include <algorithm>
#include <stdexcept>

using namespace core;

BareConsole::BareConsole(BootConfig config) : system(std::move(config)) {
    const u32 pages =
        take_pages(memory, FcramRegion::application, scratch_size, PageSearch::downwards).value();
    memory.map_physical(scratch, pages, scratch_size, memory::permission::read_write,
                        memory::MemoryState::Code);
    // Code at the start and the stack, growing down from the end, share the scratch memory, so it
    // has to be mapped before the thread can run.
    kernel.create_thread(
        memory,
        {.name = "main", .entry = scratch, .stack_top = scratch + scratch_size, .priority = main_priority});
    // Makes the new thread current, which `command_buffer` depends on.
    reschedule(system);
}

u32 BareConsole::svc(u32 number, std::initializer_list<u32> arguments) {
    constexpr size_t argument_registers = 6;
    // Arguments that are not given are zero, not what an earlier call left behind.
    std::fill_n(cpu.r.begin(), argument_registers, 0);
    std::ranges::copy(arguments, cpu.r.begin());
    dispatch_svc(system, number);
    return cpu.r[0];
}

u32 BareConsole::svc_value(u32 number, std::initializer_list<u32> arguments) {
    const u32 result = svc(number, arguments);
    if (result != 0)
        throw std::runtime_error(fmt::format("svc 0x{:02X} failed with 0x{:08X}", number, result));
    return cpu.r[1];
}

std::vector<u32> BareConsole::request(IpcTarget target, const std::vector<u32>& words) {
    const CommandBuffer buffer = command_buffer();
    write_words(buffer.address(), words);
    dispatch_ipc(system, target);
    // The reply has replaced the request in the same buffer, so its own header gives the length: 2
    // normal and 2 translated words make 5 with the header.
    std::vector<u32> reply(1 + normal_word_count(buffer[0]) + translate_word_count(buffer[0]));
    for (u32 index = 0; index < reply.size(); ++index) reply[index] = buffer[index];
    return reply;
}

CommandBuffer BareConsole::command_buffer() {
    return {.memory = memory, .tls = kernel.threads.at(kernel.current.value()).tls_address};
}

void BareConsole::write_words(u32 address, const std::vector<u32>& words) {
    u32 index = 0;
    for (const u32 word : words) write_word(memory, address, index++, word);
}

std::vector<u32> BareConsole::read_words(u32 address, u32 count) {
    std::vector<u32> words(count);
    for (u32 i = 0; i < count; ++i) words[i] = read_word(memory, address, i);
    return words;
}

std::vector<u8> BareConsole::read_bytes(u32 address, u32 size) {
    std::vector<u8> bytes(size);
    memory.read_bytes(address, bytes);
    return bytes;
}

// The receive buffers are described in thread-local storage, from 0x180 on, as pairs of descriptor
// and address. This fills the pair for buffer 0.
void BareConsole::set_receive_buffer(u32 address, u32 size) {
    constexpr u32 first_descriptor = 0x180;
    write_words(command_buffer().tls + first_descriptor, {static_buffer_descriptor(size, 0), address});
}
