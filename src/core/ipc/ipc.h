// How a title talks to the services: it writes a request into its thread's command buffer, and the handler of
// the session's service writes the reply over it. A service is a table of commands,
//     constexpr Command commands[] = {{0x0002, "GetRegion", get_region}};
//     bool cfg_handle(System& system, CommandBuffer request, u32 header) {
//         return run_command(commands, system, request, header);
//     }
// and a row in the table of routes.cpp.
#pragma once

#include <initializer_list>
#include <map>
#include <span>
#include <string>
#include <string_view>
#include <utility>

#include "core/kernel/object.h"
#include "core/result_code.h"

namespace memory {
struct Memory;
}

namespace core {

struct System;

/// Word 0 of a request or reply: the command, then how many normal and translate words follow.
constexpr u32 ipc_header(u16 command, u32 normal_words, u32 translate_words) {
    return u32{command} << 16 | (normal_words & 63) << 6 | (translate_words & 63);
}
constexpr u16 command_id(u32 header) {
    return static_cast<u16>(header >> 16);
}
constexpr u32 normal_word_count(u32 header) {
    return bits(header, 6, 6);
}
constexpr u32 translate_word_count(u32 header) {
    return bits(header, 0, 6);
}

/// The translate words that stand before handles, and before a static buffer's address.
constexpr u32 copied_handles(u32 count) {
    return (count - 1) << 26;
}
constexpr u32 moved_handles(u32 count) {
    return copied_handles(count) | 0x10;
}
constexpr u32 static_buffer_descriptor(u32 size, u32 index) {
    return size << 14 | index << 10 | 2;
}

/// Whom a request is for.
struct IpcTarget {
    /// The name of the session's service, or of the port. It lasts as long as the request.
    std::string_view name;
    /// `ClientSession::session_id`; 0 for a port.
    u32 session_id = 0;
};

/// A view of the 64 words in the calling thread's local storage. The reply overwrites the request, so read
/// every argument first.
struct CommandBuffer {
    static constexpr u32 offset_in_tls = 0x80;

    memory::Memory& memory;
    /// The calling thread's local storage, which also describes its static buffers.
    u32 tls = 0;
    /// The id of the request's command, which the replies below repeat.
    u16 command = 0;
    IpcTarget target;

    /// The address of a word, for arguments that are text or bytes.
    u32 address(u32 index = 0) const { return tls + offset_in_tls + 4 * index; }
    u32 operator[](u32 index) const;
    /// Two words, the low one first.
    u64 wide(u32 index) const;
    void set(u32 index, u32 value) const;
    /// Writes words from the header on. For replies whose header does not describe them.
    void write(std::initializer_list<u32> words) const;
};

/// The header, the result, the normal words and the translate words.
void reply(CommandBuffer request, ResultCode result, std::initializer_list<u32> normal,
           std::initializer_list<u32> translate = {});
void reply_result(CommandBuffer request, ResultCode result);
void reply_success(CommandBuffer request);
/// Success and one moved handle.
void reply_handle(CommandBuffer request, Handle handle);
/// Success and at most 62 values.
void reply_words(CommandBuffer request, std::span<const u32> values);
void reply_words(CommandBuffer request, std::initializer_list<u32> values);
/// Success, a value of two words, the low one first, and what comes after it.
void reply_long(CommandBuffer request, u64 value, std::initializer_list<u32> more = {});

/// Answers a request to a service. If it gives false, the request gets the answer for unknown commands.
using Handler = bool(System& system, CommandBuffer request, u32 header);

struct Command {
    u16 id;
    std::string_view name;
    void (*run)(System& system, CommandBuffer request);
};

/// A service's commands. An array that has an id twice does not compile.
struct CommandTable {
    template <size_t count> consteval CommandTable(const Command (&rows)[count]) : commands(rows) {
        for (size_t i = 0; i < count; ++i)
            for (size_t k = 0; k < i; ++k)
                if (rows[k].id == rows[i].id) throw "two commands have one id";
    }

    std::span<const Command> commands;
};

/// The body of a command that has no effect and succeeds.
void acknowledge(System& system, CommandBuffer request);

/// False when the table lacks the header's command.
bool run_command(CommandTable table, System& system, CommandBuffer request, u32 header);

/// How often each command that nothing answers was seen, by service name and command.
using ServiceCommandCounts = std::map<std::pair<std::string, u16>, u32>;

struct IpcState {
    ServiceCommandCounts unhandled_commands;
};

/// Answers the request of the current thread, if there is one.
void dispatch_ipc(System& system, IpcTarget target);

} // namespace core
