// Crash reports. Whatever ends a thread against its will (an uncaught exception, a bad access, an overflowing
// stack or `abort`) leaves one PANIC line in the log, and a backtrace in the log's file. Then the system
// deals with it as it would have without us.
#pragma once

#include <memory>

namespace base {

/// Call this once, on the main thread, after `install_logger`.
void install_panic_hook();

/// While it lives, its thread has room to report an overflow of its own stack. `start_thread` gives each
/// thread one.
class CrashStack {
public:
    CrashStack();
    CrashStack(const CrashStack&) = delete;
    ~CrashStack();

private:
    std::unique_ptr<char[]> room;
};

} // namespace base
