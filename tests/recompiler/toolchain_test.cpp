/*
 * Drives the search for a compiler, the compiling of a folder, the linking and a whole
 * recompilation with a puppet program in the compiler's place. The puppet's first argument picks
 * how it behaves: it echoes, fails, or keeps on running. Workshop holds the folder, the list of
 * jobs and the compiler, and reads the build log back, so that a test can tell from the log which
 * commands ran and in which order. Stops and progress go through callbacks that the tests supply.
 */
#include <atomic>
#include <map>
#include <thread>

#include <doctest/doctest.h>

#include "base/files.h"
#include "recompiler/build.h"
#include "recompiler/toolchain/compile.h"
#include "support/fixtures.h"
#include "support/sandbox.h"

using namespace recompiler;
using namespace std::chrono_literals;

namespace {

using Names = std::vector<std::string>;

/// A folder of sources, and a compiler that only echoes its command lines into the log.
struct Workshop {
    TempFolder temp;
    CompilerCommand compiler{puppet_program(), {"cc"}};
    Names jobs;

    // The spaces are never compiled for real; only the size counts, because it decides the order
    // of compiling. The name also joins jobs, so jobs keeps the order of the calls.
    void add(const std::string& name, size_t size) {
        REQUIRE(base::write_file(temp / name, std::string(size, ' ')));
        jobs.push_back(name);
    }

    // Reads the file anew at each call. compile_sources starts the log over, while link_library
    // adds to it, so after two links log()[1] belongs to the second.
    Names log() const {
        const std::string text = *base::read_text_file(temp / build_log_name);
        const auto lines = base::split_lines(text);
        return {lines.begin(), lines.end()};
    }

    /// The first letters of the objects, in the order in which they were made.
    std::string order() const {
        // The object is the last word of a command line, so `... -c b.c -o b.o` gives b.
        std::string letters;
        for (const std::string& line : log()) letters += line[line.rfind(' ') + 1];
        return letters;
    }
};

} // namespace

TEST_CASE("CC names the compiler, and a wrong one is not replaced") {
    const TempFolder temp;
    // The path has a space in it. Since the whole trimmed text names a file that exists, it is
    // taken as one program and not split into words.
    REQUIRE(base::write_file(temp / "my cc", ""));
    CHECK(parse_compiler_command(" " + base::path_to_text(temp / "my cc") + " ") ==
          CompilerCommand{temp / "my cc"});
    // No such file exists, so this text is split, at tabs and no-break spaces too.
    CHECK(parse_compiler_command("wrapper \t gcc\u00A0-m64") == CompilerCommand{"wrapper", {"gcc", "-m64"}});
    CHECK(!parse_compiler_command("  "));

    // CC stays set for the checks below, which shows that a command given to find_compiler goes
    // before it.
    const ScopedVariable named("CC", "no-such-cc --fast");
    CHECK(find_compiler().error().message ==
          fmt::format("there is no C compiler (no-such-cc --fast), install {}, or name it in CC",
                      base::on_windows ? "MinGW-w64's gcc, from MSYS2 or WinLibs, or LLVM's clang"
                                       : "gcc or clang"));
    CHECK(find_compiler(CompilerCommand{puppet_program(), {"cc"}}));
    CHECK(find_compiler(CompilerCommand{puppet_program(), {"fail"}}).error().message ==
          base::path_to_text(puppet_program()) + " fail could not be started, exit code: 7");
    // The file exists but is no program. Only the start of the message is compared, as the system
    // words the rest.
    const CompilerCommand broken{temp / "broken.exe"};
    REQUIRE(base::write_file(broken.program, "x"));
    CHECK(find_compiler(broken).error().message.starts_with(command_line_text(broken) + " could not be"));
    CHECK(kind_of({puppet_program(), {"echo"}}) == CompilerKind::other);
    // Nothing was written at this path, so the kind must come from the command's own text.
    CHECK(kind_of({temp / "zig", {"cc"}}) == CompilerKind::zig);
}

TEST_CASE_FIXTURE(Workshop, "files are compiled largest first, and one at a time when memory is short") {
    // This file is never written and so has no size to sort by. It must come last and still be
    // handed to the compiler.
    jobs.push_back("missing.c");
    for (const auto& [name, size] : {std::pair{"a.c", 10}, {"b.c", 30}, {"c.c", 10}, {"d.c", 20}})
        add(name, size);

    std::atomic<int> inside = 0;
    // Sleeping widens the window in which two calls could overlap. If they do, inside reaches 2,
    // the callback returns false, and that stops the build and fails the REQUIRE below.
    const auto alone = [&](size_t, size_t total) {
        const bool was_alone = ++inside == 1;
        std::this_thread::sleep_for(std::chrono::milliseconds(20));
        --inside;
        return was_alone && total == 5;
    };
    // With no memory to spare, four threads must still run only one compiler at a time.
    const auto objects = compile_sources(compiler, temp.path, jobs, {alone}, {.threads = 4, .memory = 0});
    REQUIRE(objects);
    // Objects keep the order of jobs, whatever the order of compiling: jobs[1] is a.c, though b.c
    // was made first.
    CHECK(objects->at(1) == temp / "a.o");
    // Sizes 30, 20, 10, 10 give b, d, a, c. The tie between a and c keeps the order of jobs.
    CHECK(order() == "bdacm");
    // -ffp-contract=off matters for exact results: a fused multiply-add rounds once where separate
    // operations round twice. Names are short because the compiler runs inside the folder.
    CHECK(
        log()[0] ==
        fmt::format("-O2 -g0 -ffp-contract=off -fno-math-errno -w -pipe {}--param ggc-min-expand=20 --param "
                    "ggc-min-heapsize=65536 -fno-ipa-sra -I . -c b.c -o b.o",
                    base::on_windows ? "" : "-fPIC -fvisibility=hidden "));
}

TEST_CASE_FIXTURE(Workshop, "a failure does not keep other files from being compiled, but a stop does") {
    // The puppet fails for names with "bad" in them. Equal sizes keep the order of jobs, so the
    // log must read b, f, t.
    for (const char* name : {"bad.c", "fine.c", "too_bad.c"}) add(name, 1);
    CHECK(compile_sources(compiler, temp.path, jobs, {}, {}).error().message ==
          "2 failed to compile, bad.c too_bad.c");
    CHECK(order() == "bft");

    // At most three names are listed and the rest are counted: 5 - 3 = 2.
    CHECK(compile_sources(compiler, temp.path, Names(5, "bad.c"), {}, {}).error().message ==
          "5 failed to compile, bad.c bad.c bad.c and 2 more");

    // The callback returns false once two files are done, so too_bad.c is never begun. The stop is
    // reported in place of the failure of bad.c.
    const auto stop = [](size_t done, size_t) { return done < 2; };
    CHECK(compile_sources(compiler, temp.path, jobs, {stop}, {}).error().message == "stopped");
    CHECK(order() == "bf");
}

TEST_CASE_FIXTURE(Workshop, "Zig builds for every computer, and leaves nothing behind when it fails either") {
    const CompilerCommand zig{puppet_program(), {"zig"}};
    // jobs is captured by reference, so the second call also compiles bad.c.
    const auto build = [&] { return compile_and_link(zig, temp.path, jobs, temp / "out", {}, false); };
    add("fine.c", 1);
    CHECK(build());
    // Without this option Zig tunes native code for the processor it runs on, and the library
    // could then fail on an older one.
    for (const std::string& line : log()) CHECK(line.find("-mcpu=baseline") != line.npos);
    add("bad.c", 1);
    CHECK(!build());
    // Two of the three entries are the sources, so at most one other may be left.
    CHECK(base::list_folder(temp.path)->size() == 3);
}

TEST_CASE_FIXTURE(Workshop,
                  "a failure tells the compiler's complaint itself when the log cannot be written") {
    // A folder in the log's place keeps it from being written, as a full disk would.
    REQUIRE(base::create_folders(temp / build_log_name / "held"));
    // The puppet's output is its own command line, which here plays the complaint. It must follow
    // the names in the message, up to the end of what was printed for error_bad.c.
    for (const char* name : {"bad.c", "error_bad.c"}) add(name, 1);
    const std::string message = compile_sources(compiler, temp.path, jobs, {}, {}).error().message;
    CHECK(message.starts_with("2 failed to compile, bad.c error_bad.c: -O2 "));
    CHECK(message.ends_with(" -o error_bad.o"));
}

TEST_CASE_FIXTURE(Workshop, "a stop ends a compiler or a linker that is at work") {
    const auto work = temp / "work", mark = temp / "work.held";
    const CompilerCommand endless{puppet_program(), {"slow-cc", base::path_to_text(work)}};
    // Lets the work go on until the puppet's mark appears, so the stop comes while a process is
    // running and not before it was started.
    const auto until_at_work = [&] { return !base::is_file(mark); };
    for (const char* name : {"a.c", "b.c"}) add(name, 1);

    const auto never_done = [](size_t, size_t) {
        FAIL_CHECK("a compiler ran to its end");
        return false;
    };
    CHECK(compile_sources(endless, temp.path, jobs, {never_done}, {.threads = 2, .memory = 0}, until_at_work)
              .error()
              .message == "stopped");

    // A mark left from the compiler would stop the linker before it began.
    std::filesystem::remove(mark);
    CHECK(link_library(endless, temp.path, {}, temp / "out", until_at_work).error().message == "stopped");
}

TEST_CASE_FIXTURE(Workshop,
                  "a file that keeps its compiler for ever is told of, and compiled with the least options") {
    // This puppet ends only when it is called with the least options, so each file has to run out
    // of patience once and be begun again.
    const CompilerCommand endless{puppet_program(), {"endless-cc"}};
    for (const char* name : {"a.c", "b.c"}) add(name, 1);
    std::map<std::string, int> reminders, new_beginnings;
    // One callback serves two kinds of news: reminders may come many times for a file, but a new
    // beginning only once.
    const auto note = [&](const SlowFile& file) {
        ++(file.begun_again ? new_beginnings : reminders)[file.name];
    };
    const auto objects =
        compile_sources(endless, temp.path, jobs, {.file_is_slow = note}, {.patience = 500ms});
    REQUIRE(objects);
    CHECK(order() == "ab");
    for (const std::string& line : log()) CHECK(line.find(" -Og -c ") != line.npos);
    CHECK((reminders["a.c"] > 1 && reminders["b.c"] > 1));
    CHECK(new_beginnings == std::map<std::string, int>{{"a.c", 1}, {"b.c", 1}});

    // This one does not end with the least options either. The file then counts as failed, and the
    // log holds the reason instead of a command line.
    const CompilerCommand asleep{puppet_program(), {"slow-cc", base::path_to_text(temp / "work")}};
    CHECK(compile_sources(asleep, temp.path, Names{"a.c"}, {}, {.patience = 1ms}).error().message ==
          "1 failed to compile, a.c");
    CHECK(log() == Names{"error: it took too long"});
}

TEST_CASE_FIXTURE(Workshop, "the linker gets short names, and very many of them in a file") {
    // A linker would read -a.o as an option, hence the ./ in front. The comparison below ends at
    // "hand", because the separator after it depends on the platform.
    std::vector objects{temp / "-a.o", temp / "hand" / "bad.o"};
    CHECK(link_library(compiler, temp.path, objects, temp / "out").error().message ==
          "linking failed, exit code: 3");
    CHECK(log()[0].find(" -o out ./-a.o hand") != std::string::npos);

    // 4000 names of nine letters and a space make 40,000 characters, more than the 32,767 that
    // Windows allows a command line. They go through a response file instead, one name on each
    // line.
    objects.assign(4000, temp / "code000.o");
    CHECK(link_library(compiler, temp.path, objects, temp / "out"));
    CHECK(log()[1].find(" @objects.txt") != std::string::npos);
    CHECK(base::split_lines(*base::read_text_file(temp / "objects.txt")).size() == 4000);
}

TEST_CASE_FIXTURE(Workshop,
                  "a build that is stopped writes nothing, and one whose folder is taken compiles nothing") {
    // The options share this flag with the test, so setting it here reaches a build that is
    // already running.
    const auto stop = std::make_shared<std::atomic<bool>>(true);
    const RecompileOptions options{.compiler = compiler, .output_folder = temp.path, .stop = stop};
    const auto build = [&] {
        return recompile(title_file("hello.cxi"), options, [](const RecompileProgress&) {});
    };

    CHECK(build().error().message == "stopped");
    CHECK(std::filesystem::is_empty(temp.path));

    *stop = false;
    // Raises the flag from inside the first progress message, so the work has begun and must still
    // leave the folder empty.
    const auto stop_at_first_message = [&](const RecompileProgress&) { *stop = true; };
    CHECK(recompile(title_file("variety.cxi"), options, stop_at_first_message).error().message == "stopped");
    CHECK(std::filesystem::is_empty(temp.path));

    *stop = false;
    {
        // The result holds the folder for as long as it lives. Inside this block a second build is
        // refused; after it, the same build gets as far as loading the library.
        const auto other = build_sources(title_file("hello.cxi"), options, [](const RecompileProgress&) {});
        CHECK(build().error().message == "another Morvek is recompiling it");
    }

    // This compiler reports success and makes nothing.
    CHECK(build().error().message.starts_with("could not load "));
}
