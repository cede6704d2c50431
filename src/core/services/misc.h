// Services of which titles need only a few answers to go on: network, power and accounts. Each is a table
// that its route hands to `misc_handle`.
#pragma once

#include "core/ipc/ipc.h"

namespace core {

extern const CommandTable connection_commands;
extern const CommandTable power_commands;
extern const CommandTable ssl_commands;
extern const CommandTable process_commands;
extern const CommandTable socket_commands;
extern const CommandTable network_daemon_commands;
extern const CommandTable only_initialize;

template <const CommandTable& table> bool misc_handle(System& system, CommandBuffer request, u32 header) {
    return run_command(table, system, request, header);
}

} // namespace core
