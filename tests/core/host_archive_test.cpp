// Archives as folders of the host: which paths they take, and which result each refusal has.
#include <algorithm>

#include <doctest/doctest.h>

#include "base/files.h"
#include "core/services/fs/host_archive.h"
#include "core/services/fs/host_paths.h"
#include "support/packaged.h"
#include "support/sandbox.h"

using namespace core;

namespace {

using namespace fs_result;
using namespace std::string_view_literals;

constexpr ResultCode no_such_file{0xC8804470}, no_such_directory{0xC8804471}, file_exists{0xC82044B4},
    directory_exists{0xC82044B9}, directory_not_empty{0xC92044F0};

// The folder lies two levels below the temporary one and is not created here, so the tests can see
// what brings it into being.
struct HostArchive : TempFolder {
    const HostFolder folder{path / "savedata" / "000400000077a100"};
};

} // namespace

TEST_CASE_FIXTURE(HostArchive, "a title's path stays in its archive") {
    // Both kinds of slash separate, and empty parts and single dots fall away.
    CHECK(host_archive_resolve(folder.path, "/a//b\\./c")->path == folder.path / "a" / "b" / "c");
    CHECK(host_archive_resolve(folder.path, "")->path == folder.path);
    // A parent step is refused even where the path would stay inside, as in the first name. The
    // view literals keep the NUL in the last name, which a plain C string would lose.
    for (const auto name : {"a/../b"sv, "..\\x"sv, "..\0"sv})
        CHECK(code_of(host_archive_resolve(folder.path, name)) == invalid_path);

    // Names that Windows reserves or alters: devices with any extension or case, streams, trailing
    // dots and spaces, wildcards. The name check applies these rules on every host when asked to,
    // whereas creating a file refuses them on Windows alone.
    for (const char* name : {"c:", "a:stream", "CON", "nul.txt", "Aux .x", "com1", "LPT³.a", "conout$", "x.",
                             "x ", ".. ", "...", "a*", "a?", "\"", "<invalid>", "a|b", "a\tb"}) {
        CAPTURE(name);
        CHECK_FALSE(is_plain_host_name(name, true));
        CHECK(code_of(host_archive_create_file(folder, name, 1)) ==
              (base::on_windows ? invalid_path : success));
    }
    // On Windows each creation above was refused, so even the archive's folder must not have been
    // made.
    CHECK(base::path_exists(folder.path) != base::on_windows);
    // Near misses of the reserved names: a device name with more letters, with two digits or none,
    // or standing as the extension. The listing must give each name back unchanged.
    for (const char* name : {"console", "com10", "com", ".hidden", " x", "a.con", "セーブ"}) {
        CHECK(is_plain_host_name(name, true));
        CHECK(host_archive_create_file(folder, name, 1));
        CHECK(std::ranges::count(*host_archive_open_dir(folder, ""), name, &DirectoryEntry::name) == 1);
    }
}

TEST_CASE_FIXTURE(HostArchive, "an archive's folder comes into being with the first thing made in it") {
    CHECK(host_archive_open_dir(folder, "")->empty());
    CHECK(code_of(host_archive_open_dir(folder, "sub")) == no_such_directory);
    // A missing file and a missing folder on the way to it are told apart by their results.
    CHECK(code_of(host_archive_open_file(folder, "x", false)) == no_such_file);
    CHECK(code_of(host_archive_open_file(folder, "a/x", false)) == no_such_directory);
    // Looking must not create anything: the temporary folder is still empty after these calls.
    CHECK(base::list_folder(path)->empty());

    SUBCASE("a file") {
        CHECK(*base::size_of_file(host_archive_open_file(folder, "x", true)->path) == 0);
    }
    SUBCASE("the root") {
        // The root is reported as existing already, and yet this call makes the archive's folder,
        // as the format info read below shows.
        CHECK(code_of(host_archive_create_dir(folder, "/")) == directory_exists);
    }
    // No format was ever stored, so these are the values assumed for a folder that exists without
    // one.
    CHECK(read_format_info(folder) == FormatInfo{0x40000, 4, 8, true});

    // Thirteen bytes: three little-endian words, 1, 2 and 3, and a flag for which any value but 0,
    // such as 7, counts as true. Twelve bytes are one short, and then nothing is read.
    put_file(format_file_path(folder.path), "\1\0\0\0\2\0\0\0\3\0\0\0\7"sv);
    CHECK(read_format_info(folder) == FormatInfo{1, 2, 3, true});
    put_file(format_file_path(folder.path), "twelve bytes");
    CHECK_FALSE(read_format_info(folder));
}

TEST_CASE_FIXTURE(HostArchive, "each refusal has its own result, and changes nothing") {
    REQUIRE(host_archive_create_dir(folder, "d"));
    REQUIRE(host_archive_create_file(folder, "d/f", 0x10000));
    REQUIRE(host_archive_create_file(folder, "g", 0));
    // The calls run in this order while the array is built, all on the same folder, and are
    // compared afterwards. A refused call that changed something would therefore upset later rows
    // or the checks at the end.
    const std::pair<ResultCode, ResultCode> cases[] = {
        {code_of(host_archive_create_file(folder, "d", 1)), file_exists},
        {code_of(host_archive_create_file(folder, "g/x", 1)), no_such_directory},
        {code_of(host_archive_open_file(folder, "d", true)), unsupported},
        {code_of(host_archive_open_file(folder, "e/x", true)), no_such_directory},
        {code_of(host_archive_open_file(folder, "", true)), host_failure},
        {code_of(host_archive_delete_file(folder, "d")), no_such_file},
        {code_of(host_archive_rename_file(folder, "d", "e")), no_such_file},
        {code_of(host_archive_rename_file(folder, "g", "d/f")), file_exists},
        {code_of(host_archive_rename_file(folder, "g", "e/g")), no_such_directory},
        {code_of(host_archive_create_dir(folder, "g")), directory_exists},
        {code_of(host_archive_create_dir(folder, "e/e")), no_such_directory},
        {code_of(host_archive_delete_dir(folder, "", true)), no_such_directory},
        {code_of(host_archive_delete_dir(folder, "g", true)), no_such_directory},
        {code_of(host_archive_delete_dir(folder, "d", false)), directory_not_empty},
        {code_of(host_archive_rename_dir(folder, "g", "e")), no_such_directory},
        {code_of(host_archive_rename_dir(folder, "d", "g")), directory_exists},
        {code_of(host_archive_rename_dir(folder, "d", "e/d")), host_failure},
        {code_of(host_archive_rename_dir(folder, "d", "../d")), invalid_path},
    };
    for (const auto& each : cases) {
        // Gives the row's index in a failure message, as the results alone would not tell the rows
        // apart.
        CAPTURE(&each - cases);
        CHECK(each.first == each.second);
    }

    REQUIRE(host_archive_rename_dir(folder, "d", "e"));
    // The file made with a size of 0x10000 is full of zeros and has moved along with its folder.
    CHECK(*base::read_file(host_archive_open_file(folder, "e/f", true)->path) == std::vector<u8>(0x10000));
    REQUIRE(host_archive_delete_dir(folder, "e", true));
    CHECK(*base::list_folder(folder.path) == std::vector{folder.path / "g"});
}

TEST_CASE_FIXTURE(HostArchive, "deleting does not follow a link out of the archive") {
    if (base::on_windows) return;
    put_file(*this / "outside/file", "kept");
    REQUIRE(host_archive_create_dir(folder, "d"));
    std::filesystem::create_directory_symlink(*this / "outside", folder.path / "d" / "link");
    // A link is listed as something other than a folder, so clearing the archive removes the link
    // itself and does not descend into what it points to.
    CHECK_FALSE(host_archive_open_dir(folder, "d")->at(0).is_directory);
    CHECK(host_archive_format(folder, {}));
    CHECK(base::is_file(*this / "outside/file"));
}

TEST_CASE_FIXTURE(HostArchive, "no link leads out of an archive, and a whole archive may be one" *
                                   doctest::skip(base::on_windows)) {
    using std::filesystem::create_symlink;
    put_file(*this / "outside/keys", "secret");
    put_file(*this / "user/sdmc/music/song", "song");
    const HostFolder card{*this / "user/sdmc", ArchiveId::sd_card};
    // Relative targets count from the folder that holds the link. "songs" stays inside the card,
    // while "far" leads out in two steps, through "up".
    create_symlink(*this / "outside/keys", card.path / "Keys");
    create_symlink("../../outside", card.path / "up");
    create_symlink("../../outside/new", card.path / "dangling");
    create_symlink("music", card.path / "songs");
    create_symlink("../up", card.path / "music/far");

    // The names reach the outside through a link to a file, a link to a folder, a link without a
    // target and a chain of links. Some differ in case from what is on the host: they must still
    // find the link and be refused, not make a new file beside it.
    for (const char* name : {"Keys", "keys", "up/keys", "UP/new", "dangling", "songs/far/keys"}) {
        CAPTURE(name);
        CHECK(code_of(host_archive_open_file(card, name, true)) == invalid_path);
        CHECK(code_of(host_archive_create_file(card, name, 1)) == invalid_path);
        CHECK(code_of(host_archive_delete_file(card, name)) == invalid_path);
        CHECK(code_of(host_archive_rename_file(card, "music/song", name)) == invalid_path);
        CHECK(code_of(host_archive_create_dir(card, name)) == invalid_path);
    }
    CHECK(code_of(host_archive_open_dir(card, "up")) == invalid_path);
    CHECK_FALSE(rebase_host_path("/old/user/sdmc/up/keys", *this / "user", 0xCD));
    // Creating through the links must not have added anything outside.
    CHECK(*base::list_folder(*this / "outside") == std::vector{*this / "outside/keys"});
    CHECK(host_archive_open_file(card, "songs/song", false));

    // Here the link is the archive's own root, which the user may place anywhere; only links below
    // the root are held to it.
    create_symlink("user/sdmc", *this / "linked");
    CHECK(host_archive_open_file({*this / "linked", ArchiveId::sd_card}, "Songs/song", false));
}

TEST_CASE("a saved path finds its place in this computer's user folder") {
    const std::filesystem::path user = "/new/user";
    // In savedata the saved id gives way to the title's own, 0xCD. Ids in system-save and extdata
    // are kept but written with sixteen digits, so "2a" becomes 000000000000002A. Folder names
    // match in any case and with either slash, and a parent step in the tail is dropped instead of
    // followed.
    const std::pair<const char*, const char*> cases[] = {
        {"/old/data/user/savedata/000400000077A100", "savedata/00000000000000CD"},
        {"/new/user/savedata/1/other", "savedata/00000000000000CD/other"},
        {"C:\\sdmc\\USER\\nand\\system-save\\2a", "nand/system-save/000000000000002A"},
        {"/x/user/other/extdata/shared/7/y", "extdata/shared/0000000000000007/y"},
        {"/old/sdmc/a/../b", "sdmc/a/b"},
        {"/new/user/anything/x", nullptr},
        {"/new/user/savedata", nullptr},
        {"/new/user/savedata/00000000000000CD.format", nullptr},
        {"/new/user/extdata/shared", nullptr},
        {"/new/user/../../etc", nullptr},
        {"/new/user/..", nullptr},
        {"/old/savedata/..", nullptr},
        {"/new/username/x", nullptr},
    };
    for (const auto& [saved, tail] : cases) {
        const auto place = rebase_host_path(saved, user, 0xCD);
        // "none" stands for no place on both sides, so that a refusal and a path are compared in
        // the same way.
        CHECK((place ? place->path : "none") == (tail ? user / tail : "none"));
    }
    // The path holds "user" twice; the part after the later one is kept. A relative user folder
    // gives a relative result.
    CHECK(rebase_host_path("/user/kim/data/user/sdmc/a", "user", 0xCD)->path == "user/sdmc/a");
}
