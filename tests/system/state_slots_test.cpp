// States as the front end moves them: in the player's slots, and to and from a peer.
#include <doctest/doctest.h>

#include "base/environment.h"
#include "base/files.h"
#include "core/state/save_state.h"
#include "frontend/apply_settings.h"
#include "frontend/boot/boot.h"
#include "frontend/input/keys.h"
#include "frontend/states/slots.h"
#include "support/packaged.h"
#include "support/playing.h"
#include "support/states.h"
#include "support/titles.h"

using namespace core;
using namespace frontend;
using namespace std::chrono_literals;
using platform::Key;

namespace {

struct Slots : Playing {
    // The data folder has to be set before the boot. The three frames give the saved states a
    // frame count that later checks can recognize.
    Slots() {
        app.data_dir = folder / "data";
        app.ui.state_slot = 3;
        boot("marks");
        run_frames(3);
        path = folder / fmt::format("data/states/{:016X}/3.state", system().kernel.program_id);
    }

    /// Gives what the player is told; a lasting message begins with "!".
    std::string press(Key key) {
        // Both texts are taken out as they are read, so a press never reports what an earlier one
        // left behind.
        on_key_event(app, {.key = key, .pressed = true});
        const auto toast = std::exchange(app.ui.notice, {});
        const auto message = std::exchange(app.ui.message, {});
        return (toast ? toast->text : "") + (message ? "!" + *message : "");
    }

    std::filesystem::path path;
};

/// One end of a line between two front ends.
struct LoopBack : AppHooks {
    // The app owns the hooks, and the reference is good only until they are replaced or the app is
    // gone.
    static LoopBack& install(App& app) {
        app.hooks = std::make_unique<LoopBack>();
        return static_cast<LoopBack&>(*app.hooks);
    }

    // This and the other requests are emptied as they are read, so each is answered once and not
    // again in the next frame.
    bool should_capture_state() override { return std::exchange(wants_state, false); }
    std::optional<RegionBuffers> capture_request() override { return std::exchange(buffers, {}); }
    // When this declines, the slot keeps its state and the front end sends the state as bytes
    // instead.
    bool offer_raw_state(std::optional<RawPartsState>& slot) override {
        if (takes_raw) peer->raw = std::exchange(slot, {});
        return takes_raw;
    }
    void send_state_bytes(std::vector<u8> sent) override { peer->file = std::move(sent); }
    std::optional<RawPartsState> take_raw_state() override { return std::exchange(raw, {}); }
    std::optional<std::vector<u8>> take_state_bytes() override { return std::exchange(file, {}); }
    void state_load_failed() override { ++failures; }
    // This stops the player's own F8. States that come from the peer are still loaded.
    bool blocks_state_load() override { return true; }
    void on_audio(std::span<const StereoSample> samples) override {
        sound.insert(sound.end(), samples.begin(), samples.end());
    }

    // Without another end the line leads back to itself, so a test with one console can see what
    // it sent.
    LoopBack* peer = this;
    bool wants_state = false, takes_raw = true;
    std::optional<RegionBuffers> buffers;
    std::optional<RawPartsState> raw;
    std::optional<std::vector<u8>> file;
    u32 failures = 0;
    std::vector<StereoSample> sound;
};

} // namespace

TEST_CASE_FIXTURE(Slots, "F5 saves into the selected slot, and F8 goes back there") {
    CHECK(press(Key::F8) == "!Slot 3 has no state saved.");
    now += 1s;
    CHECK(press(Key::F5) == "Saved to slot 3");
    // The pacing starts again from the present, so the second that has passed is not made up for
    // with extra frames.
    CHECK(app.pacing.frame_clock == now);
    // The state is written to a file beside the slot first, and nothing of that may remain after a
    // save that worked.
    CHECK(*base::list_folder(path.parent_path()) == std::vector{path});
    CHECK(base::read_text_file(path)->starts_with("MORVEKST"));
    // Setting the file's time back stands in for waiting. Rounding to minutes absorbs the moments
    // between this line and the next.
    std::filesystem::last_write_time(path, std::chrono::file_clock::now() - 90min);
    CHECK(std::chrono::round<std::chrono::minutes>(state_slot_age(app).value()) == 90min);

    app.audio.emplace();
    audio_push_samples(*app.audio, std::vector<StereoSample>(5000));
    // The console is at frame 5 now, so a count of 3 after F8 can only come from the state. The
    // queued sound, the open menu and the corner text are all there to be cleared by the load.
    run_frames(2);
    app.ui.menu_open = true;
    app.hook_display.corner_text = "old";
    now += 1s;
    CHECK(press(Key::F8) == "Loaded slot 3");
    CHECK(system().clocks.frame_count == 3);
    CHECK(app.pacing.frame_clock == now);
    CHECK_FALSE(app.ui.menu_open);
    CHECK_FALSE(app.hook_display.corner_text);
    CHECK(app.audio->queue->with([](AudioQueue& queue) { return queue.size(); }) == 0);

    LoopBack::install(app);
    run_frames(1);
    // The text has no "!" in front, so it is a passing notice. The frame count stays at 4, which
    // shows that nothing was loaded.
    CHECK(press(Key::F8) == "Chargement d'état bloqué pendant un match/événement Coop !");
    CHECK(system().clocks.frame_count == 4);
    app.data_dir.reset();
    CHECK(press(Key::F5) == "");
}

TEST_CASE_FIXTURE(Slots, "two titles with the same id keep their states apart") {
    // This is a copy, since the game that holds the path is replaced further down.
    const auto marks = app.game->path;
    std::vector<u8> image = *base::read_file(title_file("hello.cxi"));
    // The program id is at 0x118 in the image's header. With this one replaced, hello.cxi asks for
    // the same states folder and slot as the first title.
    base::store(&image[0x118], system().kernel.program_id);
    put_file(folder / "namesake.cxi", image);

    CHECK(press(Key::F5) == "Saved to slot 3");
    const auto state = base::read_file(path);
    REQUIRE(start_game(app, folder / "namesake.cxi"));
    CHECK(press(Key::F8).find("another game with the same id") != std::string::npos);
    CHECK(press(Key::F5) == "Saved to slot 3");
    CHECK(press(Key::F8) == "Loaded slot 3");
    CHECK(press(Key::F5) == "Saved to slot 3");
    // The second title has saved twice, but there is one file for each title. The first title's
    // file is unchanged byte for byte.
    CHECK(base::list_folder(path.parent_path())->size() == 2);
    CHECK(*base::read_file(path) == *state);

    REQUIRE(start_game(app, marks));
    CHECK(press(Key::F8) == "Loaded slot 3");
}

TEST_CASE_FIXTURE(Slots, "the 3D slider stays where the settings have it when a slot is loaded") {
    press(Key::F5);
    // The state was saved before this change, so a load that took the slider from the state would
    // undo the setting.
    app.settings.stereo = display::Stereo::anaglyph;
    apply_settings(app);
    CHECK(press(Key::F8) == "Loaded slot 3");
    // The title reads the slider as a float at this address, hence the cast from the word's bits.
    CHECK(std::bit_cast<f32>(bus_read32(guest_memory(system()), 0x1FF81080)) == 0.5f);
}

TEST_CASE_FIXTURE(Slots, "a save that fails leaves the old slot whole, and a load that fails the title") {
    const auto fresh = std::filesystem::path(path) += ".new";
    // The file begins as a state does, so it gets past the first look and fails for its length.
    put_file(path, "MORVEKST, but no more");
    CHECK(press(Key::F8) == "!The state could not be loaded, the state ends early.");

    // A folder with the name of the new file keeps the save from opening it, before the old slot
    // is touched.
    REQUIRE(base::create_folders(fresh));
    CHECK(press(Key::F5).starts_with("!The state could not be saved, "));
    REQUIRE(base::remove_tree(fresh));
    if (!base::on_windows) {
        // Here the file opens, but each write to /dev/full fails as on a full disk. The link has
        // to be cleared away afterwards, and the slot still has its old text.
        std::filesystem::create_symlink("/dev/full", fresh);
        run_frames(1);
        CHECK(press(Key::F5) == "!The state could not be saved, No space left on device");
        CHECK(*base::list_folder(path.parent_path()) == std::vector{path});
    }
    CHECK(*base::read_text_file(path) == "MORVEKST, but no more");

    REQUIRE(base::remove_tree(path));
    // A folder that isn't empty can't be replaced by a file, so the last step of the save fails.
    // The finished state stays in the new file and isn't lost.
    put_file(path / "in the way", "");
    run_frames(1);
    CHECK(press(Key::F5).starts_with("!The state could not be saved, "));
    CHECK(base::is_file(fresh));
    CHECK(press(Key::F8).starts_with("!The state could not be read, "));
}

TEST_CASE("two consoles whose hooks are joined run in step after a state has passed") {
    Playing host, guest;
    for (Playing* each : {&host, &guest}) {
        each->app.data_dir = each->folder / "data";
        each->boot("errands");
    }
    LoopBack &sender = LoopBack::install(host.app), &receiver = LoopBack::install(guest.app);
    sender.peer = &receiver;

    // The first round passes the state in raw parts, the second as file bytes. By then the guest
    // has a past of its own and is 20 frames behind the host, so the load also has to replace a
    // running console.
    for (const bool raw : {true, false}) {
        const u32 frames = raw ? 300 : 20;
        host.run_frames(frames - 1);
        sender.wants_state = true;
        sender.takes_raw = raw;
        sender.buffers.emplace();
        // The request is made before the last frame of the stretch, so the state is from its end,
        // at frame 300 in the first round.
        host.run_frames(1);
        // The guest hasn't run since, so the state still lies at its end. In the second round this
        // also shows that the raw one was taken.
        CHECK(receiver.raw.has_value() == raw);
        CHECK(receiver.file.has_value() != raw);
        CHECK_FALSE(sender.buffers);

        sender.sound = receiver.sound = {};
        host.run_frames(frames);
        guest.run_frames(frames);
        // Two empty recordings would be equal too. For 300 frames there have to be more than
        // 150,000 samples.
        CHECK(receiver.sound.size() > frames * 500);
        CHECK(receiver.sound == sender.sound);
        CHECK(play_frames(guest.system(), 1) == play_frames(host.system(), 1));
        CHECK(memory_digest(guest.system()) == memory_digest(host.system()));
    }
    CHECK(receiver.failures == 0);
}

TEST_CASE_FIXTURE(Playing, "the hooks hear of a state that could not be loaded or saved") {
    boot("marks");
    LoopBack& line = LoopBack::install(app);
    // Both are present but empty, so neither can be loaded.
    line.raw.emplace();
    line.file.emplace();
    // One state is taken in each frame, so the failures go 1, 2 and then stay at 2. The title runs
    // on through all three frames.
    for (const u32 failures : {1, 2, 2}) {
        run_frames(1);
        CHECK(line.failures == failures);
    }
    CHECK(system().clocks.frame_count == 3);

    // This open file has no image behind it, which makes the save fail.
    system().fs.files[1] = {"stray", file_source::ImageRange{}};
    line.wants_state = true;
    line.takes_raw = false;
    run_frames(1);
    // A save that failed sends no bytes at all, but it does send, so the peer isn't left waiting.
    CHECK(line.file == std::vector<u8>{});

    system().exited = line.wants_state = true;
    // For a title that has exited the request is used up without an answer. The empty one from the
    // frame before has been taken by now as well.
    run_frames(1);
    CHECK_FALSE(line.wants_state);
    CHECK_FALSE(line.file);
}

TEST_CASE_FIXTURE(Playing, "the memory trace lists the words that changed in 60 frames, 128 of each region") {
    const ScopedVariable trace("YRB_COOP_MEM_TRACE", "1");
    // The logs are written to the working folder, so it has to be the temporary one before the
    // title runs.
    const ScopedWorkingFolder working_folder(folder.path);
    boot("marks");
    memory::Memory& memory = system().memory;
    // The pages are mapped before the first 60 frames, so the words are already known as zero when
    // they change. The first address is the title's, the second the physical one.
    memory.map_physical(0x16000000, 0x22000000, 0x1000, memory::permission::read_write, {});
    memory.map_physical(0x01000000, 0x22001000, 0x1000, memory::permission::read_write, {});
    run_frames(60);
    // 200 words change, which is more than the 128 that are listed for a region.
    memory.write_bytes(0x16000010, std::vector<u8>(4 * 200, 0xAB));
    bus_write32(memory, 0x01000000, 1);
    run_frames(60);

    CHECK(*base::read_text_file(folder / "coop_emulation_frames.log") == "frame=60\nframe=120\n");
    const std::string text = *base::read_text_file(folder / "coop_memory_trace.log");
    const auto lines = base::split_lines(text);
    CHECK(lines.at(0) == "frame=120 addr=0x16000010 old=0x00000000 new=0xABABABAB");
    // The last word listed is number 127, at 0x16000010 + 127 * 4 = 0x1600020C. The other region
    // has a limit of its own, so its line follows in spite of the 72 words left out.
    CHECK(lines.at(127).starts_with("frame=120 addr=0x1600020C"));
    CHECK(lines.at(128).starts_with("low "));
    CHECK(lines.back() == "low frame=120 addr=0x01000000 old=0x00000000 new=0x00000001");
}
