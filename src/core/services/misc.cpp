/*
 * Answers small services out of constant tables, with no state of its own between requests. A row
 * pairs a command number with a handler, and `misc_handle` passes the chosen table to
 * `run_command`. Rows mostly use the ready-made replies such as `acknowledge` and `answer`. The
 * local handlers are for commands that must fill the title's memory or return a static buffer.
 */
#include "core/services/misc.h"

#include <algorithm>

#include "base/bytes.h"
#include "core/gpu_view.h"
#include "core/ipc/answers.h"

#include "core/system.h"

namespace core {

namespace {

// These two bound counts that a title passes in, and with them the memory and time that one
// request can take.
constexpr u32 max_step_hours = 0x8000;
constexpr u32 max_random_bytes = 0x100000;
constexpr u32 full_battery = 5;
/// A daemon's status; 0 would mean that it is busy.
constexpr u32 suspended = 3;

/// Settings for a connection that is never made.
void give_connection_settings(System&, CommandBuffer request) {
    constexpr u32 settings_size = 0x200;
    reply_with_static_buffer(request, {}, {}, settings_size);
}

// The first argument counts entries of two bytes, so 24 hours fill 48 bytes at the address in word
// 5. The count is limited before it is multiplied: otherwise 0x80000000 entries would wrap to a
// size of 0.
void get_step_history(System& system, CommandBuffer request) {
    fill_buffer(system.memory, request[5], std::min(request[1], max_step_hours) * u32{sizeof(u16)});
    reply_success(request);
}

/// SplitMix64. The seed is guest time, so that a recorded run repeats itself.
std::vector<u8> random_bytes(u64 state, u32 count) {
    std::vector<u8> bytes;
    while (bytes.size() < count) {
        // `state` is the function's own copy and steps by a constant each round, while `z` is the
        // scrambled output. `>>` binds tighter than `^`, so the lines below mix `z` with a shifted
        // copy of itself.
        u64 z = state += 0x9E3779B97F4A7C15;
        z = (z ^ z >> 30) * 0xBF58476D1CE4E5B9;
        z = (z ^ z >> 27) * 0x94D049BB133111EB;
        base::append(bytes, z ^ z >> 31);
    }
    // Rounds add eight bytes at a time, so a count of 10 makes 16 bytes, of which the last six are
    // dropped here.
    bytes.resize(count);
    return bytes;
}

// Serves both the ssl and the process table, whose requests have the same layout. Two requests at
// the same cycle count get the same bytes. A size above the limit is cut to it, and the rest of
// the title's buffer is left as it was.
void generate_random_data(System& system, CommandBuffer request) {
    const u32 size = std::min(request[1], max_random_bytes), descriptor = request[2], address = request[3];
    write_bytes_coherent(system, address, random_bytes(system.cpu.cycles, size));
    reply(request, {}, {}, {descriptor, address});
}

// clang-format off
constexpr Command connection_rows[] = {
    {0x0001, "CreateDefaultConfig",     give_connection_settings},
    {0x0004, "ConnectAsync",            finish_at_once<4, not_connected>},
    {0x0005, "GetConnectResult",        refuse<not_connected>},
    {0x0008, "CloseAsync",              finish_at_once<4>},
    {0x000A, "GetLastErrorCode",        answer<0>},
    {0x000D, "GetWifiStatus",           answer<0>},
    {0x000E, "GetCurrentAPInfo",        answer<0>},
    {0x002D, "SetRequestEulaVersion",   give_connection_settings},
    {0x0030, "RegisterDisconnectEvent", acknowledge},
    {0x003E, "IsConnected",             answer<false>},
    {0x0040, "SetClientVersion",        acknowledge},
};

constexpr Command power_rows[] = {
    {0x0005, "GetAdapterState",       answer<true>},
    {0x0006, "GetShellState",         answer<true>},
    {0x0007, "GetBatteryLevel",       answer<full_battery>},
    {0x0008, "GetBatteryChargeState", answer<false>},
    {0x0009, "GetPedometerState",     answer<false>},
    {0x000B, "GetStepHistory",        get_step_history},
    {0x000C, "GetTotalStepCount",     answer<0>},
};

constexpr Command ssl_rows[] = {
    {0x0001, "Initialize",         acknowledge},
    {0x0011, "GenerateRandomData", generate_random_data},
};

constexpr Command process_rows[] = {
    {0x000D, "GenerateRandomBytes", generate_random_data},
};

constexpr Command socket_rows[] = {
    {0x0001, "InitializeSockets", acknowledge},
    {0x0016, "GetHostId",         answer<0>},
    {0x0019, "ShutdownSockets",   acknowledge},
};

/// Titles pause and resume background networking, of which there is none.
constexpr Command network_daemon_rows[] = {
    {0x0001, {}, acknowledge}, {0x0002, {}, acknowledge}, {0x0006, {}, acknowledge},
    {0x0007, {}, acknowledge}, {0x0008, {}, acknowledge}, {0x0009, {}, acknowledge},
    {0x000A, {}, acknowledge}, {0x000E, {}, acknowledge}, {0x0014, {}, acknowledge},
    {0x000D, "QueryStatus", answer<suspended>},
};

constexpr Command only_initialize_rows[] = {
    {0x0001, "Initialize", acknowledge},
};
// clang-format on

} // namespace

// The `extern` declarations in the header give these constants external linkage, which other files
// need to name them as template arguments. `constinit` has them ready before any dynamic
// initialization runs.
constinit const CommandTable connection_commands = connection_rows;
constinit const CommandTable power_commands = power_rows;
constinit const CommandTable ssl_commands = ssl_rows;
constinit const CommandTable process_commands = process_rows;
constinit const CommandTable socket_commands = socket_rows;
constinit const CommandTable network_daemon_commands = network_daemon_rows;
constinit const CommandTable only_initialize = only_initialize_rows;

} // namespace core
