// Recompiling from the library's buttons, with the computer's real compiler.
#include <fmt/ranges.h>

#include "base/file_lock.h"
#include "core/loader/mods.h"
#include "frontend/library/upkeep.h"
#include "frontend/recompile/title_changes.h"
#include "recompiler/abi/library.h"
#include "recompiler/build.h"
#include "support/clicking.h"
#include "support/fixtures.h"
#include "support/packaged.h"
#include "zig_site.h"

using namespace frontend;

namespace {

// The folders under `mods` bear these numbers as sixteen hexadecimal digits.
constexpr u64 alpha = 0x000400000A1FA000, beta = 0x000400000BE7A000;

/// The library of games.py.
struct Recompiling : Clicking {
    // Lets the script build the games in the temporary folder, then points the app there and
    // scans. The members, `usual_compiler` among them, are set up before this body runs.
    Recompiling() {
        const ScopedVariable kit("PYTHONPATH", base::path_to_text(source_file("tools")));
        const auto made = base::run_process(
            {.program = "python3",
             .args = {"-B", base::path_to_text(source_file("tests/reference/recompile/games.py")),
                      base::path_to_text(title_file(""))},
             .working_dir = folder.path});
        // Anything the script writes to its error stream fails the test, even a mere warning.
        REQUIRE(made->errors == "");
        app.data_dir = folder.path;
        app.settings.games = folder / "games";
        scan();
    }

    // Waits for the check for outdated libraries as well as the scan, because the labels that
    // tests look for depend on both. Call it again after changing mods or libraries on disk.
    void scan() {
        start_library_scan(app);
        wait_until([&] { return !app.library.scan.pending() && !app.library.stale_check.pending(); });
    }

    // An empty queue is not enough, since the last job may still be running or its message not yet
    // given. With no jobs at all it returns at once, so the request has to be made before.
    void wait_for_jobs() {
        wait_until([&] {
            return app.jobs.recompile_queue.empty() &&
                   std::ranges::all_of(app.jobs.recompile_jobs, &RecompileJob::reported);
        });
    }

    // Puts a sample library made for another version in the title's place, then scans so that the
    // app notices it.
    std::filesystem::path install_outdated_library(u64 program_id) {
        const auto path = *contract::library_dir() / contract::library_file_name(program_id);
        put_file(path, *base::read_file(sample_library(8, 3)));
        scan();
        return path;
    }

    // Clears the message while taking it, so a later check sees only what came after. "" means
    // that none was shown.
    std::string take_message() { return std::exchange(app.ui.message, std::nullopt).value_or(""); }

    // Takes CC out of the environment for the whole test, so that the user's own setting has no
    // influence. Tests that need a special compiler set it again in a narrower scope.
    ScopedVariable usual_compiler{"CC", std::nullopt};
};

} // namespace

TEST_CASE_FIXTURE(Recompiling, "the update's modules that the game has count, and the mod's go over them") {
    // Puts the changes into one line, such as "code exheader static.crs=update", where the word
    // after a module is the content of its file. Without code the line starts with a blank.
    const auto changes_with = [&](std::optional<std::filesystem::path> update,
                                  std::optional<std::filesystem::path> data_dir) {
        const auto changes = collect_title_code(folder / "games/alpha.cxi", update, alpha, data_dir);
        if (!changes) return std::string("nothing");
        std::string text =
            fmt::format("{}{}", changes->code ? "code" : "", changes->exheader ? " exheader" : "");
        for (const ChangedModule& module : changes->modules) {
            // Asks for the path in capitals, so the test also fails if a module is found only in
            // its own spelling.
            const auto bytes = replacement_file(*changes, base::ascii_upper(module.path)).value();
            text += fmt::format(" {}={}", module.path, std::string(bytes.begin(), bytes.end()));
        }
        return text;
    };
    const auto update = folder / "games/update.cia";
    CHECK(changes_with(update, {}) == "code exheader static.crs=update b/two.cro=update A/One.CRO=update");
    CHECK(changes_with(update, folder.path) ==
          "code exheader static.crs=update A/One.CRO=update b/two.cro=mod b/three.cro=mod");
    // Without the mod's code patch and without the update, only the mod's modules remain.
    REQUIRE(base::remove_tree(folder / "mods/000400000A1FA000/code.ips"));
    CHECK(changes_with({}, folder.path) == " b/two.cro=mod b/three.cro=mod");
    CHECK(changes_with(folder / "no such update", {}) == "nothing");
}

TEST_CASE_FIXTURE(Recompiling, "a title with an update and a code mod turns native while it is played") {
    click("Recompile");
    // Starts the game without waiting for the job, so that the new code has to be taken up in the
    // running game.
    click("▶ Play");
    wait_until([&] { return app.ui.message.has_value(); });
    CHECK(take_message() == "Alpha is recompiled, and it runs on the new code now.");
    CHECK(log.has("recompiling Alpha with its update or mods, which change the code, static.crs, "));
    CHECK(runs_recompiled_code(system()));
    CHECK_FALSE(log.has("functions changed since"));
    // A key that reaches the game shows that it still runs and reads input after the change of
    // code.
    send(platform::KeyEvent{platform::Key::KeyX, true});
    wait_until([&] { return log.has("buttons 1"); });

    press(platform::Key::Escape);
    click("Back to the library");
    CHECK((shows("recompiled") && shows("Recompile again")));

    // Without the mod the library no longer fits, which shows that it was made with it.
    REQUIRE(base::remove_tree(folder / "mods"));
    scan();
    CHECK((shows("changed, recompile again") && !app.ui.message));
    click("▶ Play");
    CHECK(log.has("functions changed since"));
    wait_until([&] { return app.ui.message.has_value(); });
    CHECK(take_message().ends_with("recompile it again from the library."));
}

TEST_CASE_FIXTURE(Recompiling, "a game that is recompiled again keeps its overrides while they fit") {
    const auto game = folder / "games/beta.cxi", mods = folder / "mods/000400000BE7A000";
    // Overrides the function at the start of the code with one that only calls the original. The
    // text "by hand" serves as a mark to search for in the built library, and the attribute keeps
    // the compiler from dropping it as unused.
    put_file(folder / "mine/start.c",
             fmt::format("#include \"overrides.h\"\n"
                         "__attribute__((used)) const char mark[] = \"by hand\";\n"
                         "RECOMP_OVERRIDE({0}) {{ TAIL_CALL(RECOMP_ORIGINAL({0})); }}\n",
                         fs::open_title_image(game)->exheader.text.address));
    recompiler::RecompileOptions options;
    options.override_folder = folder / "mine";
    const auto library = recompiler::recompile(game, options, [](const auto&) {});
    REQUIRE(library);
    // With their folder gone, the overrides can reach the next build only from what the first one
    // kept.
    REQUIRE(base::remove_tree(folder / "mine"));
    // Recompiles through the app and tells whether the mark is in the library that results.
    const auto keeps_overrides = [&] {
        run_ui_command(app, ui_command::Recompile{{{game, beta}}});
        wait_for_jobs();
        return base::read_text_file(*library)->find("by hand") != std::string::npos;
    };
    CHECK(keeps_overrides());
    CHECK(take_message() == "");

    // Changes the first byte of the code, which belongs to the overridden function, and installs
    // the result as a mod. The override then no longer fits.
    std::vector<u8> code = core::patched_code(*fs::open_title_image(game), {})->bytes;
    code[0] ^= 1;
    put_file(mods / "code.bin", code);
    CHECK_FALSE(keeps_overrides());
    CHECK(take_message().starts_with("The overrides in "));
    REQUIRE(base::remove_tree(mods));
    // The overrides come back, so the build that left them out did not lose them.
    CHECK(keeps_overrides());
}

TEST_CASE_FIXTURE(Recompiling, "an outdated library is found, and replaced") {
    install_outdated_library(beta);
    CHECK(shows("recompiled by an older version"));
    click("Recompile again");
    wait_for_jobs();
    CHECK((shows("recompiled") && !app.ui.message));
    // Scans once more, so that the label comes from the library on disk and not from the finished
    // job.
    scan();
    CHECK(shows("recompiled"));
}

TEST_CASE_FIXTURE(Recompiling, "a request waits its turn, and cancelling or quitting ends the compiler") {
    const auto library = install_outdated_library(alpha), lock = folder / "lock", held = folder / "lock.held";
    // CC takes no blanks in a path.
    std::filesystem::create_symlink(puppet_program(), folder / "puppet");
    const ScopedVariable slow("CC",
                              fmt::format("{0}/puppet slow-cc {0}/lock", base::path_to_text(folder.path)));
    // Only Alpha has an old library, so this is Alpha's button and the next one is Beta's.
    click("Recompile again");
    click("Recompile");
    // The file shows that the compiler is running. Cancelling earlier might end the job before
    // there is a process to stop.
    wait_until([&] { return base::is_file(held); });
    run_ui_command(
        app, ui_command::Recompile{{{folder / "games/alpha.cxi", alpha}, {folder / "games/beta.cxi", beta}}});
    // Alpha is being compiled and Beta waits already, so asking for both again adds nothing.
    CHECK(app.jobs.recompile_queue.size() == 1);
    CHECK(shows("waiting to recompile"));
    CHECK(std::holds_alternative<job::Compiling>(read_job_status(app.jobs.recompile_jobs.at(0))));

    click("Cancel");
    wait_until([&] { return shows("failed, cancelled") && !shows("waiting to recompile"); });
    CHECK_FALSE(app.ui.message);
    // A cancelled build leaves the old library as it was, byte for byte.
    CHECK(*base::read_file(library) == *base::read_file(sample_library(8, 3)));

    // A copy, as the list goes away below and the job's last status is still to be read.
    const RecompileJob second = app.jobs.recompile_jobs.at(1);
    wait_until([&] { return std::holds_alternative<job::Compiling>(read_job_status(second)); });
    // Replacing the jobs stands for quitting while a compiler runs. The lock can be taken
    // afterwards only if that compiler has let go of it.
    app.jobs = {};
    CHECK(std::get<job::Failed>(read_job_status(second)).message == "cancelled");
    CHECK(base::FileLock::try_take(lock)->has_value());
    CHECK_FALSE(contract::library_path(beta));
}

TEST_CASE_FIXTURE(Recompiling, "a failure is added to the message that is shown") {
    // The scan has already listed the game, so its button is there although the file can no longer
    // be loaded.
    REQUIRE(base::write_file(folder / "games/alpha.cxi", "no game any more"));
    click("Recompile");
    app.ui.message = "Earlier";
    wait_for_jobs();
    CHECK(take_message().starts_with("Earlier\n\nRecompiling Alpha failed, could not load "));
}

TEST_CASE_FIXTURE(Recompiling, "a build that fails tells what the compiler complained of") {
    // The compiler itself starts, but every file fails on the missing header.
    const ScopedVariable broken("CC", "gcc -include missing.h");
    click("Recompile");
    wait_for_jobs();
    const std::string message = take_message();
    CHECK(message.starts_with("Recompiling Alpha failed, "));
    CHECK(message.ends_with("missing.h: No such file or directory"));
    CHECK(log.has("the compiler's last words were"));
}

TEST_CASE_FIXTURE(Recompiling, "a compiler is downloaded only when there is none, and the user agrees") {
    ZigSite site;
    const auto ask = [&] {
        click("Recompile");
        wait_for_jobs();
    };
    site.leave_only({});
    // This "compiler" reports success, and builds nothing.
    std::filesystem::create_symlink("/usr/bin/true", site.files / "bin/gcc");
    ask();
    CHECK(take_message() ==
          "Recompiling needs a C compiler: there is no C compiler (gcc), install gcc or clang, or "
          "name it in CC.");
    // With a known release a download becomes possible, but there is no program to fetch it with,
    // so the message changes.
    app.jobs.zig_release = site.release();
    ask();
    CHECK(take_message() == "Recompiling needs a C compiler, gcc or clang, or curl or wget for Morvek to "
                            "download one: there is no C compiler (gcc), install gcc or clang, or "
                            "name it in CC.");

    site.leave_only({"curl", "tar"});
    ask();
    // Declining must leave no trace of a download, and the question comes again with the next
    // request.
    click("Not now");
    CHECK_FALSE(log.has("downloading Zig"));
    ask();
    click("Download it and recompile");
    wait_for_jobs();
    CHECK(log.has(fmt::format("recompiling Alpha with {} cc",
                              base::path_to_text(folder / "morvek/tools/zig-1.2.3/zig.exe"))));
    // Alpha is done, so this click is for Beta. It uses the Zig that is already there, and the log
    // still counts one download.
    ask();
    CHECK(take_message() == "");
    CHECK(log.count("downloading Zig") == 1);
    CHECK((app.library.entries[0].recompiled && app.library.entries[1].recompiled));
}
