// A title's save when the program ends at any moment: what lies on the disk then is copied, and taken up
// again.
#include <map>
#include <random>
#include <thread>

#include <doctest/doctest.h>

#include "base/bytes.h"
#include "base/files.h"
#include "base/system_error.h"
#include "core/services/fs/host_archive.h"
#include "core/services/fs/host_paths.h"
#include "core/services/fs/save_keeper.h"
#include "core/services/fs/save_lock.h"
#include "support/eventually.h"
#include "support/log_capture.h"
#include "support/packaged.h"
#include "support/sandbox.h"

using namespace core;

namespace {

namespace files = std::filesystem;
/// Every entry's contents by its name. A folder's end in "/".
using Contents = std::map<std::string, std::string>;

void read_tree(const files::path& folder, const std::string& prefix, Contents& contents) {
    for (const files::path& entry : base::list_folder(folder).value_or({})) {
        const std::string name = prefix + base::path_to_text(entry.filename());
        if (base::is_folder(entry)) {
            contents[name + "/"];
            read_tree(entry, name + "/", contents);
        } else {
            contents[name] = base::read_text_file(entry).value_or("?");
        }
    }
}

/// With the files' times. What another thread removes meanwhile may be missing.
void copy_tree(const files::path& from, const files::path& to) {
    std::error_code ignored;
    files::create_directories(to, ignored);
    for (const files::path& entry : base::list_folder(from).value_or({})) {
        const files::path copy = to / entry.filename();
        if (base::is_folder(entry)) {
            copy_tree(entry, copy);
        } else if (files::copy_file(entry, copy, ignored)) {
            files::last_write_time(copy, files::last_write_time(entry, ignored), ignored);
        }
    }
}

struct Saves : TempFolder {
    const files::path home = path / "savedata", save = home / "00000000000000AB";
    SaveKeeper keeper{save};
    const HostFolder folder{save, ArchiveId::save_data, &keeper};

    Contents contents(const files::path& place) const {
        Contents all;
        read_tree(place, "", all);
        std::erase_if(all, [](const auto& entry) {
            return entry.first.ends_with(".lock") || entry.first.find(".undo") != std::string::npos;
        });
        return all;
    }
    Contents now() const { return contents(home); }

    /// What the title's next start finds if the program ends here, and `meanwhile` happens before it.
    Contents after_the_end(const std::function<void(const files::path& save)>& meanwhile = [](auto&) {
    }) const {
        const TempFolder copy;
        // All at one moment, although the keeper's thread goes on.
        for (Contents before, after{{"", ""}}; before != after;) {
            before = after = {};
            read_tree(undo_folder(save), "", before);
            files::remove_all(copy.path);
            copy_tree(home, copy.path);
            read_tree(undo_folder(save), "", after);
        }
        meanwhile(copy.path / save.filename());
        const SaveKeeper next(copy.path / save.filename());
        return contents(copy.path);
    }

    bool write(std::string_view name, std::string_view text) {
        auto file = host_archive_open_file(folder, name, true);
        return file && host_file_write_at(*file, 0, base::bytes_of(text));
    }
    void let_frames_pass(u32 count) {
        while (count-- != 0) keeper.end_of_frame();
    }
};

} // namespace

TEST_CASE_FIXTURE(Saves, "at any moment the save is the last whole one") {
    std::mt19937 random{1};
    const auto pick = [&](auto... names) {
        const std::string_view all[] = {names...};
        return all[random() % sizeof...(names)];
    };
    const auto name = [&] { return pick("a", "b", "d", "d/a", "d/b", "d/e", "d/e/a", "f/a"); };
    Contents last_whole;
    const LogCapture log;
    for (u32 step = 0; step < 1000; ++step) {
        const std::string text(random() % 5000, static_cast<char>('a' + step % 26));
        switch (random() % 12) {
        case 0: (void)host_archive_create_file(folder, name(), random() % 9000); break;
        case 1: (void)host_archive_delete_file(folder, name()); break;
        case 2: (void)host_archive_rename_file(folder, name(), name()); break;
        case 3: (void)host_archive_create_dir(folder, name()); break;
        case 4: (void)host_archive_delete_dir(folder, name(), random() % 2 != 0); break;
        case 5: (void)host_archive_rename_dir(folder, name(), name()); break;
        case 6:
            if (random() % 8 == 0) (void)host_archive_format(save, {1, 2, step, false}, &keeper);
            break;
        case 7: {
            // The end comes in the middle of a write.
            const files::path entry = save / "a";
            if (!base::is_file(entry)) break;
            REQUIRE(keeper.change(entry, InPlace::copy, [&] {
                CHECK(base::write_file(entry, text));
                CHECK(after_the_end() == last_whole);
                return base::write_file(entry, "whole");
            }));
            break;
        }
        case 8:
            REQUIRE(keeper.commit());
            last_whole = now();
            break;
        default: write(name(), text);
        }
        CAPTURE(step);
        if (!keeper.is_saving()) REQUIRE(now() == last_whole);
        if (random() % 4 == 0) REQUIRE(after_the_end() == last_whole);
    }
    REQUIRE(keeper.commit());
    CHECK(eventually([&] { return !base::path_exists(undo_folder(save)); }));
}

TEST_CASE_FIXTURE(Saves, "also when little of a large file changes") {
    const auto name = save.filename().string() + "/large";
    std::mt19937 random{1};
    const auto change = [&] {
        auto file = host_archive_open_file(folder, "large", true);
        const std::string text(random() % 1000, static_cast<char>(random()));
        REQUIRE(host_file_write_at(*file, random() % (3 << 19), base::bytes_of(text)));
    };
    REQUIRE(write("large", std::string(1 << 20, 'a')));
    for (u32 step = 0; step < 30; ++step) {
        REQUIRE(keeper.commit());
        const Contents whole = now();
        // Now and then the copy is ready, and the save before on the disk.
        std::this_thread::sleep_for(std::chrono::milliseconds{random() % 4 * 100});
        for (u32 count = random() % 4; count != 0; --count) change();
        CAPTURE(step);
        const bool same = after_the_end().at(name) == whole.at(name);
        REQUIRE(same);
    }
}

TEST_CASE_FIXTURE(Saves, "a title that never commits has saved after two quiet seconds") {
    REQUIRE(write("a", "old"));
    let_frames_pass(119);
    CHECK(keeper.is_saving());
    CHECK(after_the_end().empty());
    let_frames_pass(1);
    CHECK_FALSE(keeper.is_saving());
    CHECK(after_the_end() == now());

    SUBCASE("or half a minute, if it never rests") {
        for (u32 frame = 0; frame < 1800; ++frame) {
            CHECK(keeper.is_saving() == (frame != 0));
            REQUIRE(write("a", "new"));
            let_frames_pass(1);
        }
        CHECK_FALSE(keeper.is_saving());
    }
}

TEST_CASE_FIXTURE(Saves, "who puts another save there before the next start keeps it") {
    REQUIRE(write("a", "old"));
    REQUIRE(write("b", "old"));
    REQUIRE(keeper.commit());
    const Contents old = now();
    REQUIRE(write("a", "new"));
    CHECK(after_the_end() == old);

    const auto a = save.filename().string() + "/a";
    const auto stays = [&](const std::function<void(const files::path&)>& meanwhile) {
        Contents left;
        const Contents found = after_the_end([&](const files::path& place) {
            meanwhile(place);
            left = contents(place.parent_path());
        });
        return found == left;
    };
    // Not at once, for some systems tell a file's time in whole seconds.
    CHECK(stays([](const files::path& place) {
        put_file(place / "a", "mine");
        files::last_write_time(place / "a", files::file_time_type::clock::now() + std::chrono::seconds{2});
    }));
    CHECK(stays([](const files::path& place) { files::remove_all(place); }));
    CHECK(stays([&](const files::path& place) {
        files::remove_all(place);
        put_file(place / "a", "from last year");
        files::last_write_time(place / "a", files::file_time_type::clock::now() - std::chrono::years{1});
    }));
    CHECK_FALSE(stays([](const files::path&) {}));
    // As Windows dates the last change.
    CHECK_FALSE(stays([](const files::path& place) {
        for (const files::path& step : base::list_folder(undo_folder(place)).value_or({})) {
            const files::path until = step / "until";
            if (!base::is_file(until)) continue;
            files::last_write_time(until,
                                   std::chrono::floor<std::chrono::seconds>(files::last_write_time(until)));
        }
    }));
}

TEST_CASE_FIXTURE(Saves, "a second copy of the program neither takes back nor keeps anything") {
    REQUIRE(write("a", "old"));
    REQUIRE(keeper.commit());
    CHECK(is_save_in_use(save));
    REQUIRE(write("a", "new"));

    SaveKeeper second(save);
    CHECK(*base::read_text_file(save / "a") == "new");
    const HostFolder same{save, ArchiveId::save_data, &second};
    auto file = host_archive_open_file(same, "b", true);
    REQUIRE(host_file_write_at(*file, 0, base::bytes_of("other")));
    CHECK_FALSE(second.is_saving());
    REQUIRE(keeper.commit());
    CHECK(*base::read_text_file(save / "a") == "new");
    CHECK(*base::read_text_file(save / "b") == "other");
}

TEST_CASE_FIXTURE(Saves, "nor does it touch the copies that the first one has ready") {
    REQUIRE(write("large", std::string(1 << 20, 'a')));
    REQUIRE(keeper.commit());
    const files::path copies = undo_folder(save) / "copies";
    const auto ready = [&] { return base::list_folder(copies).value_or({}); };
    REQUIRE(eventually([&] { return ready().size() == 1 && is_large(ready().front()); }));
    const auto before = ready();
    {
        SaveKeeper second(save);
        REQUIRE(second.change(save / "b", InPlace::copy, [&] { return base::write_file(save / "b", ""); }));
    }
    CHECK(ready() == before);
}

TEST_CASE_FIXTURE(Saves,
                  "a save that a loaded state leaves unfinished is taken back, and the next one counts") {
    REQUIRE((write("a", "old") && keeper.commit()));
    const Contents old = now();
    const auto full = base::reason_of(std::make_error_code(std::errc::no_space_on_device));
    CHECK_FALSE(keeper.change(save / "a", InPlace::copy, [&]() -> base::Result<void> { return full; }));
    REQUIRE(write("b", "half"));
    keeper.abandon();
    CHECK(now() == old);
    REQUIRE(write("b", "new"));
    CHECK(keeper.commit());
}

TEST_CASE_FIXTURE(Saves,
                  "nothing is made where the saves have gone, and once they are back the title saves again" *
                      doctest::skip(base::on_windows)) {
    REQUIRE((write("a", "1") && keeper.commit()));
    const Contents before = now();
    files::rename(home, path / "away");
    CHECK_FALSE(write("b", "2"));
    CHECK_FALSE(host_archive_format(save, {}, &keeper));
    CHECK_FALSE(base::path_exists(home));
    files::rename(path / "away", home);
    CHECK(now() == before);
    CHECK(write("b", "2"));
}

TEST_CASE_FIXTURE(Saves, "a save for which there is no room leaves the old one whole") {
    REQUIRE(write("a", "old"));
    REQUIRE(write("b", "old"));
    REQUIRE(keeper.commit());
    const Contents old = now();
    const auto fill_up = [&] {
        REQUIRE(write("a", "new"));
        const auto full = base::reason_of(std::make_error_code(std::errc::no_space_on_device));
        CHECK_FALSE(keeper.change(save / "b", InPlace::copy, [&]() -> base::Result<void> { return full; }));
    };
    fill_up();
    CHECK_FALSE(keeper.commit());
    CHECK(now() == old);

    fill_up();
    let_frames_pass(120);
    CHECK(now() == old);

    // A title that does not look whether it could write.
    fill_up();
    const auto go_on = [&] { return base::write_file(save / "b", "half"); };
    REQUIRE(keeper.change(save / "b", InPlace::copy, go_on, FilePart{2, 2}));
    REQUIRE(host_archive_rename_file(folder, "b", "c"));
    CHECK_FALSE(keeper.commit());
    CHECK(now() == old);

    fill_up();
    REQUIRE(write("b", "new, once there was room"));
    CHECK(keeper.commit());
    CHECK(now() != old);
}
