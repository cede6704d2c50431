// A title's thread changes a large file while the other thread makes its copy ready.
#include "core/services/fs/save_copies.h"

#include <random>
#include <thread>

#include <doctest/doctest.h>

#include "base/environment.h"
#include "base/files.h"
#include "support/sandbox.h"

using namespace core;

namespace {

struct LargeFile : TempFolder {
    const std::filesystem::path file = path / "large", folder = path / "undo" / "copies";
    SaveCopies copies{folder};

    LargeFile() { REQUIRE(base::write_file(file, std::vector<u8>(1 << 20, 1))); }

    void write(u64 offset, const std::vector<u8>& bytes) {
        const auto write = [&] { return base::write_file_at(file, offset, bytes); };
        REQUIRE(copies.change(file, FilePart{offset, bytes.size()}, write));
    }
    size_t copies_there() const { return base::list_folder(folder).value_or({}).size(); }
};

} // namespace

TEST_CASE_FIXTURE(LargeFile, "a copy and a sum are those of the file, whatever changes when") {
    const std::filesystem::path target = path / "copy";
    const std::jthread other([&](const std::stop_token& stop) {
        while (!stop.stop_requested()) copies.prepare({file});
    });
    std::mt19937 random{1};
    for (u32 step = 0; step < 300; ++step) {
        CAPTURE(step);
        const u64 offset = random() % (5 << 18);
        write(offset, std::vector<u8>(random() % 100'000, static_cast<u8>(random())));
        if (random() % 16 == 0) {
            const u64 size = (1 << 20) - random() % 100'000;
            const auto shorten = [&] { return base::set_file_size(file, size); };
            REQUIRE(copies.change(file, FilePart{size, 0}, shorten));
        }
        if (random() % 4 == 0) REQUIRE(copies.sum_of(file) == sum_of_file(file));
        if (random() % 4 == 0) {
            REQUIRE(copies.copy(file, target));
            REQUIRE(*base::read_file(target) == *base::read_file(file));
            REQUIRE(base::rename_file(target, file));
        }
        if (random() % 4 == 0) std::this_thread::sleep_for(std::chrono::milliseconds{random() % 8});
    }
}

TEST_CASE_FIXTURE(LargeFile, "a copy that is ready is given away, and a former version becomes the next") {
    copies.prepare({file});
    REQUIRE(copies_there() == 1);
    const std::filesystem::path target = path / "copy", former = path / "former";
    REQUIRE(copies.copy(file, target));
    CHECK(copies_there() == 0);

    REQUIRE(base::rename_file(file, former));
    REQUIRE(base::rename_file(target, file));
    write(100'000, {1, 2, 3});
    copies.reuse(file, former);
    CHECK_FALSE(base::path_exists(former));
    copies.prepare({file});
    REQUIRE(copies.copy(file, target));
    CHECK(copies_there() == 0);
    CHECK(*base::read_file(target) == *base::read_file(file));

    copies.prepare({file});
    const std::filesystem::path renamed = path / "renamed";
    REQUIRE(copies.rename(file, renamed));
    REQUIRE(copies.copy(renamed, target));
    CHECK(copies_there() == 0);
    CHECK(*base::read_file(target) == *base::read_file(renamed));
    REQUIRE(copies.rename(renamed, file));

    // A backup of the player's stays as it is. Windows' C++ library does not know of such links.
    if (!base::on_windows) {
        std::filesystem::create_hard_link(target, former);
        copies.reuse(file, target);
        CHECK(base::path_exists(target));
    }

    // What another program has changed is copied anew. Systems tell a file's time to some milliseconds.
    copies.prepare({file});
    std::this_thread::sleep_for(std::chrono::milliseconds(50));
    REQUIRE(base::write_file(file, std::vector<u8>(*base::size_of_file(file), 7)));
    CHECK(copies.sum_of(file) == sum_of_file(file));
    REQUIRE(copies.copy(file, target));
    CHECK(*base::read_file(target) == *base::read_file(file));

    copies.prepare({});
    CHECK(copies_there() == 0);
}
