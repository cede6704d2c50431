/*
 * Answers the current thread's service request by writing a reply over the request in the same
 * command buffer. dispatch_ipc reads the header, looks up the route by service name and gives the
 * route's handler the first try. If there is no handler, or it returns false, answer_unknown
 * counts the command and sends the route's refusal, or success with zeros. The reply helpers end
 * in write_reply, which derives the header from the number of words passed. Since request and
 * reply share memory, whatever is needed from the request must be read before the first write.
 */
#include "core/ipc/ipc.h"

#include <algorithm>

#include "base/log/log.h"
#include "core/ipc/routes.h"
#include "core/system.h"

namespace core {

namespace {

constexpr base::Log logger{"morvek_core::services"};

/// Counts the command, and says whether it is seen for the first time.
bool count_unhandled(IpcState& ipc, CommandBuffer request) {
    // A new key starts at 0 and the post-increment yields the old count, so the first call gives
    // true and the second false.
    return ipc.unhandled_commands[{std::string{request.target.name}, request.command}]++ == 0;
}

std::string parameters_text(CommandBuffer request, u32 header) {
    constexpr u32 max_shown = 8;
    std::string text;
    // Arguments start at word 1, after the header. A header of 0x00020080 has two normal words, so
    // words 1 and 2 are shown; with twelve, the text ends after word 8. Translate words are left
    // out.
    for (u32 index = 1; index <= std::min(normal_word_count(header), max_shown); ++index) {
        text += fmt::format("{}0x{:08X}", index > 1 ? ", " : "", request[index]);
    }
    return text;
}

void log_unknown(CommandBuffer request, u32 header, const Refusal* refusal) {
    // A refusal without a network name falls through to the warning below, though its result is
    // still what the title gets.
    if (refusal && !refusal->network_error.empty())
        return logger.warn(
            "network service {} command 0x{:04X}: no network, replying {} (0x{:08X}) instead of "
            "stubbing success",
            request.target.name, request.command, refusal->network_error, refusal->result.raw);
    logger.warn("unimplemented {} command 0x{:04X}({})", request.target.name, request.command,
                parameters_text(request, header));
}

void write_reply(CommandBuffer request, ResultCode result, std::span<const u32> normal,
                 std::span<const u32> translate) {
    // The result counts as a normal word, hence the + 1. For command 0x0005, reply_handle passes
    // no normal and two translate words, which gives 0x00050042. The count field has six bits, so
    // 63 values would make 64 and wrap to 0.
    const u32 header =
        ipc_header(request.command, static_cast<u32>(normal.size()) + 1, static_cast<u32>(translate.size()));
    request.write({header, result.raw});
    u32 index = 2;
    for (const u32 word : normal) request.set(index++, word);
    for (const u32 word : translate) request.set(index++, word);
}

void answer_unknown(IpcState& ipc, CommandBuffer request, u32 header, const Refusal* refusal) {
    // Logging comes before either reply, because parameters_text reads the arguments that the
    // reply overwrites.
    if (count_unhandled(ipc, request)) log_unknown(request, header, refusal);
    if (refusal) return reply_result(request, refusal->result);
    // Zeros follow the result, or the title would read its own arguments as output.
    request.write({ipc_header(request.command, 1, 0), 0, 0, 0, 0, 0, 0, 0});
}

} // namespace

u32 CommandBuffer::operator[](u32 index) const {
    return bus_read32(memory, address(index));
}

u64 CommandBuffer::wide(u32 index) const {
    // The high word is widened before the shift, as shifting a u32 by 32 is undefined. Words 1 and
    // 2 give 0x0000000200000001.
    return (*this)[index] | u64{(*this)[index + 1]} << 32;
}

void CommandBuffer::set(u32 index, u32 value) const {
    bus_write32(memory, address(index), value);
}

void CommandBuffer::write(std::initializer_list<u32> words) const {
    u32 index = 0;
    for (const u32 word : words) set(index++, word);
}

void reply(CommandBuffer request, ResultCode result, std::initializer_list<u32> normal,
           std::initializer_list<u32> translate) {
    write_reply(request, result, normal, translate);
}

void reply_result(CommandBuffer request, ResultCode result) {
    write_reply(request, result, {}, {});
}

void reply_success(CommandBuffer request) {
    reply_result(request, ResultCode{});
}

void reply_handle(CommandBuffer request, Handle handle) {
    // The descriptor for one moved handle is 0x10 and lands in word 2, the handle in word 3.
    reply(request, ResultCode{}, {}, {moved_handles(1), handle});
}

void reply_words(CommandBuffer request, std::span<const u32> values) {
    write_reply(request, ResultCode{}, values, {});
}

void reply_words(CommandBuffer request, std::initializer_list<u32> values) {
    write_reply(request, ResultCode{}, values, {});
}

void reply_long(CommandBuffer request, u64 value, std::initializer_list<u32> more) {
    // The same word order as `wide` reads: 0x100000002 is sent as 2, then 1. `more` then starts at
    // word 4 of the reply.
    std::vector<u32> values{static_cast<u32>(value), static_cast<u32>(value >> 32)};
    values.insert(values.end(), more);
    reply_words(request, values);
}

void acknowledge(System&, CommandBuffer request) {
    reply_success(request);
}

bool run_command(CommandTable table, System& system, CommandBuffer request, u32 header) {
    // The first match is the only one, since CommandTable refuses duplicate ids at compile time.
    const auto command = std::ranges::find(table.commands, command_id(header), &Command::id);
    if (command == table.commands.end()) return false;
    command->run(system, request);
    return true;
}

void dispatch_ipc(System& system, IpcTarget target) {
    const ThreadRecord* thread = system.kernel.current_thread();
    // The buffer lies in the thread's local storage, so without a thread there is nowhere to read
    // or reply.
    if (!thread) return;
    CommandBuffer request{.memory = system.memory, .tls = thread->tls_address, .target = target};
    // Kept as a copy, since a reply replaces word 0. The command id taken from it must be set
    // before a handler runs, because reply headers repeat it.
    const u32 header = request[0];
    request.command = command_id(header);
    logger.trace("IPC {} cmd 0x{:04X} ({} normal, {} translate)", target.name, request.command,
                 normal_word_count(header), translate_word_count(header));

    const Route route = find_route(target.name);
    // A handler that returns false should leave the buffer untouched, as answer_unknown may still
    // log the arguments. run_command keeps to this: it returns false before running anything.
    if (route.handler && route.handler(system, request, header)) return;
    answer_unknown(system.ipc, request, header, route.refusal);
}

} // namespace core
