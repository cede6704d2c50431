#include <condition_variable>

#define DOCTEST_CONFIG_IMPLEMENT
#include <doctest/doctest.h>

#include "base/thread.h"
#include "support/sandbox.h"

/// Vulkan's validation layer keeps its record of each presentation for good, and the desktop's bus a buffer.
/// An object of ours that is not destroyed is still found: the layer reports it.
extern "C" const char* __lsan_default_suppressions() {
    return "leak:libVkLayer_khronos_validation\nleak:libdbus-1";
}

/// Says which case hangs before ctest ends the program without a word.
void name_hanging_case(std::stop_token stop) {
    std::mutex mutex;
    std::condition_variable_any waiting;
    std::unique_lock lock(mutex);
    const bool ended = waiting.wait_for(lock, stop, std::chrono::seconds(HANG_SECONDS) * 19 / 20,
                                        [&] { return stop.stop_requested(); });
    if (ended) return;
    if (const auto* test = doctest::getContextOptions()->currentTest)
        fmt::print(stderr, "{}:{}: \"{}\" is still running\n", test->m_file.c_str(), test->m_line,
                   test->m_name);
}

int main(int argc, char** argv) {
    // What a test has said is not lost with a program that ends at once.
    std::setvbuf(stdout, nullptr, _IONBF, 0);
    // No test may reach the settings, saves or libraries of whoever runs it.
    const TempFolder home;
    const ScopedVariable data("APPDATA", base::path_to_text(home / "data"));
    const ScopedVariable cache("LOCALAPPDATA", base::path_to_text(home / "cache"));
    // Nor their desktop.
    const ScopedVariable bus("DBUS_SESSION_BUS_ADDRESS", "disabled:");
    // Titles without a data folder save here.
    const ScopedWorkingFolder working_folder(home.path);
    const auto watch = base::start_thread("test watch", name_hanging_case);
    return doctest::Context(argc, argv).run();
}
