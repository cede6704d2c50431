// tolvane: the recompiler on the command line.

#include <algorithm>
#include <cstdio>
#include <mutex>

#include "base/environment.h"
#include "base/files.h"
#include "base/text.h"
#include "base/thread.h"
#include "recompiler/build.h"
#include "recompiler/toolchain/compile.h"

namespace {

using namespace recompiler;
using base::path_to_text;

// A script can tell a failed run, 1, from a wrong command line, 2.
constexpr int exit_failure = 1;
constexpr int exit_usage = 2;

constexpr std::string_view usage = R"(usage: tolvane build IMAGE [options]

Recompiles a title (a decrypted .3ds, .cci, .cxi or .cia) into native code and
installs it where morvek finds it.

options:
  --output <dir>     leave the C sources and the library in this folder and
                     install nothing
  --overrides <dir>  hand-written C files that replace functions of the title
  --cc <command>     the C compiler (default: the variable CC, else gcc, clang
                     or cc)
)";

struct Request {
    std::filesystem::path image;
    RecompileOptions options;
};

// The name is tested before the value, so an unknown option is reported as unknown even when
// nothing follows it. The option is set before an empty value is refused, which does no harm
// because `parse_request` drops the whole request on failure.
base::Result<void> apply_option(RecompileOptions& options, std::string_view name, std::string_view value) {
    if (name == "--output")
        options.output_folder = base::text_to_path(value);
    else if (name == "--overrides")
        options.override_folder = base::text_to_path(value);
    else if (name == "--cc")
        options.compiler = parse_compiler_command(value);
    else
        return base::fail("unknown option {}", name);
    // A value of nothing but spaces counts as missing.
    if (base::trim(value).empty()) return base::fail("{} needs a value", name);
    return {};
}

// Options and the image may come in any order after the command, and a repeated option overrides
// the earlier one.
base::Result<Request> parse_request(const std::vector<std::string>& args) {
    if (args.empty()) return base::fail("no command given");
    if (args[0] != "build") return base::fail("unknown command {}", args[0]);

    Request request;
    for (size_t i = 1; i < args.size(); ++i) {
        const std::string& arg = args[i];
        // An option takes the next argument as its value, even one that starts with a dash. At the
        // end of the line it gets an empty value, which `apply_option` refuses.
        if (arg.starts_with('-'))
            TRY(apply_option(request.options, arg, ++i < args.size() ? args[i] : ""));
        else if (request.image.empty())
            request.image = base::text_to_path(arg);
        else
            return base::fail("one image at a time, not {} too", arg);
    }
    if (request.image.empty()) return base::fail("no image given");
    return request;
}

/// Prints a line for each event. On a terminal, the count of compiled files stays on one line.
class Reporter {
public:
    void report(const RecompileProgress& event) {
        // Events come from several threads while files are compiled. The lock keeps their lines
        // whole and guards `folder` and `most_done`.
        const std::lock_guard lock(mutex);
        std::visit([&](const auto& each) { show(each); }, event);
        // A line that ends in a carriage return may otherwise sit in the buffer unseen.
        std::fflush(stdout);
    }

    /// What the compiler printed, if the run got as far as compiling.
    std::string compiler_output() const {
        // Before any file has been counted, a log in the folder could be left from an earlier run,
        // since clearing the folder spares it.
        if (most_done == 0) return {};
        // A log that can't be read gives empty text, so the error is still printed.
        return base::lossy_utf8(base::read_text_file(folder / build_log_name).value_or(""));
    }

private:
    void show(const SourcesWritten& written) {
        // Remembered for `compiler_output`, which looks for the log there.
        folder = written.folder;
        // Rounds up, so 1 byte shows as 1 KiB and 2049 bytes as 3 KiB.
        fmt::print("wrote {} files of C, {} KiB", written.files, align_up(written.bytes, 1024) / 1024);
        if (written.overrides != 0) fmt::print(", hand-written overrides: {}", written.overrides);
        fmt::print("\n");
    }

    void show(const Compiled& compiled) {
        // Counts can arrive out of order: when 5 has been shown, a late 4 is dropped.
        if (compiled.done < most_done) return;
        most_done = compiled.done;
        // On a terminal each count overwrites the one before, and the last ends the line.
        // Elsewhere each count gets its own line.
        const bool stays = !on_terminal || compiled.done == compiled.total;
        fmt::print("compiled {} of {}{}", compiled.done, compiled.total, stays ? '\n' : '\r');
    }

    void show(const SlowFile& file) const {
        // A count of 125 prints as 2:05.
        fmt::print("{} takes long, {}:{:02} so far\n", file.name, file.so_far.count() / 60,
                   file.so_far.count() % 60);
    }

    void show(const Message& message) const { fmt::print("{}\n", message.text); }

    void show(const Built& built) const {
        fmt::print("built {} in {:.1f} s\n", path_to_text(built.library), built.elapsed.count());
    }

    void show(const Installed& installed) const {
        fmt::print("installed {}\n", path_to_text(installed.library));
    }

    const bool on_terminal = base::output_is_terminal();
    std::mutex mutex;
    std::filesystem::path folder;
    u64 most_done = 0;
};

int build(const Request& request) {
    Reporter reporter;
    const auto library =
        recompile(request.image, request.options, [&](const auto& event) { reporter.report(event); });
    if (library) return 0;
    // The compiler's output goes first, which leaves the sentence that sums up the failure at the
    // bottom.
    fmt::print(stderr, "{}tolvane: {}\n", reporter.compiler_output(), library.error());
    return exit_failure;
}

} // namespace

int main(int argc, char** argv) {
    const std::vector<std::string> args = base::program_arguments(argc, argv);
    // Asking for help anywhere on the line wins over any mistake in it, and counts as success.
    if (std::ranges::count(args, "--help") + std::ranges::count(args, "-h") != 0) {
        fmt::print("{}", usage);
        return 0;
    }
    const base::Result<Request> request = parse_request(args);
    if (!request) {
        fmt::print(stderr, "tolvane: {}\n\n{}", request.error(), usage);
        return exit_usage;
    }

    // Stays a failure unless `build` returns, so a run that ends early inside the guard doesn't
    // pass for a success.
    int status = exit_failure;
    base::run_guarded([&] { status = build(*request); });
    return status;
}
