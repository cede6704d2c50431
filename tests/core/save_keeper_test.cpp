// What becomes of a title's save when the program ends at any moment: the tests copy what the disk has then,
// and start anew from the copy.
#include <map>
#include <random>

#include <doctest/doctest.h>

#include "base/bytes.h"
#include "base/files.h"
#include "core/saves/save_keeper.h"
#include "core/saves/write_layer.h"
#include "core/services/fs/host_archive.h"
#include "core/services/fs/host_paths.h"
#include "core/state/begun_save.h"
#include "support/eventually.h"
#include "support/log_capture.h"
#include "support/packaged.h"
#include "support/sandbox.h"

using namespace core;

namespace {

namespace files = std::filesystem;
/// The contents of every entry by its name. The names of folders end in "/".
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

/// The files as the host has them, with those that lie beside the save.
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

    /// Copies what the disk has at one moment, although the keeper's thread goes on writing.
    void copy_disk(const files::path& to) const {
        for (Contents before, after{{"", ""}}; before != after;) {
            before = files_in(home);
            copy_tree(home, to);
            after = files_in(to) == before ? files_in(home) : Contents{{"", ""}};
        }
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
    /// Tries to make a file larger than the disk has room for.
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
            return keeper.save().committed.empty();
        }));
    }
};

/// Makes random changes that a title could make.
class RandomChange {
public:
    explicit RandomChange(u32 seed) : random(seed) {}

    u32 below(u32 end) { return random() % end; }

    /// Gives the result code, or what was read.
    std::string operator()(const HostFolder& save) {
        const auto name = [&] {
            constexpr std::string_view names[] = {"a", "b", "d", "d/a", "d/b", "d/e", "d/e/a", "f/a"};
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
    /// A size of up to three pages, and often a whole number of them.
    u32 size() { return below(4) == 0 ? below(4) << 16 : below(4) == 0 ? below(3 << 16) : below(5000); }

    std::mt19937 random;
};

} // namespace

TEST_CASE_FIXTURE(Saves, "a title cannot tell its save from a plain folder, and that is what it becomes") {
    const HostFolder plain{path / "plain"};
    const files::path written = path / "written";
    WholeSave whole = std::make_shared<SaveLayer>();
    RandomChange change(1), same_change(1), moment(2);
    const LogCapture log;
    for (u32 step = 0; step < 3000; ++step) {
        CAPTURE(step);
        const std::string result = change(folder);
        REQUIRE(result == same_change(plain));
        if (moment.below(16) == 0) let_frames_pass(1);
        if (moment.below(32) == 0) REQUIRE(now() == contents_of(plain));
        if (moment.below(32) != 0 || !keeper.is_saving()) continue;

        REQUIRE(keeper.commit());
        const SaveLayer& layer = *keeper.save().committed.front();
        REQUIRE(write_layer(layer, written));
        REQUIRE(contents_of({written}) == contents_of(plain));
        whole = changed_save(whole, layer);
        REQUIRE(are_same(*whole, **read_whole_save(written)));
    }
    // Drops what has begun since the last commit. On a slow disk, it would count before the wait is over.
    keeper.go_on_with({});
    wait_for_disk();
    CHECK(contents_of({save}) == contents_of({written}));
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

/// A save that was committed, and a copy of the disk from before that.
struct Interrupted : Saves {
    const files::path disk = path / "disk", other_disk = path / "other disk";
    Contents old, whole;
    std::shared_ptr<const SaveLayer> layer;

    Interrupted() {
        const std::string large(200'000, 'o');
        REQUIRE((write("a", large) && write("b", large) && write("c", "old")));
        REQUIRE(host_archive_create_dir(folder, "d"));
        REQUIRE((write("d/a", "old") && write("d/b", "old") && keeper.commit()));
        old = now();
        wait_for_disk();
        copy_disk(disk);

        REQUIRE((write("a", "new", 100'000) && host_archive_delete_file(folder, "b") && write("b", "new")));
        REQUIRE((host_archive_rename_dir(folder, "d", "e") && write("d", "a file now")));
        REQUIRE((fill("f", 100'000) && keeper.commit()));
        whole = now();
        layer = keeper.save().committed.front();
    }

    bool fill(std::string_view name, u64 size) { return host_archive_create_file(folder, name, size).ok(); }

    /// Makes `other_disk` as the program leaves it when it ends while change number `at` goes into the
    /// folder.
    void interrupt(bool has_begun, size_t at = 0) {
        copy_tree(disk, other_disk);
        const files::path place = other_disk / "save";
        JournalFiles journals(place);
        journals.remove();
        REQUIRE(journals.write({.number = 7,
                                .layer = layer,
                                .before = *read_whole_save(place),
                                .used = {"/a", "/b", "/c"},
                                .has_begun = has_begun}));
        if (!has_begun) return;
        SaveLayer made;
        for (const auto& [name, change] : layer->changes) {
            if (at-- == 0) return write_half(files::path(place) += name, change);
            made.changes.emplace(name, change);
            REQUIRE(write_layer(made, place));
        }
    }
    static void write_half(const files::path& place, const SaveChange& change) {
        const auto* const file = std::get_if<save_change::File>(&change);
        if (!file || file->pages.empty() || !base::is_file(place)) return;
        const auto& [index, page] = *file->pages.begin();
        REQUIRE(
            base::write_file_at(place, index * file->page_size, std::span(*page).first(page->size() / 2)));
    }
};

} // namespace

TEST_CASE_FIXTURE(Interrupted, "a start that is interrupted anywhere leaves the save to the next one") {
    interrupt(false);
    CHECK(next_start(other_disk) == whole);
    for (size_t at = 0; at <= layer->changes.size(); ++at) {
        CAPTURE(at);
        interrupt(true, at);
        REQUIRE(next_start(other_disk) == whole);
        CHECK_FALSE(has_journals(other_disk / "save"));
        CHECK(contents_of({other_disk / "save"}) == whole);
    }
}

TEST_CASE_FIXTURE(Interrupted,
                  "of an interrupted save and one that somebody puts there, both are kept whole") {
    const files::path place = other_disk / "save", found = other_disk / "save found 1970-01-01 00.00.00",
                      interrupted = other_disk / "save interrupted 1970-01-01 00.00.00";
    const std::pair<const char*, std::function<void()>> players[] = {
        {"fewer files", [&] { files::remove(place / "c"); }},
        {"another file that was being written", [&] { put_file(place / "a", "own"); }},
        {"nothing where one was being written", [&] { files::remove(place / "a"); }},
        {"only its start", [&] { files::resize_file(place / "a", 10); }},
        {"another file", [&] { put_file(place / "c", "own"); }},
        {"a whole backup", [&] { copy_tree(disk / "backup", place); }},
        {"none", [&] { files::remove_all(place); }},
    };
    put_file(disk / "backup/a", "own");
    for (const auto& [what, put_there] : players) {
        for (const bool has_begun : {false, true}) {
            CAPTURE(what);
            CAPTURE(has_begun);
            interrupt(has_begun, 3);
            put_there();
            const Contents own = contents_of({place});
            const bool is_finished = has_begun && !own.empty();
            const LogCapture log;
            CHECK(next_start(other_disk) == (is_finished ? whole : own));
            CHECK(contents_of({is_finished ? found : interrupted}) == (is_finished ? own : whole));
            CHECK_FALSE(has_journals(place));
        }
    }
}

TEST_CASE_FIXTURE(Interrupted,
                  "a save too large to be compared is not finished where a part of it has gone") {
    const files::path place = other_disk / "save";
    copy_tree(disk, other_disk);
    files::remove(place / "a");
    const Contents own = contents_of({place});
    REQUIRE(JournalFiles(place).write({.number = 7, .layer = layer}));
    const LogCapture log;
    CHECK(next_start(other_disk) == own);
    CHECK(*base::read_text_file(other_disk / "save interrupted 1970-01-01 00.00.00/b") == "new");
}

TEST_CASE_FIXTURE(Saves,
                  "what the title has saved earlier in the evening is its own, though it never reads it") {
    REQUIRE((write("a", "old") && write("b", "old") && keeper.commit()));
    wait_for_disk();
    const TempFolder copy;
    const files::path place = copy / "home/save";
    REQUIRE(eventually([&] {
        REQUIRE((write("b", "new") && keeper.commit()));
        copy_disk(copy / "home");
        return has_journals(place);
    }));
    put_file(place / "a", "backup");
    const LogCapture log;
    CHECK(SaveKeeper(place).take_trouble().has_value());
}

TEST_CASE_FIXTURE(Interrupted, "files that are none of the title's keep no save from being finished") {
    const files::path place = other_disk / "save";
    put_file(disk / "save/settings of a file manager", "old");
    for (const bool has_begun : {false, true}) {
        interrupt(has_begun, 3);
        put_file(place / "settings of a file manager", "new");
        put_file(place / "desktop.ini", "new");
        Contents expected = whole;
        expected["settings of a file manager"] = expected["desktop.ini"] = "new";
        CHECK(next_start(other_disk) == expected);
        CHECK(base::list_folder(other_disk)->size() == 3);
    }
}

TEST_CASE_FIXTURE(Interrupted, "a journal that the disk has lost a part of was never begun, and goes") {
    interrupt(false);
    const files::path file = other_disk / "save.2.journal";
    for (const u64 size : {*base::size_of_file(file) - 1, u64{40}, u64{7}, u64{0}}) {
        interrupt(false);
        REQUIRE(base::set_file_size(file, size));
        CHECK(next_start(other_disk) == old);
        CHECK_FALSE(has_journals(other_disk / "save"));
    }
}

TEST_CASE_FIXTURE(Interrupted,
                  "a save whose disk is away for a start waits for it" * doctest::skip(base::on_windows)) {
    const files::path place = other_disk / "save", stick = path / "stick";
    interrupt(true, 3);
    copy_tree(place, stick);
    files::remove_all(place);
    files::create_directory_symlink(stick, place);
    files::rename(stick, path / "away");
    const LogCapture log;
    {
        SaveKeeper without(place);
        const HostFolder save{place, ArchiveId::save_data, &without};
        CHECK(without.take_trouble().has_value());
        CHECK_FALSE(host_archive_format(save, {}));
        // The title has seen no save, and may take this for its first start. It must not format the save now
        // that the disk is back.
        files::rename(path / "away", stick);
        CHECK_FALSE(host_archive_format(save, {}));
    }
    CHECK(next_start(other_disk) == whole);
}

TEST_CASE("a save that waits is never unreadable after an update") {
    using namespace std::literals;
    const TempFolder home;
    const LogCapture log;
    const auto start = [&](std::string_view journal) {
        put_file(home / "save/old", "o");
        put_file(home / "save.2.journal", std::string(journal));
        return next_start(home.path);
    };
    // The first version of the format has the layer alone. Nobody knows what the folder had before, so a copy
    // of it is kept.
    CHECK(start("SAVEJRNL"
                "\4\0\0\0\0\0\0\0"
                "\0\0\0\0\0\0\0\0"
                "I\346\221\220$\322\204\177"
                "\1\0\0\0\0\0\0\0"
                "\5\0\0\0\0\0\0\0"
                "\2\4/new\2\3\0\1\0\4/old\0\0new"sv) == Contents{{"new", "new"}});
    CHECK(base::is_file(home / "save found 1970-01-01 00.00.00/old"));

    constexpr std::string_view second = "SAVEJRN2"
                                        "\4\0\0\0\0\0\0\0"
                                        "\3\0\0\0\0\0\0\0"
                                        "M\232\341\251\224\353A\316"
                                        "\1\0\0\0\0\0\0\0"
                                        "\0\224\24\263\242\1\0\0"
                                        "\1\2\0\1\4/old\2\1\0\1\0\0o"
                                        "\1\4/old"
                                        "\2\4/new\2\3\0\1\0\4/old\0\0new"sv;
    files::remove_all(home / "save");
    CHECK(start(second) == Contents{{"new", "new"}});

    // A journal of a newer version waits until that version runs again.
    files::remove_all(home / "save");
    std::string third(second);
    third[7] = '3';
    CHECK(start(third) == Contents{{"old", "o"}});
    CHECK(*base::read_text_file(home / "save.2.journal") == third);
}

TEST_CASE_FIXTURE(Interrupted, "a disk that has become read-only has no lock, and still the last save") {
    interrupt(true, 3);
    files::remove(other_disk / "save.lock");
    files::create_directory(other_disk / "save.lock");
    CHECK(next_start(other_disk) == whole);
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
    const SaveLayer begun = keeper.save().begun;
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
    REQUIRE((write("changed", "1") && write("anew", "1") && write("gone", "1") && keeper.commit()));
    REQUIRE(
        (write("changed", "2") && write("half", "half", 2) && host_archive_create_file(folder, "made", 9)));
    REQUIRE((host_archive_delete_file(folder, "gone") && host_archive_delete_file(folder, "anew")));
    REQUIRE(write("anew", "new"));
    constexpr auto saved = [](auto& a, auto& layer) { begun_save(a, layer); };
    const auto begun =
        *base::decode_compact<SaveLayer>(*base::encode_compact(keeper.save().begun, saved), saved);
    keeper.go_on_with({});
    for (const char* name : {"changed", "anew", "gone", "half", "made"})
        REQUIRE(write(name, "as saved later"));
    REQUIRE(keeper.commit());
    const Contents later = now();

    keeper.go_on_with(begun);
    CHECK(now().at("made") == "as saved later");
    CHECK(now().at("changed") == "2s saved later");
    CHECK(now().at("half") == "ashalfed later");
    CHECK(now().at("anew") == "new");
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
    const std::string names[] = {"protected", std::string(300, 'n'), "a:b", "a ", "\xFF"};
    for (const std::string& name : names) {
        CAPTURE(name);
        auto file = host_archive_open_file(plain, name, true);
        const bool is_taken = file && host_file_write_at(*file, 0, base::bytes_of("2"));
        CHECK(write(name, "2") == is_taken);
    }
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

    // This title does not look whether it could write.
    fill_up();
    REQUIRE(write("b", "half", 4));
    REQUIRE(host_archive_rename_file(folder, "b", "c"));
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

TEST_CASE("a save that cannot go into its folder waits beside it, and the player hears of it" *
          doctest::skip(base::on_windows)) {
    const TempFolder home;
    const files::path save = home / "save";
    put_file(home / "outside/a", "mine");
    put_file(save / "b", "");
    files::create_directory_symlink(home / "outside", save / "d");
    auto layer = std::make_shared<SaveLayer>();
    layer->put("/d/a", save_change::File{.size = 7});
    REQUIRE(JournalFiles(save).write({.number = 1, .layer = layer, .before = *read_whole_save(save)}));

    SaveKeeper keeper(save);
    const HostFolder folder{save, ArchiveId::save_data, &keeper};
    const LogCapture log;
    CHECK(eventually([&] { return keeper.take_trouble().has_value(); }));
    CHECK(keeper.save().size_of("/d/a") == 7);
    CHECK(*base::read_text_file(home / "outside/a") == "mine");

    files::remove(save / "d");
    CHECK(eventually([&] { return !has_journals(save); }));
    CHECK(*base::size_of_file(save / "d/a") == 7);
}
