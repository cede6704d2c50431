/*
 * Starts real child processes and checks what reaches them, what comes back and how they end. Most
 * tests run the puppet, a helper program whose first argument picks what it does; the others start
 * a shell or a name that must not be found. Files and locks in a temporary folder show what a
 * child or grandchild is doing at the moment.
 */
#include "base/process.h"

#include <thread>

#include <doctest/doctest.h>

#include "base/file_lock.h"
#include "base/paths.h"
#include "support/fixtures.h"
#include "support/sandbox.h"

using namespace std::chrono_literals;

namespace {

base::FinishedProcess run_puppet(base::Command command) {
    command.program = puppet_program();
    const auto finished = base::run_process(command);
    REQUIRE(finished);
    return *finished;
}

bool is_free(const std::filesystem::path& lock) {
    // A lock that was taken here is dropped with the statement, so asking does not keep it from
    // others.
    return base::FileLock::try_take(lock)->has_value();
}

} // namespace

TEST_CASE("a child gets its arguments as they are, and its folder") {
    const TempFolder temp;
    REQUIRE(base::create_folders(temp / "två ord"));
    // Empty words, quotes, backslashes before a quote or at the end, and signs that a shell would
    // expand are what careless quoting spoils.
    const std::vector<std::string> words{"",     "a b", "\"", "a\\\"b", "ends in\\", "\\\\", "$HOME;*|%PATH%",
                                         "größe"};
    base::Command command{.args = words, .working_dir = temp / "två ord", .low_priority = true};
    command.args.insert(command.args.begin(), "echo");

    const base::FinishedProcess finished = run_puppet(command);
    CHECK(finished.succeeded());
    // The brackets show where each argument starts and ends, so an empty one appears as <> and a
    // split one as two.
    CHECK(finished.output == fmt::format("<{}>", fmt::join(words, "><")));
    CHECK(finished.errors == "två ord");
}

TEST_CASE("a child has our variables, and its own in place of them or beside them") {
    const ScopedVariable kept("MORVEK_KEPT", "ours"), replaced("MORVEK_REPLACED", "ours");
    const auto finished =
        run_puppet({.args = {"echo-variables", "MORVEK_KEPT", "MORVEK_REPLACED", "MORVEK_ADDED"},
                    .environment = {{"MORVEK_REPLACED", "größe"}, {"MORVEK_ADDED", "a=b"}}});
    CHECK(finished.output == "<ours><größe><a=b>");
}

TEST_CASE("how a child ended is told") {
    CHECK(!base::run_process({.program = "no-such-program-anywhere"}));
    CHECK(base::describe_ending(run_puppet({.args = {"fail"}})) == "exit code: 7");
    // Small codes are told in decimal, and one like this in hexadecimal.
    CHECK(base::describe_ending({.code = 0xC0000005}) == "exit code: 0xc0000005");
    CHECK(run_puppet({.args = {"flood"}}).errors.size() == 1 << 20);

    const TempFolder temp;
    const auto slow = run_puppet({.args = {"hold", base::path_to_text(temp / "lock")}, .time_limit = 10ms});
    CHECK(slow.ending == base::Ending::TimedOut);
    CHECK(!slow.succeeded());
}

// Wine counts no processor time.
TEST_CASE("a limit of processor time counts what children compute, and no waiting" *
          doctest::skip(base::on_windows)) {
    const auto shell = [](const char* script) {
        return base::run_process({.program = "sh", .args = {"-c", script}, .processor_limit = 100ms})->ending;
    };
    // The loop runs in the background while the shell only waits, so the time is used by a child
    // of the child and must still count.
    CHECK(shell("i=0; while [ $((i += 1)) -lt 99999999 ]; do :; done & wait") == base::Ending::TimedOut);
    // 300 ms of sleep exceed the limit of 100 ms by the clock, but hardly use the processor.
    CHECK(shell("sleep 0.3") == base::Ending::Exited);
}

TEST_CASE("a program in the current folder is not found by its bare name") {
    const TempFolder temp;
    // A program that could run does lie in the folder, so the start below fails because of where
    // it lies and not because it is absent.
    std::filesystem::copy_file(puppet_program(), temp / fmt::format("planted{}", base::program_extension));
    const ScopedWorkingFolder working_folder(temp.path);
    CHECK(!base::run_process({.program = "planted", .args = {"echo"}}));
}

TEST_CASE("a child that is stopped takes its own child along") {
    const TempFolder temp;
    const auto lock = temp / "lock";
    // Asked again and again while the child runs. It says yes until the file lock.held appears,
    // makes sure that the lock really is taken, and then has the child stopped.
    const auto keep_running = [&] {
        if (!base::is_file(temp / "lock.held")) return true;
        CHECK(!is_free(lock));
        return false;
    };
    const auto finished =
        run_puppet({.args = {"hold-in-child", base::path_to_text(lock)}, .keep_running = keep_running});
    CHECK(finished.ending == base::Ending::Stopped);

    // Left alone, the grandchild would keep the lock for a minute.
    for (int i = 0; i < 3000 && !is_free(lock); ++i) std::this_thread::sleep_for(10ms);
    // The wait above lasts at most 3,000 times 10 ms, about 30 seconds, which is less than the
    // grandchild's minute. A free lock therefore means that it was ended early.
    CHECK(is_free(lock));
}
