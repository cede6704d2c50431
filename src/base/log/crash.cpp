/*
 * Turns an uncaught exception, a fault or an abort into one PANIC line with a backtrace, then
 * hands over to whatever would have dealt with it before. `install_panic_hook` puts the terminate
 * handler and the platform's fault hooks in place. These go through `report_the_end`, which lets
 * one thread write, and `report`, which passes the line to `log_crash`. The Windows and POSIX
 * halves both define `watch_for_faults` and `CrashStack`.
 */
#include "base/log/crash.h"

#include <algorithm>
#include <atomic>
#include <csignal>
#include <exception>
#include <thread>

#ifdef _WIN32
#include <windows.h>
#else
#include <unistd.h>
#endif

#include "base/log/backtrace.h"
#include "base/log/logger.h"
#include "base/thread.h"

namespace base {
namespace {

constexpr size_t crash_stack_size = 256 * 1024;
// Bounds two waits: that of other crashing threads for the reporter, and on POSIX the report
// itself, since SIGALRM ends the process by default.
constexpr std::chrono::seconds max_report_length{30};

/// The line is made on the stack: the heap may be what broke.
template <class... Args> void report(fmt::format_string<Args...> description, Args&&... args) {
    // The buffer holds 500 bytes in itself, so only a longer line would need the heap.
    fmt::memory_buffer line;
    fmt::format_to(fmt::appender(line), "[{:9.3f} PANIC] thread '{}' ", log_seconds(), thread_name());
    fmt::format_to(fmt::appender(line), description, std::forward<Args>(args)...);
    std::ranges::replace(line, '\n', ' ');
    log_crash({line.data(), line.size()}, backtrace_text);
}

// A default id stands for no thread, so the first exchange succeeds. It is never reset: one report
// per process.
std::atomic<std::thread::id> reporting_thread;
std::atomic<bool> report_is_written = false;

/// Only the first crash is reported: an exception goes on to `abort`, and a report can itself crash. Workers
/// often meet the same fault together. Then the later ones wait here, or they would end the process in
/// mid-report.
template <class Write> void report_the_end(Write write) {
    const auto self = std::this_thread::get_id();
    std::thread::id earlier;
    // On failure `earlier` receives the reporter's id. If that is this thread, neither branch runs
    // and the call returns at once, as waiting for itself would use up the whole time limit.
    if (reporting_thread.compare_exchange_strong(earlier, self)) {
        write();
        report_is_written = true;
    } else if (earlier != self) {
        const auto deadline = std::chrono::steady_clock::now() + max_report_length;
        while (!report_is_written && std::chrono::steady_clock::now() < deadline)
            std::this_thread::sleep_for(std::chrono::milliseconds{10});
    }
}

void report_exception(std::string_view description) {
    report("failed: {}", description);
}

[[noreturn]] void on_terminate() {
    // With no current exception, as when a joinable `std::thread` is destroyed, nothing is written
    // here and the SIGABRT handler reports the `abort` instead. After an exception's report that
    // handler finds its own thread id and adds nothing.
    if (const auto exception = std::current_exception())
        report_the_end([&] { run_guarded([&] { std::rethrow_exception(exception); }); });
    std::abort();
}

#ifdef _WIN32

std::string_view fault_name(DWORD code) {
    switch (code) {
    case EXCEPTION_ACCESS_VIOLATION: return "bad memory access";
    case EXCEPTION_IN_PAGE_ERROR: return "mapped file cannot be read";
    case EXCEPTION_STACK_OVERFLOW: return "stack overflow";
    case EXCEPTION_ILLEGAL_INSTRUCTION: return "illegal instruction";
    case EXCEPTION_INT_DIVIDE_BY_ZERO: return "arithmetic fault";
    default: return "system exception";
    }
}

LPTOP_LEVEL_EXCEPTION_FILTER filter_before = nullptr;

LONG WINAPI on_fault(EXCEPTION_POINTERS* fault) {
    const EXCEPTION_RECORD& record = *fault->ExceptionRecord;
    report_the_end([&] {
        report("crashed: {} (0x{:08X}) at {}", fault_name(record.ExceptionCode), record.ExceptionCode,
               record.ExceptionAddress);
    });
    return filter_before ? filter_before(fault) : EXCEPTION_CONTINUE_SEARCH;
}

// `abort` raises no exception that `on_fault` could see, so it needs this handler. Once it
// returns, `abort` still ends the process.
void on_abort(int) {
    report_the_end([] { report("crashed: aborted"); });
}

void watch_for_faults() {
    filter_before = SetUnhandledExceptionFilter(on_fault);
    std::signal(SIGABRT, on_abort);
}

#else

struct FatalSignal {
    int number;
    std::string_view name;
    struct sigaction before {};
};

FatalSignal fatal_signals[] = {
    {SIGSEGV, "bad memory access"},
    {SIGBUS, "mapped file cannot be read"},
    {SIGILL, "illegal instruction"},
    {SIGFPE, "arithmetic fault"},
    {SIGABRT, "aborted"},
};

void on_signal(int number, siginfo_t* info, void*) {
    const FatalSignal& fatal = *std::ranges::find(fatal_signals, number, &FatalSignal::number);
    // On Linux the kernel gives faults a positive code, while `kill`, `raise` and `abort` give
    // zero or less. Only a fault has a meaningful `si_addr`.
    const bool raised_by_processor = info->si_code > 0;
    report_the_end([&] {
        // The backtrace allocates, and would wait for ever if the crash happened under the allocator's lock.
        alarm(max_report_length.count());
        if (raised_by_processor) {
            report("crashed: {} at {}", fatal.name, info->si_addr);
        } else {
            report("crashed: {}", fatal.name);
        }
    });
    // A faulting instruction runs again after the return, and then meets the handler that was there before
    // ours.
    sigaction(number, &fatal.before, nullptr);
    // No instruction repeats a sent signal, so it is raised again. It stays blocked until this
    // handler returns, and then meets the restored one.
    if (!raised_by_processor) raise(number);
}

void watch_for_faults() {
    struct sigaction action {};
    action.sa_sigaction = on_signal;
    // Without SA_ONSTACK the handler would need room on the very stack that overflowed.
    action.sa_flags = SA_SIGINFO | SA_ONSTACK;
    for (FatalSignal& fatal : fatal_signals) sigaction(fatal.number, &action, &fatal.before);
}

#endif

} // namespace

void install_panic_hook() {
    // A second run would record our own handlers as the earlier ones, and a fault would then be
    // passed back to us without end.
    if (std::set_terminate(on_terminate) == on_terminate) return;
    // Static, so that the main thread keeps its room after this call returns.
    static const CrashStack main_crash_stack;
    set_failure_handler(report_exception);
    watch_for_faults();
}

#ifdef _WIN32

CrashStack::CrashStack() {
    ULONG size = crash_stack_size;
    SetThreadStackGuarantee(&size);
}

CrashStack::~CrashStack() = default;

#else

CrashStack::CrashStack() {
    stack_t present{};
    // A null first argument only asks for the present stack. If the thread has one already, it
    // stays, and `room` remains null.
    if (sigaltstack(nullptr, &present) != 0 || present.ss_flags != SS_DISABLE) return;
    room = std::make_unique_for_overwrite<char[]>(crash_stack_size);
    const stack_t own{.ss_sp = room.get(), .ss_size = crash_stack_size};
    sigaltstack(&own, nullptr);
}

CrashStack::~CrashStack() {
    const stack_t none{.ss_flags = SS_DISABLE};
    // Runs before `room` is freed, so the system never holds a pointer to freed memory. The
    // setting belongs to the calling thread, so this must be the thread that ran the constructor.
    if (room) sigaltstack(&none, nullptr);
}

#endif

} // namespace base
