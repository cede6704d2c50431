// A title's save when the program ends at any moment: what lies on the disk then is copied, and taken up
// again.
#include <map>
#include <random>

#include <doctest/doctest.h>

#ifdef _WIN32
#include <share.h>
#else
#include <sys/resource.h>
#endif

#include "base/bytes.h"
#include "base/files.h"
#include "core/saves/save_fields.h"
#include "core/saves/save_keeper.h"
#include "core/services/fs/host_archive.h"
#include "core/services/fs/host_paths.h"
#include "support/eventually.h"
#include "support/log_capture.h"
#include "support/packaged.h"
#include "support/sandbox.h"

using namespace core;

namespace {

namespace files = std::filesystem;
/// Every entry's contents by its name. A folder's end in "/".
using Contents = std::map<std::string, std::string>;

void add_folder(const HostFolder& save, const std::string& name, Contents& contents) {
    for (const DirectoryEntry& entry : host_archive_open_dir(save, name).value_or({})) {
        const std::string inside = name + entry.name;
        if (entry.is_directory) {
            contents[inside + '/'];
            add_folder(save, inside + '/', contents);
            continue;
        }
        std::string& text = contents[inside];
        text.resize(entry.size);
        const std::span bytes(reinterpret_cast<u8*>(text.data()), text.size());
        CHECK(host_file_read_at(*host_archive_open_file(save, inside, false), 0, bytes) == entry.size);
    }
}

Contents contents_of(const HostFolder& save) {
    Contents contents;
    add_folder(save, "", contents);
    if (const auto info = read_format_info(save)) contents["format"] = debug_text(*info);
    return contents;
}

/// As the host has them, with what lies beside the save.
Contents files_in(const files::path& folder) {
    Contents contents;
    std::error_code gone;
    for (files::recursive_directory_iterator at(folder, gone), end; !gone && at != end; at.increment(gone))
        if (base::is_file(at->path()) && at->path().extension() != ".lock")
            contents[at->path().lexically_relative(folder).generic_string()] =
                base::read_text_file(at->path()).value_or("?");
    return contents;
}

void copy_tree(const files::path& from, const files::path& to) {
    files::remove_all(to);
    std::error_code gone;
    files::copy(from, to, files::copy_options::recursive, gone);
}

/// What the title's next start finds there.
Contents next_start(const files::path& home) {
    SaveKeeper keeper(home / "save");
    return contents_of({home / "save", ArchiveId::save_data, &keeper});
}

struct Saves : TempFolder {
    const files::path home = path / "savedata", save = home / "save";
    SaveKeeper keeper{save};
    const HostFolder folder{save, ArchiveId::save_data, &keeper};

    Contents now() const { return contents_of(folder); }

    /// What the disk has at one moment, although the keeper's thread goes on.
    void copy_disk(const files::path& to) const {
        for (Contents before, after{{"", ""}}; before != after;) {
            before = files_in(home);
            copy_tree(home, to);
            after = files_in(to) == before ? files_in(home) : Contents{{"", ""}};
        }
    }
    /// The disk after a kill just before the file `name` goes into the folder, however long this takes.
    void copy_disk_before(const std::string& name, const files::path& to) {
        const std::string in_the_way = name + ".being-saved";
        put_file(save / in_the_way / "x", "");
        REQUIRE((write(name, "new") && keeper.commit()));
        copy_disk(to);
        files::remove_all(to / "save" / in_the_way);
    }
    Contents after_the_end() const {
        const TempFolder copy;
        copy_disk(copy / "home");
        return next_start(copy / "home");
    }

    bool write(std::string_view name, std::string_view text, u64 offset = 0) {
        auto file = host_archive_open_file(folder, name, true);
        return file && host_file_write_at(*file, offset, base::bytes_of(text));
    }
    /// More than the disk has.
    bool fill_disk(std::string_view name) {
        auto file = host_archive_open_file(folder, name, true);
        return file &&
               host_file_set_size(*file, files::space(path).capacity / 2 + files::space(path).available / 2);
    }
    void let_frames_pass(u32 count) {
        while (count-- != 0) keeper.end_of_frame();
    }
    void wait_for_disk() {
        REQUIRE(eventually([&] {
            keeper.end_of_frame();
            return !keeper.save();
        }));
    }
};

/// One that a title could make.
class RandomChange {
public:
    explicit RandomChange(u32 seed) : random(seed) {}

    u32 below(u32 end) { return random() % end; }

    /// The result code, and what was read.
    std::string operator()(const HostFolder& save) {
        const auto name = [&] {
            constexpr std::string_view names[] = {
                "a", base::on_windows ? "g" : "A", "b", "d", "d/a", "d/b", "d/e", "d/e/a", "f/a"};
            return names[below(std::size(names))];
        };
        const std::string_view first = name(), second = name();
        switch (below(12)) {
        case 0: return outcome_text(host_archive_create_file(save, first, size()));
        case 1: return outcome_text(host_archive_delete_file(save, first));
        case 2: return outcome_text(host_archive_rename_file(save, first, second));
        case 3: return outcome_text(host_archive_create_dir(save, first));
        case 4: return outcome_text(host_archive_delete_dir(save, first, below(2) != 0));
        case 5: return outcome_text(host_archive_rename_dir(save, first, second));
        case 6: return below(16) == 0 ? outcome_text(host_archive_format(save, {1, 2, below(9), false})) : "";
        default: break;
        }
        auto file = host_archive_open_file(save, first, below(2) != 0);
        if (!file) return outcome_text(file);
        if (below(4) == 0) return outcome_text(host_file_set_size(*file, size()));
        const u64 offset = below(4) == 0 ? size() : 0;
        std::vector<u8> bytes(size(), static_cast<u8>(below(256)));
        if (below(4) != 0) return outcome_text(host_file_write_at(*file, offset, bytes));
        bytes.resize(host_file_read_at(*file, offset, bytes));
        return std::string(base::text_of(bytes));
    }

private:
    /// Up to three pages, and often a whole number of them.
    u32 size() { return below(4) == 0 ? below(4) << 16 : below(4) == 0 ? below(3 << 16) : below(5000); }

    std::mt19937 random;
};

} // namespace

TEST_CASE_FIXTURE(Saves, "a title cannot tell its save from a plain folder, and that is what it becomes") {
    const HostFolder plain{path / "plain"};
    RandomChange change(1), same_change(1), moment(2);
    const LogCapture log;
    for (u32 step = 0; step < 3000; ++step) {
        CAPTURE(step);
        const std::string result = change(folder);
        REQUIRE(result == same_change(plain));
        if (moment.below(16) == 0) let_frames_pass(1);
        if (moment.below(32) == 0) REQUIRE(now() == contents_of(plain));
        if (moment.below(64) != 0) continue;
        REQUIRE(keeper.commit());
        wait_for_disk();
        REQUIRE(contents_of({save}) == contents_of(plain));
    }
}

TEST_CASE_FIXTURE(Saves, "at any moment the next start finds the last whole save") {
    RandomChange change(1);
    Contents last_whole;
    const LogCapture log;
    for (u32 step = 0; step < 400; ++step) {
        CAPTURE(step);
        change(folder);
        if (change.below(16) == 0) {
            REQUIRE(keeper.commit());
            last_whole = now();
        }
        if (change.below(8) == 0) REQUIRE(after_the_end() == last_whole);
    }
}

namespace {

/// The program has ended while a save went into its folder.
struct Interrupted : TempFolder {
    const files::path home = path / "savedata", save = home / "save";
    Contents old, whole;

    static bool write(const HostFolder& game, std::string_view name, std::string_view text, u64 offset = 0) {
        auto file = host_archive_open_file(game, name, true);
        return file && host_file_write_at(*file, offset, base::bytes_of(text));
    }

    /// The new save has come as far as this folder, where nothing could be changed.
    void interrupt(const char* end) {
        files::remove_all(home);
        {
            SaveKeeper first(save);
            const HostFolder game{save, ArchiveId::save_data, &first};
            for (const char* name : {"1", "2", "3", "4"}) REQUIRE(host_archive_create_dir(game, name));
            REQUIRE((write(game, "1/a", std::string(1000, 'o')) && write(game, "2/a", "old")));
            REQUIRE((write(game, "3/a", "old") && write(game, "4/a", "old") && write(game, "read", "old")));
            REQUIRE(first.commit());
            old = contents_of(game);
        }
        const LogCapture log;
        {
            SaveKeeper last(save);
            const HostFolder game{save, ArchiveId::save_data, &last};
            REQUIRE(contents_of(game) == old);
            REQUIRE((write(game, "1/a", "new", 500) && host_archive_delete_file(game, "2/a")));
            REQUIRE((write(game, "2/b", "new") && host_archive_rename_dir(game, "3", "5")));
            REQUIRE(
                (write(game, "3", "a file now") && write(game, "4/a", "new") && write(game, "4/b", "new")));
            whole = contents_of(game);
            files::rename(save / end, home / "aside");
            files::create_directory_symlink(path, save / end);
            REQUIRE(last.commit());
        }
        files::remove(save / end);
        files::rename(home / "aside", save / end);
        REQUIRE(has_journals(save));
    }
};

/// What is kept beside the save of that folder.
Contents kept_in(const files::path& home) {
    const auto entries = base::list_folder(home);
    for (const files::path& entry : *entries)
        if (base::path_to_text(entry.filename()).starts_with("save found ") && base::is_folder(entry))
            return contents_of({entry / "save"});
    return {};
}

} // namespace

TEST_CASE_FIXTURE(Interrupted, "a start that is interrupted anywhere leaves the save to the next one" *
                                   doctest::skip(base::on_windows)) {
    for (const char* end : {"1", "2", "4"}) {
        CAPTURE(end);
        interrupt(end);
        REQUIRE(next_start(home) == whole);
        CHECK_FALSE(has_journals(save));
        CHECK(contents_of({save}) == whole);
        CHECK(base::list_folder(home)->size() == 3);
    }
}

TEST_CASE_FIXTURE(Interrupted,
                  "an interrupted save is finished, and what somebody has put there is kept whole beside it" *
                      doctest::skip(base::on_windows)) {
    const std::pair<const char*, std::function<void()>> players[] = {
        {"fewer files", [&] { files::remove(save / "read"); }},
        {"another file in place of one that was written", [&] { put_file(save / "4/a", "own"); }},
        {"only its start", [&] { files::resize_file(save / "4/a", 1); }},
        {"another file", [&] { put_file(save / "read", "own"); }},
        {"a whole backup",
         [&] {
             files::remove_all(save);
             for (const char* name : {"1/a", "2/a", "3/a", "4/a", "own/a"}) put_file(save / name, "own");
         }},
        {"none", [&] { files::remove_all(save); }},
    };
    for (const auto& [what, put_there] : players) {
        for (const char* end : {"1", "4"}) {
            CAPTURE(what);
            CAPTURE(end);
            interrupt(end);
            put_there();
            const Contents own = contents_of({save});
            const LogCapture log;
            CHECK(next_start(home) == whole);
            CHECK(contents_of({save}) == whole);
            CHECK(kept_in(home) == own);
            CHECK_FALSE(has_journals(save));
        }
    }
}

TEST_CASE_FIXTURE(Saves,
                  "what the title has saved earlier in the evening is its own, though it never reads it") {
    REQUIRE((write("a", "old") && write("b", "old") && keeper.commit()));
    wait_for_disk();
    const LogCapture log;
    const TempFolder copy;
    copy_disk_before("b", copy / "home");
    const files::path place = copy / "home/save";
    put_file(place / "a", "backup");
    CHECK(SaveKeeper(place).take_trouble().has_value());
}

TEST_CASE_FIXTURE(Saves, "after a kill, what the title had not read is as somebody has put it there since") {
    for (const char* name : {"unread", "removed"}) put_file(save / name, "old");
    REQUIRE(host_archive_delete_file(folder, "removed"));
    const LogCapture log;
    const TempFolder copy;
    copy_disk_before("a", copy / "home");
    const files::path place = copy / "home/save";
    put_file(place / "unread", "own");
    CHECK(next_start(copy / "home") == Contents{{"a", "new"}, {"unread", "own"}});

    copy_disk_before("a", copy / "home");
    put_file(place / "removed", "own");
    CHECK_FALSE(next_start(copy / "home").contains("removed"));
    CHECK(kept_in(copy / "home").at("removed") == "own");
}

TEST_CASE_FIXTURE(Saves,
                  "whatever somebody does to the folder meanwhile, all that the title writes gets there") {
    put_file(save / "removed", "same");
    // More than a save may have in memory.
    put_file(save / "video", "");
    files::resize_file(save / "video", 300 << 20);
    REQUIRE(write("a", "new"));
    files::remove(save / "removed");
    REQUIRE((write("removed", "same") && keeper.commit()));
    wait_for_disk();
    CHECK(*base::read_text_file(save / "removed") == "same");
}

TEST_CASE_FIXTURE(Saves, "a folder that the title makes takes the place of the player's link" *
                             doctest::skip(base::on_windows)) {
    put_file(path / "own/x", "own");
    files::create_directories(save);
    files::create_directory_symlink(path / "own", save / "d");
    REQUIRE((host_archive_format(folder, {}) && host_archive_create_dir(folder, "d") && write("d/x", "new")));
    REQUIRE(keeper.commit());
    wait_for_disk();
    CHECK(contents_of({save}).at("d/x") == "new");
    CHECK(*base::read_text_file(path / "own/x") == "own");
}

TEST_CASE_FIXTURE(Interrupted, "files that are none of the title's keep no save from being finished" *
                                   doctest::skip(base::on_windows)) {
    for (const char* end : {"1", "4"}) {
        interrupt(end);
        put_file(save / "desktop.ini", "new");
        Contents expected = whole;
        expected["desktop.ini"] = "new";
        next_start(home);
        CHECK(contents_of({save}) == expected);
        CHECK(base::list_folder(home)->size() == 3);
    }
}

TEST_CASE_FIXTURE(Interrupted, "a journal that the disk has lost a part of was never begun, and goes" *
                                   doctest::skip(base::on_windows)) {
    interrupt("2");
    const auto file = home / "save.2.journal";
    const std::string journal = *base::read_text_file(file);
    for (const size_t size : {journal.size() - 1, size_t{40}, size_t{7}, size_t{0}}) {
        REQUIRE(base::write_file(file, journal.substr(0, size)));
        CHECK(next_start(home) == old);
        CHECK_FALSE(has_journals(save));
    }
}

TEST_CASE_FIXTURE(Interrupted,
                  "a save whose disk is away for a start waits for it" * doctest::skip(base::on_windows)) {
    const files::path stick = path / "stick";
    interrupt("4");
    files::rename(save, path / "away");
    files::create_directory_symlink(stick, save);
    const LogCapture log;
    {
        SaveKeeper without(save);
        const HostFolder game{save, ArchiveId::save_data, &without};
        CHECK(without.take_trouble().has_value());
        CHECK_FALSE(host_archive_format(game, {}));
        // The title may take it for a first start.
        files::rename(path / "away", stick);
        CHECK_FALSE(host_archive_format(game, {}));
    }
    CHECK(next_start(home) == whole);
}

#ifndef _WIN32
TEST_CASE("while the disk does not answer, a save does not count as empty") {
    const TempFolder home;
    put_file(home / "save/a", "old");
    const LogCapture log;
    rlimit usual{};
    REQUIRE(getrlimit(RLIMIT_NOFILE, &usual) == 0);
    const rlimit none{0, usual.rlim_max};
    // No folder can be opened.
    REQUIRE(setrlimit(RLIMIT_NOFILE, &none) == 0);
    SaveKeeper keeper(home / "save");
    REQUIRE(setrlimit(RLIMIT_NOFILE, &usual) == 0);
    CHECK(keeper.take_trouble().has_value());
    CHECK_FALSE(host_archive_format({home / "save", ArchiveId::save_data, &keeper}, {}));
    CHECK(next_start(home.path) == Contents{{"a", "old"}});
}
#else
TEST_CASE_FIXTURE(Saves, "a journal that another program reads costs no save") {
    REQUIRE((write("a", "1") && keeper.commit()));
    wait_for_disk();
    const auto read_by_others = [](const files::path& journal) {
        return base::File(_wfsopen(journal.c_str(), L"rb", _SH_DENYWR));
    };
    const base::File first = read_by_others(home / "save.2.journal");
    REQUIRE(first);
    for (const char* text : {"2", "3", "4"}) {
        REQUIRE((write("a", text) && keeper.commit()));
        wait_for_disk();
    }
    REQUIRE((write("a", "5") && keeper.commit()));

    // The next start, after a kill.
    const TempFolder copy;
    copy_disk(copy / "home");
    std::vector<base::File> held;
    const auto entries = base::list_folder(copy / "home");
    for (const files::path& file : *entries)
        if (file.extension() == ".journal") held.push_back(read_by_others(file));
    SaveKeeper next(copy / "home/save");
    const HostFolder same{copy / "home/save", ArchiveId::save_data, &next};
    CHECK(contents_of(same) == now());
    CHECK(host_archive_create_file(same, "b", 1));
    CHECK(next.commit());
}
#endif

TEST_CASE("a save that waits is never unreadable after an update") {
    using namespace std::literals;
    const TempFolder home;
    const LogCapture log;
    std::string journal("JOURNAL1"
                        ";\0\0\0\0\0\0\0\260Wi\22\264{\345\5\1"
                        "\3\0\1\2\4/new\1\0\4/old\1\207\305\273\223\261\341\305\327d"
                        "\2\0\2\0\0\4/new\3\0\1\20\3\0\0\0\0\0\0\0o\273F\255\203\251"
                        "1\345\0\0"
                        "new"sv);
    const auto start = [&] {
        put_file(home / "save/old", "o");
        put_file(home / "save.2.journal", journal);
        return next_start(home.path);
    };
    CHECK(start() == Contents{{"new", "new"}});

    // One of a newer version waits for that.
    files::remove_all(home / "save");
    ++journal[7];
    CHECK(start() == Contents{{"old", "o"}});
    CHECK(*base::read_text_file(home / "save.2.journal") == journal);
}

TEST_CASE_FIXTURE(Interrupted, "a disk that has become read-only has no lock, and still the last save" *
                                   doctest::skip(base::on_windows)) {
    interrupt("4");
    files::remove(home / "save.lock");
    files::create_directory(home / "save.lock");
    CHECK(next_start(home) == whole);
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

TEST_CASE_FIXTURE(Saves, "a second copy of the program neither takes anything up nor holds it back") {
    REQUIRE((write("a", "old") && keeper.commit()));
    wait_for_disk();
    CHECK(is_save_in_use(save));
    REQUIRE(write("a", "new"));

    SaveKeeper second(save);
    const HostFolder same{save, ArchiveId::save_data, &second};
    CHECK(contents_of(same).at("a") == "old");
    auto file = host_archive_open_file(same, "b", true);
    REQUIRE(host_file_write_at(*file, 0, base::bytes_of("other")));
    CHECK_FALSE(second.is_saving());
    CHECK(*base::read_text_file(save / "b") == "other");
    REQUIRE(keeper.commit());
    wait_for_disk();
    CHECK(contents_of(same).at("a") == "new");
    CHECK(contents_of(same).at("b") == "other");
}

TEST_CASE_FIXTURE(Saves, "what a loaded state leaves unfinished is gone, and what it had begun is there") {
    REQUIRE((write("a", std::string(100'000, 'o')) && write("b", "old") && keeper.commit()));
    const Contents old = now();
    REQUIRE((write("a", "half", 90'000) && write("c", "half")));
    const TitleSave begun = keeper.begun_save();
    CHECK_FALSE(fill_disk("b"));
    keeper.go_on_with({});
    CHECK(now() == old);

    // By now there is a newer save, with a file of another size.
    REQUIRE((write("a", std::string(70'000, 'n')) && write("b", "new") && keeper.commit()));
    keeper.go_on_with(begun);
    REQUIRE((write("b", "rest") && keeper.commit()));
    CHECK(now().at("a").starts_with('n'));
    CHECK(now().at("a").substr(89'998, 8) == "oohalfoo");
    CHECK(now().at("c") == "half");
    wait_for_disk();
    REQUIRE((write("b", "next") && keeper.commit()));
    CHECK(after_the_end() == now());
}

TEST_CASE_FIXTURE(Saves, "what a state had begun lies over later saves once the title goes on with it") {
    REQUIRE((write("changed", "1") && write("anew", "1") && write("gone", "1")));
    REQUIRE((host_archive_create_dir(folder, "d") && write("d/lost", "whole") && keeper.commit()));
    REQUIRE(write("d/lost", "W"));
    REQUIRE(
        (write("changed", "2") && write("half", "half", 2) && host_archive_create_file(folder, "made", 9)));
    REQUIRE((host_archive_delete_file(folder, "gone") && host_archive_delete_file(folder, "anew")));
    REQUIRE(write("anew", "new"));
    const TitleSave begun = *base::decode_compact<TitleSave>(*base::encode_compact(keeper.begun_save()));
    keeper.go_on_with({});
    for (const char* name : {"changed", "anew", "gone", "half", "made"})
        REQUIRE(write(name, "as saved later"));
    REQUIRE(host_archive_delete_dir(folder, "d", true));
    REQUIRE(keeper.commit());
    const Contents later = now();

    keeper.go_on_with(begun);
    CHECK(now().at("made") == "as saved later");
    CHECK(now().at("changed") == "2s saved later");
    CHECK(now().at("half") == "ashalfed later");
    CHECK(now().at("anew") == "new");
    CHECK(now().at("d/lost") == "Whole");
    CHECK_FALSE(now().contains("gone"));
    SUBCASE("which it does not by standing still, or by ending") {
        let_frames_pass(1799);
        keeper.end();
        CHECK(after_the_end() == later);
        CHECK(now() != later);
        let_frames_pass(1);
        CHECK(now() == later);
    }
    SUBCASE("as with its next change") {
        REQUIRE(write("next", ""));
        let_frames_pass(120);
        CHECK(after_the_end() == now());
        CHECK(now() != later);
    }
}

TEST_CASE_FIXTURE(Saves,
                  "nothing is made where the saves have gone, and once they are back the title saves again" *
                      doctest::skip(base::on_windows)) {
    REQUIRE((write("a", "1") && keeper.commit()));
    const Contents before = now();
    files::rename(home, path / "away");
    CHECK_FALSE(write("b", "2"));
    CHECK_FALSE(host_archive_format(folder, {}));
    CHECK_FALSE(base::path_exists(home));
    files::rename(path / "away", home);
    CHECK(now() == before);
    CHECK(write("b", "2"));
}

TEST_CASE_FIXTURE(Saves, "what the disk refuses the title hears at once, as in a plain folder") {
    const HostFolder plain{path / "plain"};
    REQUIRE(host_archive_create_file(plain, "protected", 1));
    REQUIRE((write("protected", "1") && keeper.commit()));
    wait_for_disk();
    for (const files::path& place : {save, path / "plain"})
        files::permissions(place / "protected", files::perms::owner_read);
    const std::string names[] = {"", "protected", std::string(300, 'n'), "a:b", "a ", "\xFF"};
    for (const std::string& name : names) {
        CAPTURE(name);
        auto file = host_archive_open_file(plain, name, true);
        const bool is_taken = file && host_file_write_at(*file, 0, base::bytes_of("2"));
        CHECK(write(name, "2") == is_taken);
    }
    CHECK(host_archive_open_file(folder, "protected", false));
    CHECK_FALSE(base::path_exists(home / "save.names"));
    REQUIRE(keeper.commit());
    wait_for_disk();
}

TEST_CASE_FIXTURE(Saves, "a save for which there is no room leaves the old one whole") {
    REQUIRE((write("a", "old") && write("b", "old") && keeper.commit()));
    const Contents old = now();
    const auto fill_up = [&] {
        REQUIRE(write("a", "new"));
        CHECK_FALSE(fill_disk("b"));
    };
    fill_up();
    CHECK_FALSE(keeper.commit());
    CHECK(now() == old);

    fill_up();
    let_frames_pass(120);
    CHECK(now() == old);

    // A title that does not look whether it could write.
    fill_up();
    REQUIRE(write("b", "half", 4));
    REQUIRE(host_archive_rename_file(folder, "b", "c"));
    CHECK_FALSE(keeper.commit());
    CHECK(now() == old);
    REQUIRE(host_archive_create_dir(folder, "d"));
    CHECK_FALSE(fill_disk("d/b"));
    REQUIRE(host_archive_rename_dir(folder, "d", "e"));
    CHECK_FALSE(keeper.commit());
    CHECK(now() == old);

    fill_up();
    REQUIRE(write("b", "new, once there was room"));
    CHECK(keeper.commit());
    CHECK(now() != old);
}

TEST_CASE_FIXTURE(Saves, "a backup that is another name of a save's file stays as it is" *
                             doctest::skip(base::on_windows)) {
    REQUIRE((write("a", std::string(100'000, 'o')) && keeper.commit()));
    wait_for_disk();
    files::create_hard_link(save / "a", path / "backup");
    REQUIRE((write("a", "new") && keeper.commit()));
    wait_for_disk();
    CHECK(*base::read_text_file(path / "backup") == std::string(100'000, 'o'));
    CHECK(*base::read_text_file(save / "a") == "new" + std::string(99'997, 'o'));
}

TEST_CASE_FIXTURE(Saves, "a save that cannot go into its folder waits beside it, and the player hears of it" *
                             doctest::skip(base::on_windows)) {
    REQUIRE((host_archive_create_dir(folder, "d") && write("d/a", "old") && keeper.commit()));
    wait_for_disk();
    REQUIRE(write("d/a", "new"));
    put_file(path / "outside/a", "mine");
    files::remove_all(save / "d");
    files::create_directory_symlink(path / "outside", save / "d");
    const LogCapture log;
    REQUIRE(keeper.commit());
    // Somebody tidies up.
    const auto entries = *base::list_folder(home);
    for (const files::path& entry : entries)
        if (entry.extension() == ".journal") files::remove(entry);
    CHECK(eventually([&] { return keeper.take_trouble().has_value(); }));
    CHECK(has_journals(save));
    CHECK(now().at("d/a") == "new");
    CHECK(*base::read_text_file(path / "outside/a") == "mine");

    files::remove(save / "d");
    wait_for_disk();
    CHECK(*base::read_text_file(save / "d/a") == "new");
}
