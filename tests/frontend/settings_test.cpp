/*
 * Checks how settings are read from text, written back, limited where they are used, and kept on
 * disk. The first half works on strings alone, through deserialize_settings and
 * serialize_settings, with unusual_settings as the sample that has to survive both. The tests on
 * SettingsFolder go through load_settings and save_settings instead, with APPDATA pointing into a
 * temporary folder. Writing is left to disk jobs, so these tests save through the fixture, which
 * waits for the jobs before a check looks at the file. The store remembers what it last saved, so
 * the order of put, save and load within a test matters.
 */
#include <doctest/doctest.h>

#include <random>

#include "base/disk_thread.h"
#include "base/environment.h"
#include "base/files.h"
#include "frontend/settings/document.h"
#include "frontend/settings/store.h"
#include "support/log_capture.h"
#include "support/sandbox.h"

#ifdef _WIN32
#include <share.h>

#include <thread>
#endif

using namespace display;
using namespace frontend;

namespace {

// title_key turns this into 0004000000A6C300, sixteen upper-case digits; tests below spell that
// key out by hand.
constexpr u64 title = 0x0004000000A6C300;

// Holds values that are easy to lose in writing: quotes and backslashes in a path, control
// characters, a float that needs an exponent, a number beyond the signed 64-bit range, keys that
// are empty or contain a dot, and entries with nothing in them.
Settings unusual_settings() {
    Settings settings{.games = base::text_to_path("C:\\Spiele\\\"é\""), .background = "", .volume = 1e-7f};
    settings.nickname = "a\tb\x7F\n";
    settings.console_id = ~u64{0};
    settings.pad.zl = platform::GamepadButton::Unknown;
    settings.enhancements = {{"A", {}}, {"a.b", {"one"}}, {"", {"one", "two"}}};
    settings.per_game = {{title_key(title), {.scale = 3, .layout = Layout::large_top}}, {"no title", {}}};
    return settings;
}

struct SettingsFolder {
    TempFolder folder;
    // Must stay below folder, since members are initialized in the order of declaration and this
    // one reads folder.path.
    ScopedVariable appdata{"APPDATA", base::path_to_text(folder.path)};
    std::filesystem::path file = folder / "morvek/settings.toml", copy = folder / "morvek/settings.toml.bad";
    LogCapture log;

    // Writes past the store, as an editor or another copy of the program would. The folder has to
    // be created first because a new sandbox doesn't have it yet.
    void put(std::string_view text) const {
        REQUIRE(base::create_folders(file.parent_path()));
        REQUIRE(base::write_file(file, text));
    }

    // Without the wait, a check after this call could still see the old file.
    static void save(const Settings& settings) {
        save_settings(settings);
        base::finish_disk_jobs();
    }
};

} // namespace

TEST_CASE("hand-written settings are read forgivingly") {
    // Unknown keys, such as `Language` with a capital, and unusable values for choices such as
    // layout or stereo leave the default and raise no fault. The console_id cases lie around the
    // signed limit: 9223372036854775807 is ~0 >> 1, and 9_223_372_036_854_775_808 is 1 << 63, one
    // more. In the last case a line inside a multi-line string looks like a console_id and must
    // stay text, while the real one below it is taken.
    const std::pair<std::string, Settings> cases[] = {
        {"", {}},
        {"Language = 'german'\nunknown = [1, {a = 2}]\n[keys]\nhome = 3", {}},
        {"layout = 'Top_only'\ncamera = 'nothing'\nlanguage = 3\nstereo = 1979-05-27\nrenderer = 'software'\n"
         "mute = true\n[filter]",
         {.mute = true}},
        {"\xEF\xBB\xBFvolume = 0\r\nscale = 4_294_967_295\r\n", {.scale = 0xFFFFFFFF, .volume = 0}},
        {"games = ''\nlanguage = 'chinese_traditional'", {.games = "", .language = Language{11}}},
        {"keys.a = 'KeyP'\npad = {zr = 'C'}",
         {.keys = {.a = platform::Key::KeyP}, .pad = {.zr = platform::GamepadButton::C}}},
        {"[per_game.abc]\nlayout = 2\nfilter = 'sharp'\nvolume = 'x'",
         {.per_game = {{"abc", {.filter = Filter::sharp}}}}},
        {"console_id = 9223372036854775807", {.console_id = ~u64{0} >> 1}},
        {"mute = true\r\n  'console_id'=+9_223_372_036_854_775_808 # mine\r\n",
         {.mute = true, .console_id = u64{1} << 63}},
        {"\xEF\xBB\xBF"
         "console_id = 0xFFFFFFFFFFFFFFFE",
         {.console_id = ~u64{1}}},
        {"nickname = '''\nconsole_id = 18446744073709551614'''\nconsole_id = 18446744073709551615",
         {.nickname = "console_id = 18446744073709551614", .console_id = ~u64{0}}},
    };
    for (const auto& [text, expected] : cases) {
        INFO(text);
        const SettingsDocument read = deserialize_settings(text);
        CHECK(read.faults.empty());
        CHECK(read.settings == expected);
    }
}

TEST_CASE("a wrong value costs itself alone, and is told with its key and what was expected") {
    // Only a fragment of each message is compared. The numbers sit just outside a range:
    // 4294967296 is 2^32, one too many for scale, and 18446744073709551616 is 2^64, one too many
    // for console_id. 18446744073709551615 is right for console_id but wrong for scale, so the key
    // decides. The last key is nested 200,000 tables deep and has to end in a message like the
    // others.
    const std::pair<std::string, std::string> cases[] = {
        {"\nresolution = 3.0", "line 2: expected an integer from 0 to 4294967295 for `resolution`"},
        {"scale = 4294967296", "`scale`"},
        {"room_port = 70000", "0 to 65535 for `room_port`"},
        {"console_id = -1", "`console_id`"},
        {"console_id = 18446744073709551616", "line 1"},
        {"scale = 18446744073709551615\nconsole_id = 0", "line 1"},
        {"console_id = 18446744073709551615\nmute = 1", "a boolean for `mute`"},
        {"volume = true", "a number for `volume`"},
        {"games = 7", "a string for `games`"},
        {"keys = 'KeyX'", "struct Keys"},
        {"pad = 1", "struct PadButtons"},
        {"per_game.A = false", "struct GameSettings"},
        {"per_game = 2", "a table for `per_game`"},
        {"per_game.A.resolution = '3'", "`per_game.A.resolution`"},
        {"keys.a = 'keyx'", "`keys.a`"},
        {"pad.b = 88", "`pad.b`"},
        {"enhancements.A = 'wide'", "a list of strings for `enhancements.A`"},
        {"enhancements.A = ['wide', 2]", "a string for `enhancements.A`"},
        {"mute = true\nmute = true", "line 2"},
        {"[!", "line 1"},
        {"nickname = Zoé", "line 1"},
        {"é = 1", "line 1"},
        {fmt::format("{} = 1", fmt::join(std::string(200'000, 'a'), ".")), "too many tables"},
    };
    for (const auto& [text, error] : cases) {
        INFO(text);
        const SettingsDocument read = deserialize_settings(text);
        // Stops the case here if there is no fault, as the next line reads the first one.
        REQUIRE(read.faults.size() == 1);
        CHECK_MESSAGE(read.faults[0].message.find(error) != std::string::npos, read.faults[0].message);
    }
}

TEST_CASE("whatever is wrong with a line, the others are read") {
    Settings settings = unusual_settings();
    const std::string text = *serialize_settings(settings);
    // Each pair swaps the volume line for a broken one. The unclosed `[1,` must not swallow the
    // lines below it, a lone \xE9 is not UTF-8, and 18446744073709551615 is refused for volume
    // although the same digits are valid for console_id in this very text.
    const std::pair<std::string, std::string> faults[] = {
        {"volume = 1.0e-07", "volume = loud"}, {"volume = 1.0e-07", "volume = \"loud\""},
        {"volume = 1.0e-07", "<<<<<<< mine"},  {"volume = 1.0e-07", "volume = \xE9"},
        {"volume = 1.0e-07", "volume ="},      {"volume = 1.0e-07", "nothing = 1\nnothing = 2"},
        {"volume = 1.0e-07", "volume = [1,"},  {"volume = 1.0e-07", "volume = 18446744073709551615"},
    };
    // The default, which is what a volume that can't be read falls back to.
    settings.volume = 1;
    for (const auto& [whole, broken] : faults) {
        INFO(broken);
        std::string damaged = text;
        // Relies on the exact spelling `volume = 1.0e-07`. If the writer formatted it differently,
        // find would give npos and replace would throw.
        damaged.replace(damaged.find(whole), whole.size(), broken);
        const SettingsDocument read = deserialize_settings(damaged);
        CHECK(read.faults.size() == 1);
        CHECK(read.settings == settings);
    }

    // Neither the title before nor the general settings get what stands below a broken header.
    const SettingsDocument read =
        deserialize_settings("[per_game.A]\nscale = 3\n[per_game.B\nscale = 4\nmute = true\n");
    CHECK(read.settings == Settings{.per_game = {{"A", {.scale = 3}}}});
}

TEST_CASE("what is written reads back the same") {
    const std::string text = *serialize_settings(unusual_settings());
    CHECK(deserialize_settings(text).settings == unusual_settings());
    CHECK(text.find("\nvolume = 1.0e-07\n") != text.npos);
    // Keys come out sorted with the empty one first, and are quoted only where a bare key can't
    // hold them. The entry without values still gets its header, otherwise it would be gone after
    // loading.
    CHECK(text.ends_with(
        "\n[enhancements]\n\"\" = [\n    \"one\",\n    \"two\",\n]\nA = []\n\"a.b\" = [\"one\"]\n"
        "\n[per_game.0004000000A6C300]\nscale = 3\nlayout = \"large_top\"\n"
        "\n[per_game.\"no title\"]\n"));

    // Goes through the key codes one by one, so a key that is written under a name the reader
    // doesn't know fails here.
    for (int code = 0; code <= static_cast<int>(platform::Key::F35); ++code) {
        const Settings settings{.keys = {.c_right = static_cast<platform::Key>(code)}};
        CHECK(deserialize_settings(*serialize_settings(settings)).settings == settings);
    }
    // Fails when a key is inserted before F35 and shifts the codes. Keys placed after F35 are not
    // reached by the loop above.
    CHECK(static_cast<int>(platform::Key::F35) == 193);
}

TEST_CASE("a damaged file is read as something that can be saved") {
    const std::string whole = *serialize_settings(unusual_settings());
    constexpr std::string_view likely = "\"'[]{}=.,#\n\\_-+09exnaT: ";
    // The fixed seed repeats the same damage in each run, so a failing round can be reproduced.
    std::mt19937 random(7);
    for (int round = 0; round < 3000; ++round) {
        // Every third round cuts the text, the others keep it whole; then round % 4 characters are
        // overwritten. Round 3 is cut and gets three changes, round 5 stays whole and gets one. At
        // least one character is left, so the remainder by text.size() below never divides by
        // zero.
        std::string text = whole.substr(0, round % 3 ? whole.size() : 1 + random() % whole.size());
        for (int changes = round % 4; changes > 0; --changes)
            text[random() % text.size()] = likely[random() % likely.size()];
        const std::string saved = *serialize_settings(deserialize_settings(text).settings);
        const SettingsDocument again = deserialize_settings(saved);
        CHECK(again.faults.empty());
        // Compared as text, because a volume that became nan would not equal itself as a float.
        CHECK(*serialize_settings(again.settings) == saved);
    }
}

TEST_CASE("a title's own settings count for that title alone") {
    Settings settings;
    settings.per_game["0004000000A6C300"] = {.scale = 3, .layout = Layout::side_by_side, .recompiled = false};
    // Keys are matched by exact case: title + 0x100 gives 0004000000A6C400, so this lower-case
    // entry is not found.
    settings.per_game["0004000000a6c400"] = {.scale = 5};
    // An entry without values changes nothing, yet has_game_settings reports it for title + 0x200.
    settings.per_game["0004000000A6C500"] = {};

    Settings expected = settings;
    expected.scale = 3;
    expected.layout = Layout::side_by_side;
    expected.recompiled = false;
    CHECK(effective_game_settings(settings, title) == expected);
    // The last element is an empty optional, which stands for no title at all.
    for (const std::optional<u64> other : {std::optional(title + 0x100), {title + 0x200}, {}})
        CHECK(effective_game_settings(settings, other) == settings);
    CHECK_FALSE(has_game_settings(settings, title + 0x100));
    CHECK(has_game_settings(settings, title + 0x200));
}

TEST_CASE("enhancements are listed in the order in which they were switched on") {
    Settings settings;
    for (const char* name : {"A", "B", "A"}) switch_enhancement(settings, title, name, true);
    // Switching A on again moves it behind B instead of listing it twice.
    CHECK(settings.enhancements.at("0004000000A6C300") == std::vector<std::string>{"B", "A"});
    for (const char* name : {"A", "B"}) switch_enhancement(settings, title, name, false);
    // The emptied list stays in the map; at() would throw if the entry were removed with its last
    // name.
    CHECK(settings.enhancements.at("0004000000A6C300").empty());
}

TEST_CASE("numbers and names are limited where they are used") {
    CHECK(volume_in_force({.volume = 7}) == 1);
    CHECK(volume_in_force({.volume = -1}) == 0);
    CHECK(volume_in_force({.volume = 0.5f, .mute = true}) == 0);
    // nan fails every comparison, so a plain clamp would pass it on. It has to come out as full
    // volume.
    CHECK(volume_in_force(deserialize_settings("volume = nan").settings) == 1);
    CHECK(slider_in_force({.stereo = Stereo::anaglyph, .depth_3d = 250}) == 1);
    CHECK(slider_in_force({.stereo = Stereo::anaglyph}) == 0.5f);
    CHECK(slider_in_force({}) == 0);
    CHECK(player_name({.nickname = " \t"}) == "Player");
    // The spaces go first, then ten characters are kept. They are not counted in bytes: these ten
    // take twelve in UTF-8.
    CHECK(player_name({.nickname = " Éléonore-Aimée "}) == "Éléonore-A");
}

TEST_CASE_FIXTURE(SettingsFolder, "settings are saved and loaded without a word") {
    CHECK(load_settings().settings == Settings{});
    save({});
    save(unusual_settings());
    CHECK(load_settings().settings == unusual_settings());
    CHECK(!load_settings().notice);
    // The settings file alone: neither a temporary file nor a .bad copy is left beside it.
    CHECK(base::list_folder(file.parent_path())->size() == 1);
    CHECK(log.messages().empty());
}

// Saving merges value by value: what changed here since the last save is written over the file,
// and the rest is taken from the file. The volume of 0.5 therefore survives although `here` still
// holds 1e-7. Both sides change the same title's entry, which shows that entries are merged inside
// too, and removals on either side count as changes.
TEST_CASE_FIXTURE(SettingsFolder, "a change is saved over what another copy of the program has saved since") {
    Settings here = unusual_settings();
    save(here);

    Settings there = here;
    there.volume = 0.5f;
    there.keys.a = platform::Key::KeyP;
    there.per_game[title_key(title)].resolution = 2;
    there.per_game["new"].scale = 1;
    there.enhancements.erase("A");
    put(*serialize_settings(there));

    here.mute = true;
    here.keys.b = platform::Key::KeyO;
    here.per_game[title_key(title)].scale = 5;
    here.per_game.erase("no title");
    save(here);

    Settings both = there;
    both.mute = true;
    both.keys.b = platform::Key::KeyO;
    both.per_game[title_key(title)].scale = 5;
    both.per_game.erase("no title");
    CHECK(load_settings().settings == both);

    // Keys missing from an emptied or unreadable file are not taken for removals made elsewhere,
    // so the second save restores everything from `here`.
    for (const std::string_view lost : {"", "mute = 'yes'"}) {
        save(here);
        put(lost);
        save(here);
        CHECK(*base::read_text_file(file) == *serialize_settings(here));
    }
    CHECK(take_settings_notice().value().ends_with("settings.toml.bad."));

    put("mute = 'yes'\nnickname = 'there'");
    here.scale = 6;
    save(here);
    both = here;
    both.nickname = "there";
    // The order matters: taking the notice clears it, so the second take finds none. The extra
    // parentheses are needed because doctest can't take && apart.
    CHECK((load_settings().settings == both && take_settings_notice() && !take_settings_notice()));
}

TEST_CASE_FIXTURE(SettingsFolder, "what cannot be read is told once and kept for good") {
    const std::string_view texts[] = {"scale = 7\nmute = 'yes'", "scale = 7\nnickname = '\xE9'"};
    // += appends without a separator, giving settings.toml.bad-2. A different text gets a name of
    // its own, so the first copy isn't overwritten.
    const std::filesystem::path copies[] = {copy, std::filesystem::path(copy) += "-2"};
    for (size_t i = 0; i < 2; ++i) {
        put(texts[i]);
        const LoadedSettings loaded = load_settings();
        CHECK(loaded.settings == Settings{.scale = 7});
        CHECK(loaded.notice.value().ends_with(base::path_to_text(copies[i].filename()) + "."));
        CHECK(*base::read_text_file(copies[i]) == texts[i]);
        CHECK((load_settings().settings == loaded.settings && !load_settings().notice));
    }
    // The same text needs no second copy.
    put(texts[0]);
    CHECK(load_settings().notice.value().ends_with("settings.toml.bad."));
    base::finish_disk_jobs();
    // The settings file and its two copies.
    CHECK(base::list_folder(file.parent_path())->size() == 3);
    CHECK(log.messages().at(0) ==
          fmt::format("could not read all of {}, line 2: expected a boolean for `mute`, it is kept as {}.bad",
                      base::path_to_text(*settings_path()), base::path_to_text(*settings_path())));
}

TEST_CASE_FIXTURE(SettingsFolder, "when no copy can be kept, the file is left alone") {
    put("mute = 'yes'");
    // A folder with something in it at settings.toml.bad.new keeps the copy from being written.
    // The += changes the fixture's own `copy`, which is not used again here.
    REQUIRE(base::create_folders((copy += ".new") / "in the way"));
    const LoadedSettings loaded = load_settings();
    CHECK(loaded.notice.value().find("settings.toml stays as it is") != std::string::npos);
    save(loaded.settings);
    save({});
    // With no copy kept, this file is the only place where the unreadable text still exists, so
    // neither save may replace it.
    CHECK(*base::read_text_file(file) == "mute = 'yes'");
    CHECK(log.count("could not save the settings") == 1);
}

TEST_CASE_FIXTURE(SettingsFolder, "what could not be saved is tried again at the end") {
    // A folder in the file's place makes the write fail until it is removed. The settings are then
    // not passed again, so the store has to remember them.
    REQUIRE(base::create_folders(file));
    save({.scale = 5});
    CHECK(log.has("could not save the settings"));
    REQUIRE(base::remove_tree(file));
    finish_saving_settings();
    CHECK(load_settings().settings.scale == 5);
}

#ifdef _WIN32
TEST_CASE_FIXTURE(SettingsFolder, "a change waits for another program that has the file open") {
    save({.scale = 5});
    // _SH_DENYRW refuses others both reading and writing. The file is let go after one second, so
    // the save has to keep trying at least that long.
    std::FILE* const held = _wfsopen(file.c_str(), L"rb", _SH_DENYRW);
    REQUIRE(held);
    const std::jthread other_program([&] {
        std::this_thread::sleep_for(std::chrono::seconds(1));
        std::fclose(held);
    });
    save({.scale = 6});
    CHECK(load_settings().settings.scale == 6);
}
#endif

TEST_CASE_FIXTURE(SettingsFolder, "a path that is no text fails the save and keeps the file") {
    put("mute = true");
    using Unit = std::filesystem::path::value_type;
    // A lone UTF-16 surrogate on Windows and a byte that never occurs in UTF-8 elsewhere: neither
    // can be turned into text.
    const auto stray = static_cast<Unit>(base::on_windows ? 0xD800 : 0xFF);
    save({.camera_picture = std::basic_string(1, stray)});
    CHECK(log.has("settings.toml, path contains invalid UTF-8 characters"));
    CHECK(*base::read_text_file(file) == "mute = true");
}

TEST_CASE_FIXTURE(SettingsFolder, "a linked file stays linked" * doctest::skip(base::on_windows)) {
    put("");
    std::filesystem::remove(file);
    // The target is relative to the link's own folder, so it means synced.toml directly in the
    // sandbox.
    std::filesystem::create_symlink("../synced.toml", file);
    // The first save finds nothing behind the link, the second a file.
    for (const u32 scale : {5, 6}) {
        save({.scale = scale});
        // Renaming a new file over the link would pass the content check but leave a plain file
        // here.
        REQUIRE(base::is_link(file));
        CHECK(deserialize_settings(*base::read_text_file(folder / "synced.toml")).settings.scale == scale);
    }
}
