/*
 * Tests the file functions on real files in temporary folders: reading, replacing, copying,
 * mapping and removing, with the failures that they must report. Some tests change a file behind
 * the back of its map, through `cut_short`, and check that reads then give zeros instead of ending
 * the program. The part for Windows uses `Holder` to play another program that keeps a file open
 * or mapped while the functions work on it. Environment variables are replaced for one test where
 * a folder depends on them.
 */
#include <doctest/doctest.h>

#include <set>

#include "base/bytes.h"
#include "base/disk_thread.h"
#include "base/environment.h"
#include "base/file_map.h"
#include "base/files.h"
#include "base/paths.h"
#include "base/process.h"
#include "support/eventually.h"
#include "support/sandbox.h"

#ifdef _WIN32
#include <windows.h>

#include <thread>
#endif

TEST_CASE("files are written, replaced, listed and mapped under any name") {
    const TempFolder folder;
    const auto path = folder / "é 日本.bin";
    // The \r\n has to come back unchanged, so neither writing nor reading may translate line ends.
    REQUIRE(base::write_file(path, "old\r\n"));
    CHECK(*base::read_text_file(path) == "old\r\n");
    REQUIRE(base::replace_file(path, base::bytes_of("new")));
    CHECK(base::text_of(base::FileMap::open(path)->bytes()) == "new");

    REQUIRE(base::write_file(folder / "empty", ""));
    // The system refuses to map zero bytes, so an empty file needs its own path to an empty span.
    CHECK(base::FileMap::open(folder / "empty")->bytes().empty());
    // The comparison is with a vector, so the order counts as well: "empty" comes before "é".
    CHECK(*base::list_folder(folder.path) == std::vector{folder / "empty", path});

    CHECK_FALSE(base::read_file(folder / "missing"));
    // Linux lets a folder be opened for reading and fails at the first read, so opening alone does
    // not settle this.
    CHECK_FALSE(base::read_file(folder.path));
    CHECK_FALSE(base::FileMap::open(folder.path));
}

TEST_CASE("a path of more than 260 characters is like any other") {
    const TempFolder folder;
    std::filesystem::path deep = folder.path;
    // Five names of 60 letters with their separators make 305 characters, while each single name
    // stays within what file systems allow.
    for (int i = 0; i < 5; ++i) deep /= std::string(60, 'a');
    REQUIRE(base::create_folders(deep / "d"));
    REQUIRE(base::write_file_durably(deep / "old", base::bytes_of("1")));
    REQUIRE(base::rename_file(deep / "old", deep / "new"));
    REQUIRE(base::replace_file_durably(deep / "new", base::bytes_of("2")));
    REQUIRE(base::copy_dir_recursive(deep, deep.parent_path() / "copy"));
    // The file "old" must be gone under that name, and the empty folder "d" must have been copied
    // too.
    CHECK(*base::list_folder(deep.parent_path() / "copy") ==
          std::vector{deep.parent_path() / "copy/d", deep.parent_path() / "copy/new"});
    CHECK(*base::read_text_file(deep / "new") == "2");
    REQUIRE(base::remove_tree(deep));
    CHECK(base::kind_of_entry(deep) == base::EntryKind::none);
}

TEST_CASE("a folder is copied with what its links lead to, unless that is nowhere or would never end" *
          doctest::skip(base::on_windows)) {
    const TempFolder folder;
    REQUIRE(base::create_folders(folder / "user/save"));
    REQUIRE(base::create_folders(folder / "elsewhere/card"));
    REQUIRE(base::write_file(folder / "elsewhere/card/photo", "1"));
    // Each target is relative to the folder that holds its link. "photo" leads through another
    // link to a real file. "up" leads to the folder being copied, and "all" to one that contains
    // it, so following either would never end; "itself" and "gone" lead to no file.
    for (const auto& [link, target] : {std::pair{"user/sdmc", "../elsewhere/card"},
                                       {"user/save/photo", "../sdmc/photo"},
                                       {"user/save/gone", "../../missing"},
                                       {"user/save/itself", "itself"},
                                       {"user/save/up", ".."},
                                       {"elsewhere/card/all", "../.."}})
        std::filesystem::create_symlink(target, folder / link);

    // The links that are left out must not make the whole copy fail.
    REQUIRE(base::copy_dir_recursive(folder / "user", folder / "copy"));
    std::set<std::string> copies;
    // This iterator does not enter linked folders, so what it finds under "sdmc" really lies in
    // the copy.
    for (const auto& entry : std::filesystem::recursive_directory_iterator(folder / "copy")) {
        CHECK_FALSE(entry.is_symlink());
        copies.insert(base::path_to_text(entry.path().lexically_relative(folder / "copy")));
    }
    CHECK(copies == std::set<std::string>{"save", "save/photo", "sdmc", "sdmc/photo"});
}

namespace {

/// Windows lets nobody cut a mapped file short, but under Wine, Linux does.
bool cut_short(const TempFolder& folder, const std::string& name, u64 size) {
    if (!base::on_windows) return base::set_file_size(folder / name, size).ok();
    // Wine shows the Linux file system as drive Z, so this starts the Linux tool. Where there is
    // no such program, the answer is false and the callers leave out what depends on the cut.
    const auto cut = base::run_process({.program = "Z:\\usr\\bin\\truncate",
                                        .args = {fmt::format("--size={}", size), name},
                                        .working_dir = folder.path});
    // Waits until the new size can be seen from here, whatever the tool's exit code was.
    return cut && eventually([&] { return base::size_of_file(folder / name).value_or(0) == size; });
}

} // namespace

TEST_CASE("a mapped page that its file has lost reads as zeros, and whoever reads it can know") {
    const TempFolder folder;
    REQUIRE(base::write_file(folder / "game", std::string(100'000, 'x')));
    const base::FileMap map = *base::FileMap::open(folder / "game");
    // The result tells whether the read got by without a lost page. The value is checked inside,
    // so a test can expect zeros and a reported loss together.
    const auto reads = [&](size_t offset, u8 expected) {
        return base::survive_shrinking_files([&] { CHECK(map.bytes()[offset] == expected); });
    };
    CHECK(reads(99'999, 'x'));
    CHECK_FALSE(base::take_lost_page());
    // The first 8192 bytes, two pages of 4096, stay. The offsets read below, 50,000 and 90,000,
    // lie far behind them.
    if (!cut_short(folder, "game", 8192)) return;

    // The second round reads the same offsets again: a loss has to be reported each time, not just
    // when the page is first missed.
    for (int again = 0; again < 2; ++again) {
        CHECK_FALSE(reads(50'000, 0));
        CHECK_FALSE(reads(90'000, 0));
        CHECK(base::take_lost_page());
    }
    // Four threads walk through the lost part side by side, in steps of 7 from neighbouring
    // offsets, so they can meet the same missing page at once. They read without
    // `survive_shrinking_files` and must still get zeros.
    std::vector<std::jthread> readers;
    for (size_t first = 0; first < 4; ++first)
        readers.emplace_back([&map, first] {
            for (size_t at = 8192 + first; at < map.bytes().size(); at += 7) REQUIRE(map.bytes()[at] == 0);
        });
    // Destroying a jthread joins it, so the readers are done before the next check.
    readers.clear();
    // The mark was cleared when it was last taken, and what other threads read must not set it for
    // this one.
    CHECK_FALSE(base::take_lost_page());
}

TEST_CASE("a map that is closed gives its addresses back, whatever it has lost") {
    const TempFolder folder;
    REQUIRE(base::write_file(folder / "broken", std::string(100'000, 'x')));
    REQUIRE(base::write_file(folder / "whole", std::string(100'000, 'y')));
    std::optional<base::FileMap> next;
    const bool whole = base::survive_shrinking_files([&] {
        {
            // The inner block closes this map before the next one is opened. The files have the
            // same size, so the system may well hand out the same addresses again.
            const base::FileMap map = *base::FileMap::open(folder / "broken");
            if (cut_short(folder, "broken", 8192)) CHECK(map.bytes()[50'000] == 0);
        }
        next = *base::FileMap::open(folder / "whole");
    });
    // The loss is still reported after the map that suffered it is closed.
    if (!base::on_windows) CHECK_FALSE(whole);
    // Any zeros left over from the first map would show up as missing letters.
    CHECK(std::ranges::count(next->bytes(), 'y') == 100'000);
}

TEST_CASE("a write that fails says so and leaves the old file") {
    const TempFolder folder;
    REQUIRE(base::write_file(folder / "save", "old"));
    // A folder with this name stands in the way of the replacement, which therefore has to fail
    // while "save" keeps its contents.
    REQUIRE(base::create_folders(folder / "save.new"));
    CHECK_FALSE(base::replace_file(folder / "save", base::bytes_of("new")));
    CHECK(*base::read_text_file(folder / "save") == "old");
    // This Linux device can be opened, but each write to it fails as if the disk were full.
    if (!base::on_windows) CHECK_FALSE(base::write_file("/dev/full", "x"));
}

TEST_CASE("a set variable names the user's folder on every system; else only Linux has one") {
    const ScopedVariable data("APPDATA", "given"), cache("LOCALAPPDATA", "");
    // With XDG_CACHE_HOME out of the way, the cache folder on Linux has to be derived from HOME.
    const ScopedVariable home("HOME", "/home/me"), xdg("XDG_CACHE_HOME", std::nullopt);
    // APPDATA counts on Linux too, and a relative value is used as it is.
    CHECK(base::user_data_dir("morvek") == std::filesystem::path("given") / "morvek");
    if (base::on_windows) {
        CHECK_FALSE(base::user_cache_dir("tolvane"));
    } else {
        CHECK(base::user_cache_dir("tolvane") == "/home/me/.cache/tolvane");
    }
}

#ifdef _WIN32

namespace {

/// Keeps a file open, or only mapped, as another program might. `shared` says what that program lets others
/// do with it.
class Holder {
public:
    // `shared` is the share mode of CreateFileW, where 0 refuses any other opening. A mapped file
    // must not be empty, since Windows cannot map one.
    Holder(const std::filesystem::path& path, DWORD shared, bool is_mapped)
        : file(CreateFileW(path.c_str(), GENERIC_READ, shared, nullptr, OPEN_EXISTING, 0, nullptr)) {
        REQUIRE(file != INVALID_HANDLE_VALUE);
        if (!is_mapped) return;
        const HANDLE mapping = CreateFileMappingW(file, nullptr, PAGE_READONLY, 0, 0, nullptr);
        view = MapViewOfFile(mapping, FILE_MAP_READ, 0, 0, 0);
        REQUIRE(view);
        // The view keeps the mapping alive without either handle. Closing both leaves a file that
        // is mapped but not open, and the null in `file` tells the destructor to skip it.
        CloseHandle(mapping);
        CloseHandle(std::exchange(file, nullptr));
    }
    // A copy would close the same handle and unmap the same view a second time.
    Holder(const Holder&) = delete;
    ~Holder() {
        if (file) CloseHandle(file);
        if (view) UnmapViewOfFile(view);
    }

private:
    HANDLE file;
    void* view = nullptr;
};

} // namespace

TEST_CASE("what another program holds for a moment is read, written, replaced, moved and removed") {
    using Path = std::filesystem::path;
    const TempFolder folder;
    // Each entry returns whether its call worked. "remove" also looks for the name, because
    // Windows can keep a removed file's name until the last handle to it is closed.
    const std::pair<const char*, bool (*)(const Path&)> calls[] = {
        {"read", [](const Path& file) { return base::read_text_file(file).value_or("") == "old"; }},
        {"write", [](const Path& file) { return base::write_file(file, "new").ok(); }},
        {"write into",
         [](const Path& file) { return base::write_file_at(file, 1, base::bytes_of("n")).ok(); }},
        {"cut", [](const Path& file) { return base::set_file_size(file, 1).ok(); }},
        {"replace", [](const Path& file) { return base::replace_file(file, base::bytes_of("new")).ok(); }},
        {"move", [](const Path& file) { return base::rename_file(file, Path(file) += ".moved").ok(); }},
        {"remove", [](const Path& file) { return base::remove_tree(file) && !base::path_exists(file); }},
    };
    // From a holder that shares nothing to one that shares everything, each both open and mapped:
    // 4 * 2 * 7 calls make 56 rounds.
    for (const DWORD shared : {0, FILE_SHARE_READ, FILE_SHARE_READ | FILE_SHARE_WRITE,
                               FILE_SHARE_READ | FILE_SHARE_WRITE | FILE_SHARE_DELETE})
        for (const bool is_mapped : {false, true})
            for (const auto& [name, call] : calls) {
                CAPTURE(shared);
                CAPTURE(is_mapped);
                CAPTURE(name);
                // They may still have the file open that was replaced last.
                base::finish_disk_jobs();
                // The previous round may have changed, moved or removed the file, so each one
                // starts with a new file.
                REQUIRE(base::write_file(folder / "save", "old"));
                auto holder = std::make_unique<Holder>(folder / "save", shared, is_mapped);
                // Lets go after 50 ms, while the call below is already trying, so the call has to
                // outlast a refusal. The thread is declared after `holder` and is therefore joined
                // before `holder` is destroyed.
                const std::jthread other_program([&] {
                    std::this_thread::sleep_for(std::chrono::milliseconds(50));
                    holder.reset();
                });
                CHECK(call(folder / "save"));
            }
}

TEST_CASE("nobody waits long for a file that stays held, nor at all for a folder") {
    const TempFolder folder;
    REQUIRE(base::write_file(folder / "held", "old"));
    // Held until the end of the test, so each write to the file has to give up in the end.
    const Holder holder(folder / "held", 0, false);
    const auto start = std::chrono::steady_clock::now();
    // Twenty rounds within five seconds leave 250 ms for one round of three calls. Waiting for the
    // folder as for a held file would use up that time for nothing, since a folder never becomes
    // writable.
    for (int i = 0; i < 20; ++i) {
        CHECK_FALSE(base::write_file(folder / "held", "new"));
        CHECK_FALSE(base::write_file(folder.path, "new"));
        CHECK_FALSE(base::replace_file(folder.path, base::bytes_of("new")));
    }
    CHECK(std::chrono::steady_clock::now() - start < std::chrono::seconds(5));
}

#endif
