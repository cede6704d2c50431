// The system calls of the process as a whole: its end, its output, the clock, its handles and its requests.
#include <algorithm>

#include "base/bytes.h"
#include "base/text.h"
#include "core/kernel/calls.h"
#include "core/saves/save_keeper.h"
#include "core/system.h"

namespace core {

namespace {

constexpr u32 max_debug_string_length = 4096;
constexpr u32 max_port_name_length = 12;
constexpr size_t trail_shown_at_break = 24;
/// The time that a service takes to answer; other threads run meanwhile.
constexpr u64 request_cycles = 10'456;

std::string_view break_reason_name(u32 reason) {
    constexpr std::string_view names[] = {"panic", "assert", "user"};
    return reason < std::size(names) ? names[reason] : "unknown";
}

/// Old lines are removed in batches, so that a talkative title does not move the whole text with every call.
void append_line(std::string& output, std::string_view line) {
    constexpr size_t kept = 1 << 20;
    constexpr size_t batch = 1 << 16;
    output.append(line).push_back('\n');
    if (output.size() > kept + batch) output.erase(0, output.find('\n', output.size() - kept - 1) + 1);
}

/// The log limits only lines that repeat. A title could still fill the disk with lines that are all
/// different, so there is a limit here too.
void quote_title(SvcState& svc, std::string_view text) {
    constexpr u64 most = 16 << 20;
    if (svc.quoted_bytes > most) return;
    const std::string line = fmt::format("[guest] {}", text);
    svc_log.quote(base::LogLevel::info, line);
    // About the length of what the log puts before each text.
    constexpr u64 time_and_target = 50;
    svc.quoted_bytes += time_and_target + line.size();
    if (svc.quoted_bytes > most)
        svc_log.warn("the title has printed {} MiB, the log ends here for it", most >> 20);
}

void warn_of_closed_session(SvcState& svc, Handle handle) {
    constexpr size_t most_logged = 64;
    if (svc.closed_sessions.size() < most_logged && svc.closed_sessions.insert(handle).second)
        svc_log.warn("svcSendSyncRequest on invalid handle 0x{:X}", handle);
}

} // namespace

void end_process(System& system) {
    for (ThreadRecord& thread : system.kernel.threads) thread.state = ThreadState::exited;
    system.kernel.known_outlook.reset();
    system.kernel.current.reset();
    system.kernel.reschedule_requested = true;
    system.exited = true;
    if (system.fs.keeper) system.fs.keeper->end();
}

CallResult svc::exit_process(const SystemCall& call) {
    svc_log.info("guest called svcExitProcess");
    end_process(call.system);
    return std::nullopt;
}

CallResult svc::get_process_id(const SystemCall& call) {
    call.r[1] = call.kernel.process_id;
    return svc_result::success;
}

CallResult svc::break_execution(const SystemCall& call) {
    svc_log.error("guest called svcBreak ({}) at 0x{:08X}", break_reason_name(call.r[0]), call.caller());
    svc_log.error("{}", dump_registers(call.system.cpu));
    svc_log.error("the instructions leading here were:");
    for (const u32 step : call.system.diagnostics.instruction_trail.latest(trail_shown_at_break)) {
        svc_log.error("  {}", trail_entry_text(step));
    }
    call.system.faulted = true;
    return std::nullopt;
}

CallResult svc::output_debug_string(const SystemCall& call) {
    std::vector<u8> bytes(std::min(call.r[1], max_debug_string_length));
    call.memory.read_bytes(call.r[0], bytes);
    const std::string text = base::lossy_utf8(base::text_of(bytes));
    quote_title(call.system.svc, text);
    append_line(call.system.svc.debug_output, text);
    return svc_result::success;
}

CallResult svc::get_system_tick(const SystemCall& call) {
    call.r[0] = static_cast<u32>(call.now);
    call.r[1] = static_cast<u32>(call.now >> 32);
    call.system.cpu.cycles += get_system_tick_cycles;
    return std::nullopt;
}

CallResult svc::close_handle(const SystemCall& call) {
    Kernel& kernel = call.kernel;
    if (const auto id = kernel.handles.find(call.r[0])) {
        kernel.objects.retain(*id);
        kernel.handles.close(kernel.objects, call.r[0]);
        release_object(kernel.objects, call.memory, *id);
    }
    return svc_result::success;
}

CallResult svc::duplicate_handle(const SystemCall& call) {
    const Handle handle = call.r[1];
    const auto id = call.kernel.resolve_handle(handle);
    if (!id) {
        svc_log.warn("svcDuplicateHandle on invalid handle 0x{:X}", handle);
        return svc_result::invalid_handle;
    }
    const auto& names = call.kernel.handles.names;
    const auto name = names.find(handle);
    call.r[1] = call.kernel.create_handle(*id, name == names.end() ? "?" : name->second);
    return svc_result::success;
}

CallResult svc::connect_to_port(const SystemCall& call) {
    const std::string name = call.memory.read_cstring(call.r[1], max_port_name_length);
    svc_log.debug("svcConnectToPort(\"{}\")", name);
    return call.hand_out(ClientPort{name}, name);
}

CallResult svc::send_sync_request(const SystemCall& call) {
    Kernel& kernel = call.kernel;
    const auto id = kernel.resolve_handle(call.r[0]);
    if (!id) {
        warn_of_closed_session(call.system.svc, call.r[0]);
        return svc_result::invalid_handle;
    }

    // A copy: the service may close the session, or make objects and so move the table.
    ClientSession target;
    const KernelObject* object = kernel.objects.find(*id);
    if (const auto* session = std::get_if<ClientSession>(object)) {
        target = *session;
    } else if (const auto* port = std::get_if<ClientPort>(object)) {
        target.name = port->name;
    } else {
        svc_log.warn("svcSendSyncRequest on a {} handle", object ? kind_name(*object) : "missing");
        return svc_result::invalid_handle;
    }

    dispatch_ipc(call.system, {target.name, target.session_id});
    const ThreadRecord* thread = kernel.current_thread();
    if (thread && thread->state == ThreadState::running) kernel.sleep(request_cycles, call.system.cpu.cycles);
    return svc_result::success;
}

} // namespace core
