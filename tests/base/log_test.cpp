/*
 * Follows log lines from the filter through the flood gate and the journal to the file. The
 * journal keeps recent lines in a ring and also writes them to a file once one is opened; flush
 * must come before a test reads that file. The flood gate is fed made-up times, so its tests need
 * no waiting. One test goes through the installed logger and the shared journal, and therefore
 * puts the earlier log sink back.
 */
#include <doctest/doctest.h>

#include <thread>

#include "base/environment.h"
#include "base/log/filter.h"
#include "base/log/flood_gate.h"
#include "base/log/logger.h"
#include "base/process.h"
#include "base/text.h"
#include "support/sandbox.h"

using base::LogLevel;
using namespace std::chrono_literals;

TEST_CASE("a filter's longest matching target decides") {
    // Entries are trimmed and levels ignore case. A level alone, here Warn, is the default, and a
    // target alone lets everything through. The unknown level "loud" and the empty entries are
    // passed over, so morvek_gpu falls back to Warn.
    const base::LogFilter filter(
        "morvek_core::kernel=trace, Warn ,morvek_core=off,morvek::fps,morvek_gpu=loud,,=");
    // Both morvek_core::kernel and morvek_core match this target; the longer one wins, although
    // the shorter one says off.
    CHECK(filter.wants(LogLevel::trace, "morvek_core::kernel::svc"));
    CHECK_FALSE(filter.wants(LogLevel::error, "morvek_core::loader"));
    CHECK(filter.wants(LogLevel::trace, "morvek::fps"));
    CHECK(filter.wants(LogLevel::warn, "morvek_gpu"));
    CHECK_FALSE(filter.wants(LogLevel::info, "morvek_gpu"));
    CHECK(filter.most_verbose() == LogLevel::trace);

    CHECK(base::LogFilter().wants(LogLevel::info, "anything"));
    CHECK(base::LogFilter().most_verbose() == LogLevel::info);
}

TEST_CASE("the journal remembers its last 400 lines") {
    base::Journal journal;
    for (int i = 1; i <= 401; ++i) journal.add(i / 8.0, LogLevel::warn, "morvek", fmt::format("line\n{}", i));
    const auto lines = journal.recent().lines;
    REQUIRE(lines.size() == 400);
    CHECK(lines.front() == "[    0.250 WARN  morvek] line\n2");
    CHECK(lines.back() == "[   50.125 WARN  morvek] line\n401");
}

TEST_CASE("the log file starts with what was logged before it, and one earlier file is kept") {
    const TempFolder folder;
    for (const char* run : {"first", "second", "third"}) {
        base::Journal journal;
        journal.add(0, LogLevel::error, "early", run);
        // Opening creates the missing folders, writes the line that came before it, and moves the
        // log of the previous run aside. In the third run this replaces the first run's file with
        // the second's.
        journal.open_file(folder / "new/data");
        journal.add(1, LogLevel::info, "late", run);
        journal.flush(1min);
        CHECK(*base::read_text_file(folder / "new/data/morvek.log") ==
              fmt::format("[    0.000 ERROR early] {0}\n[    1.000 INFO  late] {0}\n", run));
    }
    CHECK(base::read_text_file(folder / "new/data/morvek.previous.log")->ends_with("second\n"));
    CHECK(base::list_folder(folder / "new/data")->size() == 2);
}

TEST_CASE("programs that run side by side leave each other's log alone") {
    const TempFolder folder;
    std::array<base::Journal, 3> programs;
    // Each opening moves the log before it aside, so the third program owns morvek.log and the
    // second the previous one. The first program's file has lost its name by then, and its line
    // must not turn up in the files of the others.
    for (base::Journal& program : programs) program.open_file(folder.path);
    for (size_t i = 0; i < programs.size(); ++i) {
        programs[i].add(0, LogLevel::info, "program", fmt::to_string(i));
        programs[i].flush(1min);
    }
    CHECK(*base::read_text_file(folder / "morvek.log") == "[    0.000 INFO  program] 2\n");
    CHECK(*base::read_text_file(folder / "morvek.previous.log") == "[    0.000 INFO  program] 1\n");
}

TEST_CASE("lines of several threads reach the file whole, and in the order of the ring") {
    const TempFolder folder;
    base::Journal journal;
    journal.open_file(folder.path);
    {
        // The threads are joined at the end of this block, so all lines are added before the
        // flush. 4 times 100 lines just fill the ring of 400, which can thus be compared with the
        // whole file.
        std::vector<std::jthread> threads;
        for (const char letter : {'a', 'b', 'c', 'd'})
            threads.emplace_back([&, letter] {
                for (int i = 0; i < 100; ++i)
                    journal.add(i, LogLevel::info, "morvek", std::string(700, letter));
            });
    }
    journal.flush(1min);
    CHECK(*base::read_text_file(folder / "morvek.log") ==
          fmt::format("{}\n", fmt::join(journal.recent().lines, "\n")));
}

TEST_CASE("one kind of line does not fill the log, and its count is told ever more rarely") {
    base::FloodGate gate;
    u32 passed = 0;
    std::vector<std::string> summaries;
    for (u32 tick = 0; tick < 100'000; ++tick) {
        const f64 now = tick / 1000.0;
        // Summaries are taken before the line of the same tick is offered. At 1 s the gate has
        // therefore seen 1,000 lines, of which 40 passed and 960 are told.
        for (const auto& summary : gate.take_summaries(now))
            summaries.push_back(fmt::format("{:.0f}: {}", now, base::grouped(summary.count)));
        passed += gate.admits(now, LogLevel::warn, "morvek", "unknown handle {}");
        // Another text is another kind of line, and passes while the flood is held back.
        if (tick % 1000 == 0) CHECK(gate.admits(now, LogLevel::warn, "morvek", fmt::to_string(tick)));
    }
    CHECK(passed == 40);
    // The pauses double: 1, 2, 4, 8, 16 and 32 seconds. The next summary would be due at 127 s,
    // after the loop has ended, so the rest comes out at 1000 below. Once the kind has been quiet,
    // it has nothing to tell and is admitted anew.
    CHECK(summaries == std::vector<std::string>{"1: 960", "3: 2,000", "7: 4,000", "15: 8,000", "31: 16,000",
                                                "63: 32,000"});
    CHECK(gate.take_summaries(1000).size() == 1);
    CHECK(gate.take_summaries(2000).empty());
    CHECK(gate.admits(2000, LogLevel::warn, "morvek", "unknown handle {}"));
}

TEST_CASE("one kind of line does not fill the log while a title says ever new words") {
    base::FloodGate gate;
    u32 passed = 0;
    // All of these differ, so each passes, and together they must not make the gate forget the
    // kind that floods below.
    for (u32 word = 0; word < 10'000; ++word)
        CHECK(gate.admits(0, LogLevel::info, "title", fmt::to_string(word)));
    for (u32 again = 0; again < 100'000; ++again)
        passed += gate.admits(0, LogLevel::warn, "morvek", "unknown handle {}");
    CHECK(passed <= 10'000);
    CHECK(gate.take_summaries(1).size() == 1);
}

TEST_CASE("a title's new words are logged, however often it has said the old ones") {
    const base::LogSink* const before = base::set_log_sink(nullptr);
    base::install_logger();
    constexpr base::Log logger{"morvek"};
    // Both texts lie at the same address, like the texts that one line of code logs.
    std::string text = "waiting";
    // The repeats exhaust what one text is allowed. The gate must then tell the new text apart by
    // its words, since the address stays the same.
    for (int i = 0; i < 20'000; ++i) logger.quote(LogLevel::info, text);
    text = "at last";
    logger.quote(LogLevel::info, text);
    base::set_log_sink(before);
    CHECK(base::journal().recent().lines.back().ends_with("] at last"));
}

TEST_CASE("whoever logs does not wait for a reader, who learns how much is missing" *
          doctest::skip(base::on_windows)) {
    const TempFolder folder;
    const std::string pipe = base::path_to_text(folder / "pipe");
    REQUIRE(base::run_process({.program = "mkfifo", .args = {pipe}})->succeeded());
    // A pipe that is opened for reading and writing never waits for its other end.
    const base::File stream = std::move(*base::open_file(folder / "pipe", "r+b"));
    base::LineWriter writer(stream.get());
    // Nobody reads yet, so the pipe fills up and add has to return all the same. With their line
    // ends these lines make 10,000,000 bytes, more than the 9 MiB allowed at the end, so some must
    // have been dropped.
    for (u32 i = 0; i < 100'000; ++i) writer.add(std::string(99, 'x'));

    const base::File other_end = std::move(*base::open_file(folder / "pipe", "rb"));
    std::string all;
    std::jthread reader([&] {
        // The test itself holds the pipe open for writing, so no end of file would come; the last
        // line ends the loop.
        for (std::array<char, 256> line; !all.ends_with("the end\n");)
            if (std::fgets(line.data(), line.size(), other_end.get())) all += line.data();
    });
    // The backlog has to drain first, or the closing line might be dropped too and the reader
    // would wait for ever.
    writer.flush(1min);
    writer.add("the end");
    reader.join();
    CHECK(all.ends_with(" lines are missing here)\nthe end\n"));
    CHECK(all.size() < 9 << 20);
}

TEST_CASE("the GPU's name is picked out of a presenter's lines only") {
    const auto name_after = [](std::string_view target, std::string_view message) {
        base::Journal journal;
        // Gives the journal a name to start with, so that a line that is not understood shows by
        // leaving "Earlier" in place.
        journal.add(0, LogLevel::info, "morvek_gpu::backend::vulkan", "Vulkan on Earlier");
        journal.add(0, LogLevel::info, target, message);
        return journal.recent().gpu_name.value();
    };
    CHECK(name_after("morvek_gpu::backend::vulkan", "Vulkan on Card 9, FIFO, shared") == "Card 9 (Vulkan)");
    // The name starts after the first " on ", so a later one stays part of it. In the line above,
    // it ends at the comma.
    CHECK(name_after("morvek_gpu::backend::gl", "OpenGL 4.5 (Core) on Chip on Board") ==
          "Chip on Board (OpenGL)");
    CHECK(name_after("morvek_gpu::backend::gl", "OpenGL on nothing") == "Earlier (Vulkan)");
    CHECK(name_after("morvek_gpu", "Vulkan on Card 9") == "Earlier (Vulkan)");
}
