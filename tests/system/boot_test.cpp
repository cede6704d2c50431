/*
 * Boots titles through the front end and checks which console, settings and stage they get, and
 * what the player is told. The fixture owns the app, a clock moved by hand and a temporary folder.
 * Several cases patch or cut an image, write it to that folder, boot it and inspect the system
 * that results; a frame is run first where a title's output is checked. Others stop at the boot
 * configuration or the text of a notice.
 */
#include <doctest/doctest.h>
#include <fmt/ranges.h>

#include "base/files.h"
#include "core/boot.h"
#include "frontend/boot/boot.h"
#include "frontend/boot/config.h"
#include "frontend/boot/notices.h"
#include "recompiler/abi/contract.h"
#include "support/log_capture.h"
#include "support/packaged.h"
#include "support/sandbox.h"

#include "core/system.h"

using namespace core;
using namespace frontend;
using namespace std::chrono_literals;

namespace {

/// An `App` whose clock stands still, and whose general settings differ from the packaged game's own.
struct Booting {
    Booting() {
        // Scale and language are set only for the packaged game, so finding them shows that its
        // own settings were applied, and equality with `app.settings` shows that they were dropped
        // again.
        app.settings.per_game[title_key(packaged_program_id)] = {.scale = 5, .language = Language::korean};
        app.settings.hardware_rasterizer = false;
    }

    // Puts the app in the midst of use, so that a test can see what a boot or a stop clears.
    // `touch_x` and the message are there to survive.
    void hold_everything() {
        app.held.keyboard_pad = {
            .buttons = button::a, .circle = {.up = true}, .touching = true, .touch_x = 7};
        app.held.turbo_key = app.held.tilt_drag = app.held.touch_button = *app.held.blowing = true;
        app.ui.menu_open = app.ui.settings_open = app.chat.chat_open = app.pacing.paused = true;
        app.ui.game_settings_for = GameSettingsTarget{};
        app.ui.message = "earlier";
        app.hook_display.corner_text = app.hook_display.banner_text = "text";
        app.hook_display.frame_shown = true;
    }

    /// A copy of "hello.cxi" with other bytes in its partition's header.
    std::filesystem::path hello_with(size_t offset, std::string_view bytes) const {
        // As many bytes go out as come in, so every later offset in the image stays right.
        auto image = *base::read_text_file(title_file("hello.cxi"));
        put_file(folder / "hello.cxi", image.replace(offset, bytes.size(), bytes));
        return folder / "hello.cxi";
    }

    System& system() { return *app.game.value().system; }

    // Members die in reverse order, so the folder and `now` outlive the app that uses them.
    TempFolder folder;
    Instant now{};
    App app{{}, {}, {.now = [this] { return now; }}};
};

} // namespace

TEST_CASE_FIXTURE(Booting,
                  "a booted title has its own settings, the console that it asks for, and the stage") {
    hold_everything();
    app.dlp_launch = DlpLaunchParameter{1, 2};
    // Moves the clock off its initial value, so the later comparison with `now` can't succeed on
    // an untouched time.
    now += 3s;
    const LogCapture log;
    REQUIRE(start_game(app, packaged_file("game.cci")));

    CHECK(app.game->title == "Line one line two");
    CHECK(app.effective_settings.scale == 5);
    CHECK(system().config.language == 7);
    CHECK(system().config.dlp_launch_parameter == DlpLaunchParameter{1, 2});
    CHECK_FALSE(app.dlp_launch);
    CHECK(system().memory.physical.application_area.page_count * memory::page_size == 80u << 20);
    CHECK(system().kernel.program_id == packaged_program_id);
    CHECK(system().kernel.linear_end == 0x30000000);
    CHECK(system().kernel.threads.at(0).priority == 0x2A);

    CHECK_FALSE((app.ui.menu_open || app.ui.settings_open || app.ui.game_settings_for || app.pacing.paused));
    CHECK_FALSE(
        (app.held.keyboard_pad.buttons || app.held.keyboard_pad.circle.up || app.hook_display.corner_text));
    CHECK(app.ui.message.value() == "earlier");
    CHECK((app.pacing.frame_clock == now && app.game->fps_since == now));

    CHECK(run_frame(system()) == StepOutcome::exited);
    CHECK(log.has("This is the game, data DA7A, bss 0."));

    // Each subcase runs the whole body again with a new fixture, so none sees what another did.
    SUBCASE("and can be reset with its own path") {
        // The path belongs to the game that this call replaces, and has to stay usable until the
        // new one is loaded. The old system had exited, so a false flag means a new one.
        REQUIRE(start_game(app, app.game->path));
        CHECK_FALSE(system().exited);
    }
    SUBCASE("until another boot fails") {
        put_file(folder / "other.cci", "no title");
        CHECK(start_game(app, folder / "other.cci").error().message.starts_with("could not open "));
        CHECK_FALSE(app.game);
        CHECK(app.effective_settings == app.settings);
    }
    SUBCASE("until it is stopped") {
        hold_everything();
        stop_game(app);
        CHECK_FALSE(app.game);
        CHECK(app.effective_settings == app.settings);
        CHECK_FALSE((app.ui.menu_open || app.chat.chat_open || app.hook_display.banner_text ||
                     app.hook_display.frame_shown));
        CHECK_FALSE((app.held.keyboard_pad.touching || app.held.turbo_key || app.held.tilt_drag ||
                     *app.held.blowing));
        CHECK((app.pacing.paused && app.ui.message && app.held.keyboard_pad.touch_x == 7));
        CHECK(app.hook_display.top_image.rgba.size() == 400 * 240 * 4);
    }
}

TEST_CASE_FIXTURE(Booting, "a title in the library takes its name and extras from there") {
    const GameExtras extras{.update = ExtraTitle{packaged_file("extras/update.cia")},
                            .download_play = ExtraTitle{"child.cia"},
                            .dlc = {{packaged_file("extras/dlc.cia")}}};
    app.library.entries = {{packaged_file("game.cxi"), "Listed", 0, extras, "a problem hides the id"}};
    const LogCapture log;
    REQUIRE(start_game(app, packaged_file("game.cxi")));
    CHECK(app.game->title == "Listed");
    // The settings are filed under `packaged_program_id`, so they are found even though the entry
    // doesn't give that id.
    CHECK(app.effective_settings.scale == 5);
    CHECK(system().title.dlc.size() == 1);
    CHECK(system().config.dlp_child_file.value() == "child.cia");
    run_frame(system());
    CHECK(log.has("This is the update"));
}

TEST_CASE_FIXTURE(
    Booting, "the player hears of a file that lacks a part, and of an update or add-on that is left out") {
    const auto messages_of = [](BootConfig config, const std::filesystem::path& game) {
        // The system is a temporary that lasts to the end of this expression, so the messages are
        // copied into a string within it.
        return fmt::to_string(fmt::join(take_player_messages(**boot_console(std::move(config), game)), "\n"));
    };
    // After the game's partition, a card has others, and unused room. A dump may lack both.
    const std::vector<u8> card = packaged_bytes("game.cci");
    const size_t game_end = 0x4000 + packaged_bytes("game.cxi").size();
    // The whole card, a card that ends with the game's partition, and one cut 1,024 bytes inside
    // it. Only the last lacks a part of the game.
    for (const size_t size : {card.size(), game_end, game_end - 0x400}) {
        put_file(folder / "my.cci", std::span(card).first(size));
        const std::string_view start = size < game_end ? "The end of my.cci is missing" : "";
        // The expected text has 28 characters. Where none is expected, any message at all would
        // differ from the empty string.
        CHECK(messages_of({}, folder / "my.cci").substr(0, 28) == start);
    }
    for (const char* title : {"hello.cxi", "files.cxi"}) {
        std::vector<u8> image = *base::read_file(title_file(title));
        image.resize(0x2000);
        put_file(folder / title, image);
        CHECK(boot_console({}, folder / title).error().message.ends_with("copy may not have finished"));
    }

    const auto messages = [&](const char* file, size_t size, auto config) {
        std::vector<u8> bytes = packaged_bytes(file);
        bytes.resize(size);
        put_file(folder / "extra.cia", bytes);
        return messages_of(config(folder / "extra.cia"), packaged_file("game.cci"));
    };
    const auto as_update = [](std::filesystem::path file) {
        return BootConfig{.update_file = std::move(file)};
    };
    const auto as_dlc = [](std::filesystem::path file) { return BootConfig{.dlc_files = {std::move(file)}}; };
    const size_t update = packaged_bytes("extras/update.cia").size(),
                 dlc = packaged_bytes("extras/dlc.cia").size();
    CHECK(messages("extras/update.cia", update, as_update) == "");
    // A file that lacks 100 bytes at the end is still used, with a message; cut to half or to
    // 12,288 bytes, it is left out and the game boots alone.
    CHECK(messages("extras/update.cia", update - 100, as_update)
              .starts_with("The end of extra.cia is missing"));
    for (const size_t size : {update / 2, size_t{0x3000}})
        CHECK(messages("extras/update.cia", size, as_update).starts_with("The game runs without extra.cia"));
    CHECK(messages("extras/dlc.cia", dlc, as_dlc) == "");
    CHECK(messages("extras/dlc.cia", dlc - 100, as_dlc).starts_with("The end of extra.cia is missing"));
    CHECK(messages("extras/update.cia", update, as_dlc).starts_with("The game runs without extra.cia"));
}

TEST_CASE_FIXTURE(Booting, "the partition's header chooses the region and may choose the model") {
    constexpr size_t product_code_end = 0x159, platform = 0x18C;
    // The last letter that isn't a blank decides: "J  " gives Japan despite the blanks, and "PE"
    // gives America because E follows P.
    for (const auto& [code, region] : {std::pair{"J  ", ConsoleRegion::japan},
                                       {"P", ConsoleRegion::europe},
                                       {"PE", ConsoleRegion::america}}) {
        REQUIRE(start_game(app, hello_with(product_code_end, code)));
        CHECK(system().config.region == region);
        CHECK_FALSE(system().config.new3ds);
        stop_game(app);
    }
    REQUIRE(start_game(app, hello_with(platform, "\2")));
    CHECK(system().memory.physical.fcram.size() == 256u << 20);
    CHECK(system().kernel.linear_base == 0x14000000);

    app.args.new3ds = true;
    REQUIRE(start_game(app, title_file("hello.cxi")));
    CHECK(system().config.new3ds);
}

TEST_CASE_FIXTURE(Booting, "the extended header chooses the memory, and more of it on the new model") {
    constexpr size_t memory_modes = 0x40D;
    struct Case {
        bool new_model;
        std::string_view modes;
        u32 number, mebibytes;
    };
    // On the old model the upper half of the second byte is the mode: 0x24 gives 2, which is 96
    // MiB. On the new model the first byte decides: 1 and 3 give mode 6 with 124 MiB, 2 gives mode
    // 7 with 178 MiB. With a 4 the second byte counts again, and 0x54 gives 5, which is 32 MiB.
    for (const auto& [new_model, modes, number, mebibytes] :
         {Case{false, "\1\x24", 2, 96}, Case{true, "\1\x24", 6, 124}, Case{true, "\2\x24", 7, 178},
          Case{true, "\3\x24", 6, 124}, Case{true, "\4\x54", 5, 32}}) {
        app.args.new3ds = new_model;
        REQUIRE(start_game(app, hello_with(memory_modes, modes)));
        CHECK(bus_read32(system().memory, 0x1FF80030) == number);
        CHECK(bus_read32(system().memory, 0x1FF80040) == mebibytes << 20);
        CHECK(region_bytes(system().memory, FcramRegion::application) == mebibytes << 20);
        stop_game(app);
    }
}

TEST_CASE_FIXTURE(
    Booting, "the console is from a region that the title allows and that speaks the player's language") {
    struct Case {
        u8 allowed;
        std::string_view product_code_end;
        Language language;
        ConsoleRegion region;
    };
    constexpr u8 japan = 1, america = 2, europe = 4, korea = 32, all = 127;
    constexpr size_t product_code_end = 0x159, regions_in_icon = 0x2018;
    const size_t icon = base::read_text_file(title_file("hello.cxi"))->find("SMDH");
    // The icon's bits limit the choice, then the language narrows it, and the product code settles
    // what is left. With all regions allowed, an A title goes to Europe for a German speaker but
    // stays in America for an English one. With Japan and America allowed, neither speaks German,
    // so J decides. A Korean title stays Korean for an English speaker, as no other region is
    // allowed.
    for (const auto& [allowed, code, language, region] :
         {Case{europe, "D", Language::english, ConsoleRegion::europe},
          Case{all, "A", Language::german, ConsoleRegion::europe},
          Case{all, "A", Language::english, ConsoleRegion::america},
          Case{all, "P", Language::english, ConsoleRegion::europe},
          Case{all, "A", Language::korean, ConsoleRegion::korea},
          Case{japan | america, "J", Language::german, ConsoleRegion::japan},
          Case{korea, "K", Language::english, ConsoleRegion::korea}}) {
        auto image = *base::read_text_file(title_file("hello.cxi"));
        image.replace(product_code_end, 1, code);
        image[icon + regions_in_icon] = static_cast<char>(allowed);
        put_file(folder / "hello.cxi", image);
        app.settings.language = language;
        REQUIRE(start_game(app, folder / "hello.cxi"));
        CHECK(system().config.region == region);
        stop_game(app);
    }
}

TEST_CASE_FIXTURE(Booting, "a title without a name is called after its file") {
    auto image = *base::read_text_file(title_file("hello.cxi"));
    // The new word is as long as the old, so only the icon's mark is lost, and the title has no
    // name to offer. Just the last extension is cut from the file's name.
    put_file(folder / "my.game.cxi", image.replace(image.find("SMDH"), 4, "none"));
    REQUIRE(start_game(app, folder / "my.game.cxi"));
    CHECK(app.game->title == "my.game");
}

TEST_CASE_FIXTURE(Booting, "the command line has the last word on how a title runs") {
    const contract::LinkedTitle linked{};
    app.linked_title = &linked;
    app.args = {.recompiled_path = "code", .rasterizer = Rasterizer::hardware};
    // A key counts only as plain lower-case hexadecimal, so of these five `a1` alone is kept, as
    // 0xA1.
    app.settings.enhancements = {
        {"+A1", {"plus"}}, {"A1", {"upper"}}, {"a1", {"lower"}}, {"0xB2", {"no"}}, {"", {}}};
    const BootConfig config = boot_config_from_app(app, app.settings);
    CHECK((config.recompiled && config.linked_title == &linked && config.recompiled_path &&
           config.hardware_rasterizer));
    CHECK(config.enhancements == decltype(config.enhancements){{0xA1, {"lower"}}});

    // First the option is on while the setting allows recompiled code, then the option is off and
    // the setting forbids it. Either is enough for the interpreter.
    for (const bool by_option : {true, false}) {
        app.args.interpreter = app.settings.recompiled = by_option;
        const BootConfig interpreted = boot_config_from_app(app, app.settings);
        CHECK_FALSE((interpreted.recompiled || interpreted.linked_title || interpreted.recompiled_path));
    }
}

TEST_CASE_FIXTURE(Booting, "the test pattern starts paused") {
    app.args = {.game_path = "ignored.cci", .test_pattern = true};
    REQUIRE(start_initial_game(app));
    CHECK(app.game->title == "test pattern");
    CHECK(app.pacing.paused);
}

TEST_CASE("two notices are two paragraphs, the one about drawing first") {
    const std::string notice =
        boot_notice({.software_fallback = true, .outdated_code = true}, "Cube").value();
    CHECK(notice.starts_with("The 3D can't be drawn on the GPU"));
    // The blank line is part of the searched text, so this also proves the order and that nothing
    // stands between the two.
    CHECK(notice.find("in Settings, Graphics.\n\nCube was recompiled by an older version") != notice.npos);
}
