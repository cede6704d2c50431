/*
 * Checks the steps that come before playing: reading the command line, settling the console's id
 * and names, choosing a chat identity, and copying old saves into the data directory. Most of
 * these functions also look at the environment, the working directory or the saved settings, so
 * the tests set those up in scoped objects that must outlive the call. The migration tests share
 * OldSaves, which has a `user` folder to copy from and an empty `data` folder to copy to.
 */
#include <doctest/doctest.h>

#include <set>

#include "base/environment.h"
#include "base/files.h"
#include "frontend/chat/identity.h"
#include "frontend/command_line.h"
#include "frontend/settings/store.h"
#include "frontend/start/data_dir.h"
#include "frontend/start/identity.h"
#include "support/log_capture.h"
#include "support/sandbox.h"

using namespace frontend;

namespace {

using Arguments = std::vector<std::string>;

/// A working directory with old saves in it.
struct OldSaves {
    OldSaves() {
        REQUIRE(base::create_folders("user/save/empty"));
        REQUIRE(base::write_file("user/save/slot", "progress"));
        REQUIRE(base::create_folders("data"));
    }

    const TempFolder folder;
    // Needs folder.path, so it comes after folder. Both are ready before the constructor's body
    // runs, which is why the relative paths there land in the sandbox.
    const ScopedWorkingFolder working_folder{folder.path};
    LogCapture log;
};

} // namespace

TEST_CASE("options are taken in order, and a later one replaces an earlier one") {
    // An option that needs a value takes the next argument whatever it looks like: the second
    // --data gets `--mute`, and --recompiled gets `-h` without asking for the usage. The empty
    // argument is a game path too and replaces a.cci.
    const std::pair<Arguments, CommandLine> cases[] = {
        {{}, {}},
        {{"a.cci", "", "--data", "x", "--data", "--mute"}, {.game_path = "", .data = "--mute"}},
        {{"--renderer", "VK", "--rasterizer", "cpu", "--scale", "+3"},
         {.scale = 3, .rasterizer = Rasterizer::software, .renderer = display::BackendKind::Vulkan}},
        {{"--renderer", "null", "--rasterizer", "vulkan", "--recompiled", "-h"},
         {.recompiled_path = "-h",
          .rasterizer = Rasterizer::hardware,
          .renderer = display::BackendKind::Software}},
        {{"--headless", "18446744073709551615", "--test-pattern", "--profile"},
         {.headless = ~u64{0}, .profile = true, .test_pattern = true}},
        {{"--new3ds", "--mute"}, {.new3ds = true, .mute = true}},
        {{"--interpreter", "--scale", "0"}, {.scale = 0, .interpreter = true}},
    };
    for (const auto& [arguments, expected] : cases) {
        INFO(fmt::to_string(fmt::join(arguments, " ")));
        CHECK(*parse_command_line(arguments) == expected);
    }
}

TEST_CASE("the first wrong argument is the one that is named") {
    // Parsing stops at the first fault, so the -h after `-3` is never reached and no usage is
    // shown. 4294967296 is 2^32, one more than a scale can hold. The renderer `{}` must appear as
    // typed and not be treated as a format placeholder.
    const std::pair<Arguments, std::string> cases[] = {
        {{"-", "-x"}, "unknown option '-'"},
        {{"--Mute"}, "unknown option '--Mute'"},
        {{"game.cci", "--data"}, "--data needs a directory"},
        {{"--recompiled"}, "--recompiled needs a path"},
        {{"--rasterizer"}, "--rasterizer needs a value"},
        {{"--headless"}, "--headless needs a frame count"},
        {{"--scale"}, "--scale needs a value"},
        {{"--renderer"}, "--renderer needs a value"},
        {{"--scale", "-3", "-h"}, "'-3' is not a scale"},
        {{"--scale", "4294967296"}, "'4294967296' is not a scale"},
        {{"--scale", ""}, "'' is not a scale"},
        {{"--headless", "+"}, "'+' is not a frame count"},
        {{"--renderer", "{}"}, "unknown renderer '{}'"},
        {{"--rasterizer", "GPU"}, "unknown rasterizer 'GPU'"},
    };
    for (const auto& [arguments, error] : cases) {
        const EarlyExit exit = parse_command_line(arguments).error();
        CHECK(exit.error.value() == error);
        CHECK_FALSE(exit.shows_usage);
    }
}

TEST_CASE("a console gets its id once; the environment changes it for one run only") {
    const TempFolder folder;
    const ScopedVariable appdata("APPDATA", base::path_to_text(folder.path));
    // Stands for one run of the program: the variables last only for this call, while the settings
    // file stays for the next.
    const auto settled = [](const char* unique, const char* nickname) {
        const ScopedVariable id("YRB_UNIQUE_CONSOLE_ID", unique), name("YRB_UDS_NICK", nickname);
        Settings settings = load_settings().settings;
        settle_identity(settings);
        return settings;
    };
    const Settings first = settled("1", " abcdéfghijklmno "), second = settled("1", "x"),
                   saved = load_settings().settings;
    CHECK((first.console_id & second.console_id & saved.console_id & 1) == 1);
    // With the variable set to 1, each run gets an id of its own, and neither is the one that was
    // saved.
    CHECK(std::set{first.console_id, second.console_id, saved.console_id}.size() == 3);
    CHECK(first.nickname == "abcdéfghij");
    CHECK(saved.nickname.empty());
    // Only an exact `1` asks for another id, and a blank name counts as none, so this run ends up
    // with just what is saved.
    CHECK(settled(" 1", "   ") == saved);
}

TEST_CASE("chat names hold only what the relay's lines can carry") {
    // The no-break space inside becomes an underscore like an ordinary one, the outer spaces and
    // the `!` are dropped, and letters of other scripts stay.
    CHECK(choose_chat_identity(" Zoë du\u00A0东京! ", "morvek").nickname == "Zoë_du_东京");
    CHECK(choose_chat_identity("?!★", "morvek").nickname == "Joueur");
    // Sixteen characters are kept.
    CHECK(choose_chat_identity("a-cdefghijklmnopqrst", "morvek").nickname == "a-cdefghijklmnop");
    CHECK(choose_chat_identity("", "docs/morvek.cs").game == "YRB");
    CHECK(choose_chat_identity("", "morvek-CS.exe").game == "CS");

    const ScopedVariable voices("YRB_CS_VOICE_ROOT", "x");
    // A blank variable is passed over for the next one, whose value is then taken as it is, with
    // its leading space.
    const ScopedVariable blank("YRB_CHAT_RELAY", " "), relay("YRB_COOP_RELAY", " host:1");
    const ScopedVariable chat_nick("YRB_CHAT_NICK", "first"), coop_nick("YRB_COOP_NICK", "second");
    const ChatIdentity identity = choose_chat_identity("third", "morvek");
    CHECK(identity.relay == " host:1");
    CHECK(identity.nickname == "first");
    CHECK(identity.game == "CS");

    // A wish is put in upper case, stripped of what doesn't fit and cut to ten characters. One
    // with nothing usable gives YR, although the program's name here would suggest CS.
    for (const auto& [wish, word] : {std::pair{"x y!", "XY"}, {"é", "YR"}, {"abcde-fghijk", "ABCDE-FGHI"}}) {
        const ScopedVariable game("YRB_CHAT_GAME", wish);
        CHECK(choose_chat_identity("", "cs").game == word);
    }
}

TEST_CASE_FIXTURE(OldSaves, "old saves are copied into the data directory once") {
    // What an interrupted copy leaves behind. It has to be cleared away first, or `left over`
    // would end up among the copied saves and the counts below would be off.
    REQUIRE(base::create_folders("data/user.copying/left over"));
    migrate_user_folder("data");
    CHECK(*base::read_text_file("data/user/save/slot") == "progress");
    CHECK(base::is_folder("data/user/save/empty"));
    CHECK(base::list_folder("data")->size() == 1);
    CHECK(base::list_folder("data/user")->size() == 1);
    CHECK(base::is_file("user/save/slot"));

    REQUIRE(base::write_file("data/user/save/slot", "newer"));
    migrate_user_folder("data");
    // An existing data/user is never copied over, so progress made since the first run is kept.
    CHECK(*base::read_text_file("data/user/save/slot") == "newer");
    CHECK(log.messages().size() == 1);
    CHECK(log.has("user, the old ones stay as they were"));
}

TEST_CASE_FIXTURE(OldSaves, "old saves are not copied into themselves") {
    migrate_user_folder("user");
    // This path leads into the old saves only once `..` is resolved, so comparing the text of the
    // paths would miss it. The empty path below makes source and target the same folder.
    migrate_user_folder("data/../user/save");
    migrate_user_folder("");
    CHECK(base::list_folder("user")->size() == 1);
    CHECK(base::list_folder("user/save")->size() == 2);
    CHECK(log.messages().empty());
}

TEST_CASE_FIXTURE(OldSaves, "a copy that fails half-way is tried again" * doctest::skip(base::on_windows)) {
    // A device is neither a file nor a folder, which makes the copy fail.
    std::filesystem::create_symlink("/dev/null", "user/device");
    migrate_user_folder("data");
    CHECK(log.has("could not copy the saves in ./user to data/user, "));
    // A half-filled data/user would be taken for a finished copy by the next run, and the
    // remaining saves would never follow.
    CHECK_FALSE(std::filesystem::exists("data/user"));

    std::filesystem::remove("user/device");
    migrate_user_folder("data");
    CHECK(base::is_file("data/user/save/slot"));
}
