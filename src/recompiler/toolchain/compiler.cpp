#include "recompiler/toolchain/compiler.h"

#include "base/environment.h"
#include "base/files.h"
#include "base/text.h"

namespace recompiler {
namespace {

constexpr const char* default_compilers[] = {"gcc", "clang", "cc"};

constexpr std::string_view compilers_to_install =
    base::on_windows ? "MinGW-w64's gcc, from MSYS2 or WinLibs, or LLVM's clang" : "gcc or clang";

base::Result<base::FinishedProcess> ask_version(const CompilerCommand& compiler,
                                                const KeepRunning& keep_running) {
    base::Command command = compiler_invocation(compiler, {"--version"});
    command.time_limit = max_probe_time;
    command.keep_running = keep_running;
    return base::run_process(command);
}

} // namespace

base::Result<CompilerCommand> find_compiler(const std::optional<CompilerCommand>& given,
                                            const KeepRunning& keep_running) {
    const std::optional<CompilerCommand> compiler = given ? given : search_compiler(keep_running);
    if (compiler && compiler_runs(*compiler, keep_running)) return *compiler;
    return base::fail("there is no C compiler ({}), install {}, or name it in CC",
                      compiler ? command_line_text(*compiler) : default_compilers[0], compilers_to_install);
}

std::optional<CompilerCommand> search_compiler(const KeepRunning& keep_running) {
    const std::string named = base::environment_variable("CC").value_or("");
    if (base::is_utf8(named))
        if (auto compiler = parse_compiler_command(named)) return compiler;

    for (const char* name : default_compilers)
        if (CompilerCommand compiler{name, {}}; compiler_runs(compiler, keep_running)) return compiler;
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

bool is_gcc(const CompilerCommand& compiler, const KeepRunning& keep_running) {
    const auto answer = ask_version(compiler, keep_running);
    return answer && answer->output.find("Free Software Foundation") != std::string::npos;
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
