// Whole consoles, saved and loaded. tests/program/test_states.py does the same across processes.
#include <doctest/doctest.h>

#include "base/files.h"
#include "core/boot.h"
#include "core/console.h"
#include "core/services/fs/host_archive.h"
#include "core/services/fs/rom_archives.h"
#include "core/state/save_state.h"
#include "support/fake_renderer.h"
#include "support/log_capture.h"
#include "support/packaged.h"
#include "support/sandbox.h"
#include "support/states.h"
#include "support/titles.h"

using namespace core;

namespace {

// The consoles differ in clock and data folder, so whatever a load fails to replace can show up as
// a difference. The folder is declared before them and so outlives them, as members are destroyed
// in reverse order.
struct TwoConsoles {
    std::vector<u8> saved(StateRegions regions = StateRegions::compressed) {
        return *save_state(*here, regions);
    }

    LogCapture log;
    TempFolder folder;
    std::unique_ptr<System> here = boot_title("errands", {.data_dir = folder / "here"});
    std::unique_ptr<System> there = boot_title("errands", {.clock = 1, .data_dir = folder / "there"});
};

// Remembers the last request to start or stop, so a test can see whether a load switched the
// source on.
template <class Source> struct RecordingSource : Source {
    void set_active(bool now) override { active = now; }
    bool active = false;
};
struct Camera : RecordingSource<CameraSource> {
    std::shared_ptr<const CameraFrame> latest_frame() override { return nullptr; }
};
struct Microphone : RecordingSource<MicrophoneSource> {
    // The samples are left as they were handed in, since only the switching matters here.
    void read(f64, std::span<f32>) override {}
};

} // namespace

TEST_CASE_FIXTURE(TwoConsoles,
                  "a title goes on from a state as it would have, wherever the console was before") {
    play_frames(*here, 50);
    // All three kinds of state are taken at frame 50, before the console runs on to give the
    // course that they are measured against.
    const std::vector<u8> file = saved(), raw_file = saved(StateRegions::raw);
    const RawPartsState parts = *capture_raw_parts_state(*here);
    const std::string course = play_frames(*here, 75), memory = memory_digest(*here);
    CHECK(file.size() < 4 << 20);
    // The course covers frames 51 to 125, and this line in it shows that the title printed during
    // the stretch. Without it, two silent runs would pass as equal.
    CHECK(course.find("frame 110: ") != course.npos);

    // First forwards in time, then twice backwards.
    const std::function<base::Result<void>()> loads[] = {[&] { return load_state(*there, file); },
                                                         [&] { return load_state(*there, raw_file); },
                                                         [&] { return load_raw_parts_state(*there, parts); }};
    for (const auto& load : loads) {
        // An empty refusal means that the load worked; otherwise the reason shows in the test's
        // output.
        REQUIRE(refusal(load()) == "");
        CHECK(play_frames(*there, 75) == course);
        CHECK(memory_digest(*there) == memory);
    }
    // The state also has what the title had begun to save.
    const auto diary = [](const System& system) {
        // The file with the highest key is the last of the open ones. If it weren't a host file,
        // std::get would throw and the test would fail.
        const auto& file = std::get<file_source::HostFile>(system.fs.files.rbegin()->second.source);
        std::vector<u8> bytes(host_file_size(file));
        host_file_read_at(file, 0, bytes);
        return bytes;
    };
    // Two empty diaries would be equal as well, so there has to be something in it first.
    CHECK(diary(*there).size() > 0);
    CHECK(diary(*there) == diary(*here));
}

TEST_CASE_FIXTURE(TwoConsoles, "every service comes back whole, and what belongs to the computer follows") {
    play_frames(*here, 10);
    furnish_services(*here);
    // These values are work that the GPU has begun and not finished, which a state has to carry
    // along with the registers. The negative filter values below would show a lost sign.
    here->gpu.fixed_attribute_word_index = 2;
    here->gpu.immediate_vertices = {{{{1, 2, 3, 4}}}, {}};
    here->gpu.pending_jump = {8, 16};
    here->dsp.voices[5].simple_filter.a1 = -7;
    here->dsp.voices[5].biquad_filter.a = {8, -9};
    here->screens.force_black = true;
    here->diagnostics.fatal_errors = {"one", "two"};
    // Of the cheats, the state's bytes matter only for enhancements. This one is unknown to the
    // other console and must not be added there by the load.
    here->cheats.push_back({.name = "gone", .saved_bytes = {{1, {}}}, .is_enhancement = true});
    here->cheats.push_back({.name = "own", .saved_bytes = {{2, {}}}});

    there->fs.user_dir = here->fs.user_dir;
    there->cheats = {{.name = "wide", .is_enhancement = true},
                     {.name = "other", .saved_bytes = {{3, {}}}, .is_enhancement = true},
                     {.name = "own", .saved_bytes = {{4, {}}}}};
    there->diagnostics.undefined_instructions[0x100000] = 1;
    tell_player(there->diagnostics, "Shown before.");
    // Taking the message marks it as shown. The next one is left waiting, so the load meets one
    // message of each kind.
    CHECK(take_player_messages(*there).size() == 1);
    tell_player(there->diagnostics, "Not shown yet.");
    // Both consoles are in the same network, which goes on.
    there->uds = here->uds;
    there->dlp = here->dlp;
    there->uds.spectators.emplace_back();
    // The new sources start inactive, so they can only be active later if the load switched them
    // on.
    replace_camera_source(*there, std::make_unique<Camera>());
    replace_microphone_source(*there, std::make_unique<Microphone>());
    REQUIRE(refusal(load_state(*there, saved())) == "");

    // The enhancement that both have takes its saved bytes from the state. The one missing from
    // the state loses its bytes, as they don't belong to the loaded memory. The player's own cheat
    // keeps {4}, not the {2} of the other console.
    CHECK(there->cheats[0].saved_bytes == SavedBytes{{300, {1, 2}}});
    CHECK(there->cheats[1].saved_bytes.empty());
    CHECK(there->cheats[2].saved_bytes == SavedBytes{{4, {}}});
    CHECK(there->diagnostics.undefined_instructions.empty());
    // The text is told again, but only the waiting one comes out: what the player has seen is
    // remembered across the load.
    tell_player(there->diagnostics, "Shown before.");
    CHECK(take_player_messages(*there) == std::vector<std::string>{"Not shown yet."});
    CHECK(there->uds.spectators.empty());
    CHECK(there->dsp.voices[5].simple_filter.a1 == -7);
    CHECK(there->dsp.voices[5].biquad_filter.a == std::array{8, -9});
    CHECK(static_cast<Camera&>(*there->sources.camera).active);
    CHECK(static_cast<Microphone&>(*there->sources.microphone).active);
    // The cheats after the first were not carried over, so they have to go before the whole states
    // are compared.
    here->cheats.resize(1);
    CHECK(*capture_machine_state(*there) == *capture_machine_state(*here));
}

TEST_CASE("a keyboard that waited when the state was saved takes its answer afterwards") {
    const auto system = boot_title("services"), other = boot_title("services");
    // The button is down in odd frames and up in even ones, so the title sees up to 15 separate
    // presses. The loop stops as soon as the keyboard is open.
    for (u32 frame = 0; frame < 30 && !keyboard_request(*system); ++frame) {
        set_input(*system, {.buttons = frame % 2 * button::start});
        run_frame(*system);
    }
    // This is a reference, so the changes below go into the session that is saved. If no keyboard
    // came within 30 frames, value() throws.
    KeyboardSession& number_pad = system->apt.keyboard.value();
    number_pad.config[0] = 2;
    number_pad.request.keys = u"0123456789";
    // The other console hasn't run a frame, so its keyboard and the title that waits for it come
    // from the state alone.
    REQUIRE(refusal(load_state(*other, *save_state(*system, StateRegions::compressed))) == "");
    REQUIRE(keyboard_request(*other));
    CHECK(*keyboard_request(*other) == number_pad.request);
    keyboard_applet_answer(*other, "Kim", 1);
    CHECK(run_frames(*other, 5) == StepOutcome::exited);
    CHECK(printed_text(*other).ends_with("keyboard: result 2, 3 letters: Kim\n"));
}

TEST_CASE_FIXTURE(TwoConsoles, "services find their objects again, whatever handles the title has closed") {
    play_frames(*here, 5);
    // The lock is given to the service directly, and no handle of the title's is made for it here,
    // so the load has to find it through the service.
    here->apt.lock = here->kernel.create_service_object(Mutex{"lock"});
    REQUIRE(refusal(load_raw_parts_state(*there, *capture_raw_parts_state(*here))) == "");
    // The two consoles have separate kernels. The values can be equal because they name a place
    // among the objects and don't point into one console.
    CHECK(there->apt.lock == here->apt.lock);
    CHECK(there->hid.shared_memory == here->hid.shared_memory);
    // The count has to come out exact: one too few would free the object while it is in use, one
    // too many would keep it for good.
    CHECK(there->kernel.objects.references(*there->hid.shared_memory) == 2);
}

TEST_CASE_FIXTURE(TwoConsoles,
                  "what a renderer drew is in the state, and what it knew is forgotten at a load") {
    FakeRenderer::install(here->gpu).on_write_back = [](gpu::GpuMemoryView& view, gpu::GuestRange range) {
        // Only a write-back of the whole memory leaves the 77, so finding it later shows that the
        // save asked for everything and did so before it copied the memory.
        if (range.address == 0 && range.size >= UINT32_MAX) view.memory.physical.vram[5] = 77;
    };
    FakeRenderer& renderer = FakeRenderer::install(there->gpu);
    // The read watch and the page watch are set on the same 64 bytes, to see what a load does to
    // each of them.
    add_watch_range(there->memory, memory::WatchSet::reads, memory::vram_virtual_base, 64);
    const u64 watch = there->memory.watch_pages(memory::vram_base, 64);
    const u64 lighting = there->gpu.lighting_luts.generations[3];

    REQUIRE(load_state(*there, saved()));
    // The load asks for no write-back, which would put old drawings over the memory that was just
    // loaded.
    CHECK(renderer.calls == std::vector<std::string>{"forget_guest_memory"});
    CHECK(bus_read8(there->memory, memory::vram_virtual_base + 5) == 77);
    // The page can be read directly again, so the read watch from before the load no longer holds
    // it back.
    CHECK(there->memory.fast_read[memory::vram_virtual_base >> memory::page_bits]);
    // Whoever remembers the old watch value or generation has to see a change, or it would go on
    // using what it made from the old memory.
    CHECK_FALSE(there->memory.pages_unchanged_since(memory::vram_base, 64, watch));
    CHECK(there->gpu.lighting_luts.generations[3] > lighting);
}

TEST_CASE_FIXTURE(TwoConsoles, "a capture fills the buffers that it is handed, where they fit") {
    // The first buffer has the size of its region and is full of ones, the second is far too small
    // with 5 bytes.
    RegionBuffers buffers{std::vector<u8>(here->memory.physical.fcram.size(), 1), std::vector<u8>(5)};
    // The address is noted before the move. Finding it again in the state shows that the buffer
    // was used and not replaced by a new one.
    const u8* const fcram = buffers[0].data();
    const RawPartsState state = *capture_raw_parts_state(*here, std::move(buffers));
    CHECK(state.header.size() == 26);
    CHECK(state.regions[0]->data() == fcram);
    CHECK(std::memcmp(fcram, here->memory.physical.fcram.data(), state.regions[0]->size()) == 0);
    // The buffer that didn't fit gives way to one of the right size, and the capture still works.
    CHECK(state.regions[1]->size() == memory::vram_size);
}

TEST_CASE("a console that waits in loops stays in step with the peer that has its state") {
    const auto here = boot_title("polling"), there = boot_title("polling");
    // One frame is enough to bring the title into its waiting. The state has to hold how far that
    // has come, or the two would drift apart in the frames that follow.
    run_frame(*here);
    REQUIRE(load_raw_parts_state(*there, *capture_raw_parts_state(*here)));
    CHECK(play_frames(*there, 5) == play_frames(*here, 5));
}

TEST_CASE("an open file finds its image again, and no other in its place") {
    const LogCapture log;
    const TempFolder data;
    put_file(data / fmt::format("mods/{:016X}/romfs/new.txt", packaged_program_id), "new");
    const auto boot = [&](bool update, size_t dlc, bool mod) {
        // The parentheses make this a count and a value: 0 gives no add-on files, 1 gives one.
        BootConfig config{.dlc_files = std::vector(dlc, packaged_file("extras/dlc.cia")),
                          .recompiled = false};
        if (update) config.update_file = packaged_file("extras/update.cia");
        if (mod) config.data_dir = data.path;
        return *boot_console(config, packaged_file("game.cci"));
    };
    const auto carry = [](System& from, OpenFile file, System& to) {
        // The file takes the place of whatever was open under this number. A save that is refused
        // ends the matter, and its reason is returned in place of the load's.
        from.fs.files[1] = std::move(file);
        const auto state = save_state(from, StateRegions::compressed);
        return state ? refusal(load_state(to, *state)) : refusal(state);
    };
    constexpr auto no_image = "the mods, update or dump have changed since, put them back to load the state";
    const OwnedSystem bare = boot(false, 0, false), with_dlc = boot(false, 1, false),
                      full = boot(true, 1, true), other = boot(true, 1, true);

    const auto image_of_file = [](System& system) {
        return std::get<file_source::ImageRange>(system.fs.files[1].source).image;
    };
    const auto dlc_of = [](const System& system) {
        return OpenFile{"dlc:/0", rom_files_named(system.title, "dlc:/0").at(0)};
    };
    const OpenFile dlc = dlc_of(*full);
    CHECK(carry(*full, dlc, *other) == "");
    // The open file has to read from the loading console's own image, not from the one in the
    // console that saved.
    CHECK(image_of_file(*other) == other->title.dlc[0].image);
    // The state names the image by its place in a list, here 2.
    CHECK(std::get<saved_source::ImageRange>(decoded_state(*full).open_files[0].source).image == 2);
    // Without the update, the add-on content's image has another position in the list.
    CHECK(carry(*full, dlc, *with_dlc) == "");
    CHECK(image_of_file(*with_dlc) == with_dlc->title.dlc[0].image);
    CHECK(carry(*with_dlc, dlc_of(*with_dlc), *other) == "");
    CHECK(carry(*full, dlc, *bare) == no_image);
    // This refusal comes from the save: the file reads from the full console's image, which the
    // bare one doesn't have.
    CHECK(carry(*bare, dlc, *other) == "the open file dlc:/0 reads from no image of the game's");
    OpenFile shorter = dlc;
    // One byte less is enough to find no match, so the range has to fit as well as the image. The
    // original stays whole, since this is a copy.
    --std::get<file_source::ImageRange>(shorter.source).size;
    CHECK(carry(*full, shorter, *other) == no_image);

    const fs::Ncch& game = *full->title.game;
    const OpenFile modded{"romfs:/", file_source::Layered{game.overlay, game.image}};
    // Without the mod there would be no overlay, and the checks below would test a plain file.
    REQUIRE(game.overlay);
    CHECK(carry(*full, modded, *other) == "");
    CHECK(std::get<file_source::Layered>(other->fs.files[1].source).overlay == other->title.game->overlay);
    // The bare console has the game's image but not the mod, and the image alone isn't enough for
    // a file that reads through both.
    CHECK(carry(*full, modded, *bare) == no_image);

    // Files that the operating system leaves in a mod's folder are no part of the mod.
    put_file(data / fmt::format("mods/{:016X}/romfs/.DS_Store", packaged_program_id), "left");
    // The mod's folder is read at a boot, so only a console booted after the file was put there
    // can meet it.
    CHECK(carry(*full, modded, *boot(true, 1, true)) == "");
}

TEST_CASE("a state loads into the edition that it is from, and not into another title with the same id") {
    using namespace std::string_view_literals;
    const LogCapture log;
    const TempFolder folder;
    u32 images = 0;
    const auto boot_with = [&](std::string_view what, std::string_view instead) {
        std::vector<u8> image = packaged_bytes("game.cxi");
        // Only the first match is overwritten, in place, so both texts need the same length. The
        // check stops the test if there is no match, where the copy would have nowhere to write.
        const auto place = std::ranges::search(image, base::bytes_of(what));
        REQUIRE(!place.empty());
        std::ranges::copy(base::bytes_of(instead), place.begin());
        // Windows replaces no file that a console has open.
        const std::filesystem::path file = folder / fmt::format("{}.cxi", ++images);
        put_file(file, image);
        return *boot_console({.recompiled = false}, file);
    };
    // The first console swaps a text for itself and so keeps the image as it is. The names of
    // files are in UTF-16, and the sv suffix keeps the zeros in them, where a plain literal would
    // end at the first.
    const OwnedSystem game = boot_with("data"sv, "data"sv), other_code = boot_with("data"sv, "Data"sv),
                      other_files = boot_with("t\0i\0t\0l"sv, "T\0i\0t\0l"sv);
    const auto load_into = [&](System& system) {
        return refusal(load_raw_parts_state(system, *capture_raw_parts_state(*game)));
    };

    // With no file open from the changed part, the difference doesn't matter. Once one is open, in
    // the next line, the same console has to refuse.
    CHECK(load_into(*other_files) == "");
    game->fs.files[1] = {"romfs:/", rom_files_named(game->title, "romfs:/").at(0)};
    // The game still takes its own state, so the refusal after this is due to the other image and
    // not to the open file.
    CHECK(load_into(*game) == "");
    CHECK(load_into(*other_files) ==
          "the mods, update or dump have changed since, put them back to load the state");
    CHECK(load_into(*other_code) ==
          "it was saved from another game with the same id, or another version of this one");
}
