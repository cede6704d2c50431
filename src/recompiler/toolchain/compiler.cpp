#include "recompiler/toolchain/compiler.h"

#include <atomic>

#include "base/dynamic_library.h"
#include "base/environment.h"
#include "base/files.h"
#include "base/paths.h"
#include "base/system_error.h"
#include "base/text.h"
#include "recompiler/toolchain/install.h"

namespace recompiler {
namespace {

constexpr const char* default_compilers[] = {"gcc", "clang", "cc"};

/// How long a compiler may take for the small library that tests it. The computer may be busy.
constexpr std::chrono::seconds max_check_time{60};

constexpr std::string_view compilers_to_install =
    base::on_windows ? "MinGW-w64's gcc, from MSYS2 or WinLibs, or LLVM's clang" : "gcc or clang";

base::Result<base::FinishedProcess> ask_version(const CompilerCommand& compiler,
                                                const KeepRunning& keep_running) {
    base::Command command = compiler_invocation(compiler, {"--version"});
    command.time_limit = max_probe_time;
    command.keep_running = keep_running;
    return base::run_process(command);
}

/// Nothing when there is no such program, or nothing wrong with it.
std::optional<std::string> why_it_does_not_run(const CompilerCommand& compiler,
                                               const KeepRunning& keep_running) {
    const auto answer = ask_version(compiler, keep_running);
    if (answer) return answer->succeeded() ? std::nullopt : std::optional(base::describe_ending(*answer));
    return base::is_missing(answer.error()) ? std::nullopt : std::optional(answer.error().message);
}

/// Whether a compiler is there, but not the C library's headers, which many systems install apart.
bool lacks_headers(const CompilerCommand& compiler, const KeepRunning& keep_running) {
    base::Command command =
        compiler_invocation(compiler, {"-fsyntax-only", "-include", "math.h", "-x", "c", "-"});
    command.time_limit = max_probe_time;
    command.keep_running = keep_running;
    const auto run = base::run_process(command);
    // The complaint may be in any language, but it names the file.
    return run && !run->succeeded() && run->errors.find("math.h") != std::string::npos;
}

bool builds_library(const CompilerCommand& compiler, const std::filesystem::path& folder,
                    const KeepRunning& keep_running) {
    const std::string library = fmt::format("check{}", base::library_extension);
    base::Command command = compiler_invocation(compiler, {"-shared", "-o", library, "check.c"});
    if (!base::on_windows) command.args.push_back("-fPIC");
    command.working_dir = folder;
    command.time_limit = max_check_time;
    command.keep_running = keep_running;
    const auto run = base::run_process(command);
    return run && run->succeeded() && base::DynamicLibrary::open(folder / library);
}

/// Whether the compiler can build a library that loads here. Without its headers or its linker, or when it
/// builds for another processor, a compiler tells its version all the same.
bool can_build(const CompilerCommand& compiler, const KeepRunning& keep_running) {
    static std::atomic<u32> checks = 0;
    const auto folder = work_root() / fmt::format("check-{}-{}", base::own_process_id(), ++checks);
    // Without a place to try it, the build itself will tell what is wrong.
    const bool can_try =
        base::create_folders(folder) &&
        base::write_file(folder / "check.c", "#include <math.h>\nint check(void) { return FP_NAN; }\n");
    const bool good = !can_try || builds_library(compiler, folder, keep_running);
    std::ignore = base::remove_tree(folder);
    return good;
}

} // namespace

base::Result<CompilerCommand> find_compiler(const std::optional<CompilerCommand>& given,
                                            const KeepRunning& keep_running) {
    const std::optional<CompilerCommand> compiler = given ? given : search_compiler(keep_running);
    if (compiler && compiler_runs(*compiler, keep_running)) return *compiler;

    // Windows has no such package: there it is easier to install another compiler.
    if (!compiler && !base::on_windows)
        for (const char* name : default_compilers)
            if (lacks_headers({name, {}}, keep_running))
                return base::fail("{} finds no headers of the C library, install them (the package libc6-dev "
                                  "on Debian and Ubuntu)",
                                  name);

    const CompilerCommand tried = compiler.value_or(CompilerCommand{default_compilers[0], {}});
    if (const auto reason = why_it_does_not_run(tried, keep_running))
        return base::fail("{} could not be started, {}", command_line_text(tried), *reason);
    return base::fail("there is no C compiler ({}), install {}, or name it in CC", command_line_text(tried),
                      compilers_to_install);
}

std::optional<CompilerCommand> search_compiler(const KeepRunning& keep_running) {
    const std::string named = base::environment_variable("CC").value_or("");
    if (base::is_utf8(named))
        if (auto compiler = parse_compiler_command(named)) return compiler;

    for (const char* name : default_compilers)
        if (CompilerCommand compiler{name, {}};
            compiler_runs(compiler, keep_running) && can_build(compiler, keep_running))
            return compiler;
    return std::nullopt;
}

std::optional<CompilerCommand> parse_compiler_command(std::string_view text) {
    const std::vector<std::string> words = base::split_words(text);
    if (words.empty()) return std::nullopt;

    const std::filesystem::path whole = base::text_to_path(base::trim(text));
    if (base::path_exists(whole)) return CompilerCommand{whole, {}};
    return CompilerCommand{base::text_to_path(words[0]), {words.begin() + 1, words.end()}};
}

bool compiler_runs(const CompilerCommand& compiler, const KeepRunning& keep_running) {
    const auto answer = ask_version(compiler, keep_running);
    return answer && answer->succeeded();
}

CompilerKind kind_of(const CompilerCommand& compiler, const KeepRunning& keep_running) {
    const auto answer = ask_version(compiler, keep_running);
    const std::string version = answer ? answer->output : "";
    if (version.find("Free Software Foundation") != version.npos) return CompilerKind::gcc;
    // A Linux distribution's own Zig says that it is clang.
    const bool is_zig = version.find("ziglang") != version.npos || compiler.program.stem() == "zig";
    return is_zig ? CompilerKind::zig : CompilerKind::other;
}

std::string command_line_text(const CompilerCommand& compiler) {
    std::string text = base::path_to_text(compiler.program);
    for (const std::string& arg : compiler.args) text += ' ' + arg;
    return text;
}

base::Command compiler_invocation(const CompilerCommand& compiler, const std::vector<std::string>& args) {
    base::Command command{.program = compiler.program, .args = compiler.args};
    command.args.insert(command.args.end(), args.begin(), args.end());
    return command;
}

} // namespace recompiler
