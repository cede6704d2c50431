#include "base/thread.h"

#include <atomic>
#include <condition_variable>
#include <system_error>

#include <pthread.h>
#ifdef _WIN32
#include <windows.h>
#else
#include <sys/resource.h>
#endif

#include "base/log/crash.h"
#include "base/system_error.h"

namespace base {
namespace {

const std::thread::id main_thread = std::this_thread::get_id();

// A view of a string on the thread's own stack: thread-locals with destructors are unreliable on Windows.
thread_local std::string_view own_name;

void print_failure(std::string_view description) {
    fmt::print(stderr, "thread '{}' failed: {}\n", thread_name(), description);
}

std::atomic<void (*)(std::string_view)> failure_handler = print_failure;

void name_for_debuggers(const std::string& name) {
    constexpr size_t max_name_length = 15;
    pthread_setname_np(pthread_self(), name.substr(0, max_name_length).c_str());
}

uintptr_t find_stack_end() {
#ifdef _WIN32
    ULONG_PTR low = 0, high = 0;
    GetCurrentThreadStackLimits(&low, &high);
    return low;
#else
    pthread_attr_t attributes;
    if (pthread_getattr_np(pthread_self(), &attributes) != 0) return 0;
    void* low = nullptr;
    size_t size = 0;
    pthread_attr_getstack(&attributes, &low, &size);
    pthread_attr_destroy(&attributes);
    return reinterpret_cast<uintptr_t>(low);
#endif
}

} // namespace

Result<std::jthread> start_thread(std::string name, std::function<void(std::stop_token)> body) {
    try {
        return std::jthread([name = std::move(name), body = std::move(body)](const std::stop_token& stop) {
            const CrashStack room_for_a_report;
            own_name = name;
            name_for_debuggers(name);
            run_guarded([&] { body(stop); });
            own_name = {};
        });
    } catch (const std::system_error& error) {
        return reason_of(error.code());
    }
}

bool rest(std::chrono::nanoseconds time, const std::stop_token& stop) {
    std::mutex mutex;
    std::unique_lock lock(mutex);
    std::condition_variable_any().wait_for(lock, stop, time, [] { return false; });
    return !stop.stop_requested();
}

void lower_thread_priority() {
#ifdef _WIN32
    SetThreadPriority(GetCurrentThread(), THREAD_PRIORITY_BELOW_NORMAL);
#else
    constexpr int niceness = 10;
    setpriority(PRIO_PROCESS, 0, niceness); // on Linux this is for the calling thread alone
#endif
}

std::string_view thread_name() {
    if (!own_name.empty()) return own_name;
    return std::this_thread::get_id() == main_thread ? "main" : "<unnamed>";
}

uintptr_t stack_end() {
    thread_local const uintptr_t end = find_stack_end();
    return end;
}

bool run_guarded(const std::function<void()>& job) {
    try {
        job();
        return true;
    } catch (const std::exception& error) {
        failure_handler.load()(error.what());
    } catch (...) {
        failure_handler.load()("an unknown exception");
    }
    return false;
}

void set_failure_handler(void (*handler)(std::string_view)) {
    failure_handler = handler;
}

} // namespace base
