/*
 * Logs a title's report of a fatal error, answers it and, unless the report is only for the log,
 * records the error and marks the system as faulted. The error's type decides how the details are
 * read: as registers for a CPU exception, as text otherwise. The user string is acknowledged and
 * goes no further.
 */
#include "core/services/err.h"

#include "base/log/log.h"
#include "base/text.h"

#include "core/system.h"

namespace core {

namespace {

constexpr base::Log logger{"morvek_core::services::err"};

constexpr u32 cpu_exception = 3, only_logged = 5;
constexpr u32 message_size = 96;

std::string_view type_name(u32 type) {
    constexpr std::string_view names[] = {"generic",       "corrupted",      "card removed",
                                          "CPU exception", "result failure", "logged"};
    return type < std::size(names) ? names[type] : "unknown";
}

/// The word at which the error's details begin, after two title ids. What they are depends on the error's
/// type.
constexpr u32 details = 9;

void log_exception(CommandBuffer request) {
    // The registers follow six words of exception details, so r0 is word 15 and r7, the last one
    // logged, is word 22.
    constexpr u32 registers = details + 6;
    logger.error("  exception type {}, fault 0x{:08X}", bits(request[details], 0, 8), request[details + 1]);
    for (u32 i = 0; i < 8; ++i) logger.error("  r{} = 0x{:08X}", i, request[registers + i]);
}

void log_message(CommandBuffer request) {
    // The size limits the read if the text has no terminator. A message that is blank after
    // trimming is not logged.
    const std::string text = request.memory.read_cstring(request.address(details), message_size);
    if (const auto message = base::trim(text); !message.empty()) logger.error("  message \"{}\"", message);
}

void throw_fatal_error(System& system, CommandBuffer request) {
    // The first word packs three numbers: 0x00020103 is type 3, revision 1.2.
    const u32 kind = request[1], type = bits(kind, 0, 8), result = request[2], pc = request[3];
    logger.error("=== the title reported a fatal error ===");
    logger.error("  type    {} ({})", type_name(type), type);
    logger.error("  result  0x{:08X}", result);
    logger.error("  pc      0x{:08X}", pc);
    logger.error("  process 0x{:08X}", request[4]);
    logger.error("  rev     {}.{}", bits(kind, 8, 8), bits(kind, 16, 16));
    if (type == cpu_exception) {
        log_exception(request);
    } else {
        log_message(request);
    }
    // The answer comes after the last read of the request and before the type is checked, so a
    // report that is only logged is answered as well.
    reply_success(request);
    if (type == only_logged) return;
    record_fatal_error(system.diagnostics,
                       fmt::format("{} error 0x{:08X} at pc 0x{:08X}", type_name(type), result, pc));
    system.faulted = true;
}

// clang-format off
constexpr Command commands[] = {
    {0x0001, "ThrowFatalError", throw_fatal_error},
    {0x0002, "SetUserString",   acknowledge},
};
// clang-format on

} // namespace

bool err_handle(System& system, CommandBuffer request, u32 header) {
    return run_command(commands, system, request, header);
}

} // namespace core
