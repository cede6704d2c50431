#include <doctest/doctest.h>

#include <thread>

#include "base/log/filter.h"
#include "base/log/journal.h"
#include "support/sandbox.h"

using base::LogLevel;

TEST_CASE("a filter's longest matching target decides") {
    const base::LogFilter filter(
        "morvek_core::kernel=trace, Warn ,morvek_core=off,morvek::fps,morvek_gpu=loud,,=");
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
        journal.open_file(folder / "new/data");
        journal.add(1, LogLevel::info, "late", run);
        CHECK(*base::read_text_file(folder / "new/data/morvek.log") ==
              fmt::format("[    0.000 ERROR early] {0}\n[    1.000 INFO  late] {0}\n", run));
    }
    CHECK(base::read_text_file(folder / "new/data/morvek.previous.log")->ends_with("second\n"));
    CHECK(base::list_folder(folder / "new/data")->size() == 2);
}

TEST_CASE("lines of several threads reach the file whole, and in the order of the ring") {
    const TempFolder folder;
    base::Journal journal;
    journal.open_file(folder.path);
    {
        std::vector<std::jthread> threads;
        for (const char letter : {'a', 'b', 'c', 'd'})
            threads.emplace_back([&, letter] {
                for (int i = 0; i < 100; ++i)
                    journal.add(i, LogLevel::info, "morvek", std::string(700, letter));
            });
    }
    CHECK(*base::read_text_file(folder / "morvek.log") ==
          fmt::format("{}\n", fmt::join(journal.recent().lines, "\n")));
}

TEST_CASE("the GPU's name is picked out of a presenter's lines only") {
    const auto name_after = [](std::string_view target, std::string_view message) {
        base::Journal journal;
        journal.add(0, LogLevel::info, "morvek_gpu::backend::vulkan", "Vulkan on Earlier");
        journal.add(0, LogLevel::info, target, message);
        return journal.recent().gpu_name.value();
    };
    CHECK(name_after("morvek_gpu::backend::vulkan", "Vulkan on Card 9, FIFO, shared") == "Card 9 (Vulkan)");
    CHECK(name_after("morvek_gpu::backend::gl", "OpenGL 4.5 (Core) on Chip on Board") ==
          "Chip on Board (OpenGL)");
    CHECK(name_after("morvek_gpu::backend::gl", "OpenGL on nothing") == "Earlier (Vulkan)");
    CHECK(name_after("morvek_gpu", "Vulkan on Card 9") == "Earlier (Vulkan)");
}
