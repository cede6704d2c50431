// Each crash happens in a second copy of this test program; its log is read afterwards.
#include <doctest/doctest.h>

#include <algorithm>
#include <atomic>
#include <thread>

#include "base/log/crash.h"
#include "base/log/logger.h"
#include "base/paths.h"
#include "base/process.h"
#include "base/thread.h"
#include "support/sandbox.h"

namespace {

// Kept out of line so that the backtrace has a frame with this name. The pointer is volatile, so
// the compiler cannot work out the address and drop or change the write.
[[gnu::noinline]] void write_to_nowhere() {
    int* volatile nowhere = reinterpret_cast<int*>(0x10);
    *nowhere = 1;
}

// Starting from 0, the depth does not turn negative before the stack is used up. The volatile
// local needs room in each frame and is read again after the inner call, so the recursion cannot
// become a loop.
[[gnu::noinline]] int recurse_for_ever(int depth) {
    const volatile int on_the_stack = depth;
    return on_the_stack < 0 ? 0 : recurse_for_ever(depth + 1) + on_the_stack;
}

// The log has to show this as "one two", because a line break in the message would split the
// entry.
[[gnu::noinline]] void throw_two_lines() {
    throw std::runtime_error("one\ntwo");
}

// Waits for the thread, so a body that throws and is survived has been reported when this returns.
void on_worker(void (*body)()) {
    base::start_thread("worker", [=](std::stop_token) { body(); })->join();
}

void crash_two_workers_at_once() {
    std::atomic<int> ready = 0;
    const auto crash = [&](std::stop_token) {
        // Each thread counts itself and then spins until the other has arrived, so that both crash
        // at nearly the same moment.
        for (++ready; ready < 2;) std::this_thread::yield();
        write_to_nowhere();
    };
    const auto first = base::start_thread("worker", crash), second = base::start_thread("worker", crash);
}

struct Crash {
    std::string name;
    void (*cause)();
    // Looked for in standard error, and at the start of the log after the line's prefix.
    std::string line;
    /// What the backtrace must name, where functions have names.
    std::string function;
    // Whether the copy is expected to go on after the failure and end with success.
    bool survived = false;
};

// "uncaught" uses a bare std::thread, which has no name and lets the exception end the program,
// while "caught" throws the same on a thread from `start_thread` and survives. "overflow" leaves
// the reason after the colon open.
const Crash crashes[] = {
    {"access", write_to_nowhere, "PANIC] thread 'main' crashed: bad memory access", "write_to_nowhere"},
    {"together", crash_two_workers_at_once, "PANIC] thread 'worker' crashed: bad memory access",
     "write_to_nowhere"},
    {"abort", [] { on_worker(std::abort); }, "PANIC] thread 'worker' crashed: aborted", "run_guarded"},
    {"overflow", [] { on_worker([] { recurse_for_ever(0); }); },
     "PANIC] thread 'worker' crashed: ", "recurse_for_ever"},
    {"uncaught", [] { std::thread(throw_two_lines).join(); }, "PANIC] thread '<unnamed>' failed: one two",
     "throw_two_lines"},
    {"caught", [] { on_worker(throw_two_lines); }, "PANIC] thread 'worker' failed: one two", "run_guarded",
     true},
};

} // namespace

// Skipped in a normal run. The tests below start it with --no-skip and choose the crash through
// the variable CRASH.
TEST_CASE("the crashing copy" * doctest::skip()) {
    base::install_logger();
    base::install_panic_hook();
    base::journal().open_file(std::filesystem::temp_directory_path());
    // The name must be one from the table, since the search result is used without a check.
    std::ranges::find(crashes, base::environment_variable("CRASH").value(), &Crash::name)->cause();
    // Reached when the cause returns, as "caught" does; the other causes end the process before
    // this.
    CHECK(base::journal().recent().lines.size() == 1);
}

TEST_CASE("a failure that the program survives does not hold it up, though nobody reads standard error" *
          doctest::skip(base::on_windows)) {
    const TempFolder folder;
    const ScopedVariable temporary("TMPDIR", base::path_to_text(folder.path));
    const ScopedVariable kind("CRASH", "caught");
    // A pipe that is opened for reading and writing never waits for its other end. It is full before the copy
    // starts.
    const char* const script =
        "mkfifo pipe; exec 2<>pipe; dd if=/dev/zero of=pipe bs=4096 oflag=nonblock 2>&1;"
        "exec \"$0\" --no-skip '--test-case=the crashing copy'";
    // The argument after the script becomes its $0, so the shell never has to parse the program's
    // path. If the copy blocks on the full pipe, the time limit turns the hang into a failure.
    const auto copy = base::run_process({.program = "sh",
                                         .args = {"-c", script, base::path_to_text(*base::program_file())},
                                         .working_dir = folder.path,
                                         .time_limit = std::chrono::minutes(1)});
    REQUIRE(copy);
    CHECK(base::describe_ending(*copy) == "exit code: 0");
}

TEST_CASE("a crash on any thread leaves one line and a backtrace in the log") {
    for (const Crash& crash : crashes) {
        // Wine does not keep the reserve of stack that Windows promises, and ends the program itself.
        if (base::on_windows && crash.name == "overflow") continue;
        INFO(crash.name);
        const TempFolder folder;
        // The copy's log goes into the folder, and so do the temporary files that it has no chance to remove.
        const ScopedVariable temporary(base::on_windows ? "TMP" : "TMPDIR", base::path_to_text(folder.path));
        // Keeps Wine from starting its own debugger when the copy crashes.
        const ScopedVariable no_debugger("WINEDLLOVERRIDES", "winedbg.exe=d");
        const ScopedVariable kind("CRASH", crash.name);
        const auto copy = base::run_process({.program = base::program_file().value(),
                                             .args = {"--no-skip", "--test-case=the crashing copy"}});
        REQUIRE(copy);
        CHECK(copy->succeeded() == crash.survived);
        CHECK(copy->errors.find(crash.line) != std::string::npos);

        const std::string log = *base::read_text_file(folder / "morvek.log");
        INFO(log);
        const auto lines = base::split_lines(log);
        REQUIRE(lines.size() > 3);
        // The first 11 characters stand before the level's name. A shorter line would make substr
        // throw.
        CHECK(lines[0].substr(11).starts_with(crash.line));
        CHECK(lines[1].starts_with("   0: "));
        // The first and the last find agree, so there is exactly one report, even when two threads
        // crash together.
        CHECK(log.rfind("PANIC") == log.find("PANIC"));
        if (!base::on_windows) CHECK(log.find(crash.function) != log.npos);
    }
}
