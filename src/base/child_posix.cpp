#ifndef _WIN32

#include <fcntl.h>
#include <poll.h>
#include <signal.h>
#include <spawn.h>
#include <sys/mman.h>
#include <sys/resource.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cerrno>
#include <cstdlib>
#include <utility>

#include "base/child.h"
#include "base/files.h"
#include "base/guarded.h"
#include "base/system_error.h"
#include "base/text.h"

namespace base {
namespace {

using namespace std::chrono_literals;

constexpr int low_priority_niceness = 10;
/// Time for a child that was asked to end to remove its temporary files.
constexpr auto grace = 250ms;

/// The guard leads the child's process group and reads from a pipe that only we hold open. However this
/// program ends, the pipe closes, and then the guard ends the whole group.
constexpr const char* guard_script = "trap '' TERM; read _; kill -TERM 0; sleep 1; kill -KILL 0";

class Descriptor {
public:
    explicit Descriptor(int opened = -1) : fd(opened) {}
    Descriptor& operator=(Descriptor&& other) noexcept {
        std::swap(fd, other.fd);
        return *this;
    }
    ~Descriptor() {
        if (fd >= 0) close(fd);
    }

    int get() const { return fd; }
    explicit operator bool() const { return fd >= 0; }

private:
    int fd;
};

struct Launch {
    std::vector<std::string> words;
    int streams[3];
    pid_t group = 0; // 0: a new one
    std::filesystem::path working_dir;
    std::map<std::string, std::string> environment;
};

/// This program's environment with `changes` applied.
std::vector<std::string> environment_with(const std::map<std::string, std::string>& changes) {
    std::vector<std::string> all;
    for (const auto& [name, value] : changes) all.push_back(name + '=' + value);
    for (char** entry = environ; *entry; ++entry) {
        const std::string text = *entry;
        if (!changes.contains(text.substr(0, text.find('=')))) all.push_back(text);
    }
    return all;
}

/// A list that ends with a null pointer, as `posix_spawn` takes it.
std::vector<char*> pointers_to(std::vector<std::string>& texts) {
    std::vector<char*> pointers;
    for (std::string& text : texts) pointers.push_back(text.data());
    pointers.push_back(nullptr);
    return pointers;
}

Result<pid_t> spawn(Launch launch) {
    std::vector<std::string> environment = environment_with(launch.environment);
    const std::vector<char*> argv = pointers_to(launch.words), envp = pointers_to(environment);

    posix_spawn_file_actions_t actions;
    posix_spawn_file_actions_init(&actions);
    for (int i = 0; i < 3; ++i) posix_spawn_file_actions_adddup2(&actions, launch.streams[i], i);
    if (!launch.working_dir.empty())
        posix_spawn_file_actions_addchdir_np(&actions, launch.working_dir.c_str());

    sigset_t none, all;
    sigemptyset(&none);
    sigfillset(&all);
    posix_spawnattr_t attributes;
    posix_spawnattr_init(&attributes);
    posix_spawnattr_setpgroup(&attributes, launch.group);
    posix_spawnattr_setsigmask(&attributes, &none);
    posix_spawnattr_setsigdefault(&attributes, &all);
    posix_spawnattr_setflags(&attributes,
                             POSIX_SPAWN_SETPGROUP | POSIX_SPAWN_SETSIGMASK | POSIX_SPAWN_SETSIGDEF);

    pid_t pid = 0;
    const int failure = posix_spawnp(&pid, argv[0], &actions, &attributes, argv.data(), envp.data());
    posix_spawnattr_destroy(&attributes);
    posix_spawn_file_actions_destroy(&actions);
    if (failure != 0) return reason_of({failure, std::system_category()});
    return pid;
}

/// A relative path of the program becomes absolute, since the child changes its folder before it looks for
/// it.
std::vector<std::string> command_words(const Command& command) {
    std::error_code ignored;
    const bool is_path = command.program.has_parent_path();
    std::vector<std::string> words{is_path ? std::filesystem::absolute(command.program, ignored)
                                           : command.program};
    words.insert(words.end(), command.args.begin(), command.args.end());
    return words;
}

int reap(pid_t pid) {
    int status = 0;
    while (waitpid(pid, &status, 0) < 0 && errno == EINTR) {
    }
    return status;
}

bool has_ended(pid_t pid) {
    siginfo_t info{};
    return waitid(P_PID, static_cast<id_t>(pid), &info, WEXITED | WNOHANG | WNOWAIT) != 0 || info.si_pid != 0;
}

std::string read_stream(const Descriptor& stream) {
    std::string text;
    char buffer[16384];
    for (ssize_t got;
         (got = pread(stream.get(), buffer, sizeof buffer, static_cast<off_t>(text.size()))) > 0;)
        text.append(buffer, static_cast<size_t>(got));
    return text;
}

} // namespace

/// The streams are files in memory: unlike pipes they never fill up, so nobody has to drain them.
struct Child::Handles {
    // In the order of the standard streams. If ours are closed, these files get the numbers 0 to 2, and each
    // must get the one that it has in the child.
    Descriptor nothing{open("/dev/null", O_RDWR | O_CLOEXEC)};
    Descriptor output{memfd_create("output", MFD_CLOEXEC)};
    Descriptor errors{memfd_create("errors", MFD_CLOEXEC)};
    Descriptor lifeline;
    Descriptor end_signal; // readable once the child has ended; old kernels have none
    pid_t guard = 0;
    pid_t child = 0;

    Result<void> start_guard() {
        int ends[2];
        if (!output || !errors || !nothing || pipe2(ends, O_CLOEXEC) != 0) return last_system_error();
        const Descriptor guard_input(ends[0]);
        lifeline = Descriptor(ends[1]);
        const Result<pid_t> started = spawn({.words = {"/bin/sh", "-c", guard_script},
                                             .streams = {guard_input.get(), nothing.get(), nothing.get()}});
        if (!started) return started.error();
        guard = *started;
        return {};
    }

    // Gives the child's wait status.
    int end_group() {
        if (guard == 0) return 0;
        kill(-guard, SIGKILL);
        reap(std::exchange(guard, 0));
        if (child == 0) return 0;
        kill(child, SIGKILL); // in case it left the group
        return reap(child);
    }

    ~Handles() { end_group(); }
};

Child::Child(std::unique_ptr<Handles> opened) : handles(std::move(opened)) {}
Child::Child(Child&&) noexcept = default;
Child::~Child() = default;

Result<Child> Child::start(const Command& command) {
    auto handles = std::make_unique<Handles>();
    if (Result<void> guarded = handles->start_guard(); !guarded) return guarded.error();

    const Result<pid_t> child =
        spawn({.words = command_words(command),
               .streams = {handles->nothing.get(), handles->output.get(), handles->errors.get()},
               .group = handles->guard,
               .working_dir = command.working_dir,
               .environment = command.environment});
    if (!child) return child.error();
    handles->child = *child;
    handles->end_signal = Descriptor(static_cast<int>(syscall(SYS_pidfd_open, *child, 0)));
    if (command.low_priority)
        setpriority(PRIO_PGRP, static_cast<id_t>(handles->guard), low_priority_niceness);
    return Child(std::move(handles));
}

bool Child::wait(std::chrono::milliseconds patience) {
    // Without an end signal `poll` only sleeps, so it gets short steps.
    const auto step = handles->end_signal ? patience : 2ms;
    const auto deadline = std::chrono::steady_clock::now() + patience;
    while (!has_ended(handles->child)) {
        if (std::chrono::steady_clock::now() >= deadline) return false;
        pollfd signal{.fd = handles->end_signal.get(), .events = POLLIN, .revents = 0};
        poll(&signal, 1, static_cast<int>(step.count()));
    }
    return true;
}

std::chrono::milliseconds Child::processor_time() const {
    constexpr size_t group = 2, first_time = 11, end = 15;
    u64 ticks = 0;
    for (const std::filesystem::path& process : list_folder("/proc").value_or({})) {
        const std::string status = read_text_file(process / "stat").value_or("");
        // The program's name may hold anything, and ends at the last parenthesis.
        const std::vector<std::string> words = split_words(status.substr(status.rfind(')') + 1));
        if (words.size() < end || parse_integer<pid_t>(words[group]) != handles->guard) continue;
        // The process's own times, and those of its children that have ended.
        for (size_t i = first_time; i < end; ++i) ticks += parse_integer<u64>(words[i]).value_or(0);
    }
    return std::chrono::milliseconds(ticks * 1000 / static_cast<u64>(sysconf(_SC_CLK_TCK)));
}

FinishedProcess Child::finish() {
    if (!has_ended(handles->child)) {
        kill(-handles->guard, SIGTERM);
        wait(grace);
    }
    const int status = handles->end_group();
    return {.ending = WIFSIGNALED(status) ? Ending::Signalled : Ending::Exited,
            .code = static_cast<u32>(WIFSIGNALED(status) ? WTERMSIG(status) : WEXITSTATUS(status)),
            .output = read_stream(handles->output),
            .errors = read_stream(handles->errors)};
}

u32 own_process_id() {
    return static_cast<u32>(getpid());
}

void end_own_process(int code) {
    std::_Exit(code);
}

Result<void> launch_process(const Command& command) {
    const Descriptor nothing(open("/dev/null", O_RDWR | O_CLOEXEC));
    const Result<pid_t> child =
        spawn({.words = command_words(command), .streams = {nothing.get(), nothing.get(), nothing.get()}});
    TRY(child);
    // Each launch collects the earlier children that have ended, so that no thread has to wait for them.
    static Guarded<std::vector<pid_t>> launched;
    launched.with([&](std::vector<pid_t>& children) {
        std::erase_if(children, [](pid_t earlier) { return waitpid(earlier, nullptr, WNOHANG) != 0; });
        children.push_back(*child);
    });
    return {};
}

} // namespace base

#endif
