// States that are cut, foreign or made to do harm. The last case damages them at random; for a long run, in
// the build with sanitizers: MORVEK_FUZZ_ROUNDS=10000 MORVEK_FUZZ_SEED=2 test_system -tc='damaged states*'
#include <doctest/doctest.h>

#include <random>

#include "base/environment.h"
#include "core/state/records/records.h"
#include "core/state/save_state.h"
#include "core/version.h"
#include "support/log_capture.h"
#include "support/packaged.h"
#include "support/sandbox.h"
#include "support/state_damage.h"
#include "support/states.h"
#include "support/titles.h"

using namespace core;

namespace {

using Bytes = std::vector<u8>;

/// The states come from a console that is further on than the victim. So if any part of a refused state got
/// into the victim, that would show.
struct Victim {
    Victim() {
        // The three consoles share this save, so none of them has to make it.
        put_file(source->fs.user_dir / "savedata" / fmt::format("{:016X}/diary", source->kernel.program_id),
                 "");
        // Puts the source 15 frames ahead before its state is taken.
        play_frames(*source, 15);
        furnish_services(*source);
        good = *capture_raw_parts_state(*source);
        // Eight frames bring the victim and its twin to a point of their own, which is neither the
        // start nor that of the state.
        check_undisturbed(8);
    }

    // Runs after each case. Five more frames bring out damage that shows only in play, and the
    // digests cover the memory.
    ~Victim() {
        check_undisturbed(5);
        CHECK(memory_digest(*victim) == memory_digest(*undisturbed));
    }

    // Moves both consoles on by the same frames, so they stay in step and can be compared again
    // later. What the frames give is compared first, then the state they end in.
    void check_undisturbed(u32 frames) {
        CHECK(play_frames(*victim, frames) == play_frames(*undisturbed, frames));
        CHECK(*capture_machine_state(*victim) == *capture_machine_state(*undisturbed));
    }

    std::unique_ptr<System> boot() { return boot_title("errands", {.data_dir = folder.path}); }

    LogCapture log{base::LogLevel::error};
    // Declared before the consoles, whose `boot` needs its path, and so deleted only after they
    // are gone.
    TempFolder folder;
    std::unique_ptr<System> source = boot(), victim = boot(), undisturbed = boot();
    RawPartsState good;
};

// Works on its own copy. `at` is checked against the size, but `with` has to fit behind it.
Bytes overwritten(Bytes bytes, size_t at, const Bytes& with) {
    std::ranges::copy(with, &bytes.at(at));
    return bytes;
}

// A variable that is unset or holds no number gives `usual`.
u32 setting(const char* variable, u32 usual) {
    return base::parse_integer<u32>(base::environment_variable(variable).value_or("")).value_or(usual);
}

/// Changes encoded machine states. Most of their bytes are tables, so it aims at each record equally often.
class Mutator {
public:
    // The places are those in the undamaged state, from which every round starts, so damage does
    // not add up over the rounds.
    explicit Mutator(System& system) : whole(*capture_machine_state(system)), records(record_places(whole)) {}

    Bytes damaged_state() {
        Bytes bytes = whole;
        // One to three changes, each in a record of its own choosing.
        for (size_t changes = 1 + below(3); changes > 0; --changes) {
            const RecordPlace& record = records[below(records.size())];
            const size_t near = below(std::min<size_t>(record.size, 80)), size_before = bytes.size();
            // Anywhere in the record, or within 80 bytes of its start or its end. In a record of
            // 200 bytes the last kind gives 120 to 199.
            const size_t places[] = {below(record.size), near, record.size - 1 - near};
            change(bytes, record.start + places[below(3)]);
            // A new number may take more or fewer bytes than the old one. The difference is passed
            // on, so that the change is not refused merely for a length that no longer fits.
            mend_length(bytes, record, bytes.size() - size_before);
        }
        return bytes;
    }

    /// Damages the header or the compressed machine state, or cuts off the end.
    Bytes damaged_file(Bytes file) {
        // One file in three is cut short. In the others a single bit is flipped, half of the time
        // within the first 48 bytes and otherwise within the first 30,000, so the file has to be
        // at least that long.
        if (below(3) == 0)
            file.resize(below(file.size()));
        else
            file[below(below(2) ? 48 : 30'000)] ^= 1 << below(8);
        return file;
    }

    // `end` must not be 0, as nothing can be divided by it.
    size_t below(size_t end) { return random() % end; }

private:
    /// Flips a bit, or replaces the number to which the byte belongs.
    void change(Bytes& bytes, size_t at) {
        // An earlier change may have made the bytes shorter, which can leave this place past the
        // end.
        if (at >= bytes.size()) return;
        if (below(3) == 0) return void(bytes[at] ^= 1 << below(8));
        // Small counts and indexes, values close to the largest of 32 bits, a single bit, and the
        // largest of 64 bits. All are drawn although only one is used.
        const u64 numbers[] = {
            0,         1, below(20), below(5000), UINT32_MAX - below(3), random() >> 32, u64{1} << below(64),
            UINT64_MAX};
        replace_number(bytes, at, numbers[below(std::size(numbers))]);
    }

    // Declared before `records`, which is made from it.
    Bytes whole;
    std::vector<RecordPlace> records;
    // The same seed gives the same damage, so a round that failed can be run again.
    std::mt19937_64 random{setting("MORVEK_FUZZ_SEED", 1)};
};

} // namespace

TEST_CASE_FIXTURE(Victim, "a file that is cut or foreign is refused with its sentence") {
    const Bytes file = *save_state(*source, StateRegions::compressed);
    // The version's text starts at byte 12, and the program ID takes the last eight bytes of the
    // header.
    const size_t header = 20 + core::version.size();
    // Behind the header stand eight bytes with the length of the machine state, then that state,
    // then the first region.
    const size_t first_region = header + 8 + base::load<u64>(&file[header]);
    const auto answer = [&](std::span<const u8> bytes) { return refusal(load_state(*victim, bytes)); };

    // The cuts lie just before the ends of the parts or inside a length, where a reader that
    // checks too late would run past the data.
    for (const size_t size : {size_t{0}, size_t{7}, size_t{11}, size_t{12}, header - 1, header + 7,
                              first_region - 1, first_region + 7, file.size() - 1})
        CHECK(answer(std::span(file).first(size)) == "the state ends early");
    CHECK(answer(overwritten(file, 7, {'X'})) == "it is not a saved state");
    // A byte of 0xFF is never valid UTF-8, so the message shows the replacement character in its
    // place.
    CHECK(answer(overwritten(file, 12, {0xFF})) ==
          fmt::format("it was saved by Morvek \uFFFD{}, and this is {}", core::version.substr(1),
                      core::version));
    // Byte 8 belongs to the length of the version's text. With a length of 0, the message names an
    // empty version.
    CHECK(answer(overwritten(file, 8, {0})) ==
          fmt::format("it was saved by Morvek , and this is {}", core::version));
    CHECK(answer(overwritten(file, header - 7, {0})) == "it was saved from another game");
    // This length is the largest of 64 bits. Added to `header + 8` it would wrap round to `header
    // + 7`, which lies within the file, so a check made on the sum would pass.
    CHECK(answer(overwritten(file, header, Bytes(8, 0xFF))) == "the state ends early");
    // The first bytes of the compressed machine state and of the first compressed region, each
    // behind its length.
    for (const size_t size_prefix : {header + 8, first_region + 8})
        CHECK(answer(overwritten(file, size_prefix, Bytes(4, 0xFF)))
                  .starts_with("a part of the state is damaged, "));
    CHECK(answer(overwritten(file, file.size() - 40, Bytes(40, 0xFF)))
              .starts_with("a part of the state is damaged, "));

    constexpr auto other_size = "the console's memory is not the size the state has";
    const auto new_model = boot_title("errands", {.new3ds_requested = true});
    // Refused in both directions, a small state in a large console and the other way round.
    CHECK(refusal(load_state(*new_model, file)) == other_size);
    CHECK(answer(*save_state(*new_model, StateRegions::compressed)) == other_size);

    RawPartsState parts = good;
    // A region that is missing counts as one of the wrong size.
    parts.regions[1] = nullptr;
    CHECK(refusal(load_raw_parts_state(*victim, parts)) == other_size);
    const Bytes machine_state = *capture_machine_state(*source);
    // The last byte is taken off before packing. The compressed data is sound in itself, and only
    // the reader of the records comes to a sudden end.
    parts.body = packed(std::span(machine_state).first(machine_state.size() - 1));
    CHECK(refusal(load_raw_parts_state(*victim, parts)) ==
          "the state could not be read, Hit the end of buffer, expected more data");
    // The body is still the cut one, but the header is looked at first and gives the sentence.
    parts.header.resize(20);
    CHECK(refusal(load_raw_parts_state(*victim, parts)) == "the state ends early");

    // Bytes after the end are ignored.
    Bytes longer = file;
    longer.push_back(1);
    // Loaded into the source, since a load that succeeds would put the victim out of step with its
    // twin.
    CHECK(load_state(*source, longer));
}

TEST_CASE_FIXTURE(Victim, "values that no title can bring about are refused before anything changes") {
    const auto impossible = [](const char* part) {
        return fmt::format("the state could not be read, its {} holds impossible values", part);
    };
    const std::string not_allowed =
        "the state could not be read, Deserialization error: an unknown variant, or a "
        "value that its record does not allow";
    const std::string no_image = "an open file of the state reads from no image of the game's";
    const std::string changed =
        "the mods, update or dump have changed since, put them back to load the state";
    // These helpers do more than save words. A comma between braces would split the argument of
    // the macro below, while one between parentheses does not.
    const auto archive_at = [](const char* root) { return OpenArchive{ArchiveId::extra_data, {}, root}; };
    const auto file_at = [](const char* path) { return SavedOpenFile{9, "", saved_source::HostFile{path}}; };

    // Makes a save that has begun with one entry, and marks that entry as changed. The index
    // operator adds the mark.
    const auto has_begun = [](MachineState& state, const char* name, SavedEntry entry) {
        state.begun_save = {};
        state.begun_save.entries.emplace(name, std::move(entry));
        state.begun_save.changed[name];
    };

// Gives the first two values of a case, a function that makes the change and the text of the
// change itself, which a failed check then prints.
#define FORGED(change)                                                                                       \
    [&](MachineState& state) {                                                                               \
        [[maybe_unused]] ConsoleParts& parts = state.parts;                                                  \
        change;                                                                                              \
    },                                                                                                       \
        #change
    // Each case changes one thing in a state that is otherwise good, so the sentence can only come
    // from that. Paths must not lead out of the folders they belong to, and numbers must stay in
    // range. Page 0x100000 is such a limit: with pages of 4 KiB it would start at 4 GiB, just past
    // the last address of 32 bits.
    const std::tuple<std::function<void(MachineState&)>, const char*, std::string> cases[] = {
        {FORGED(parts.kernel.program_id ^= 0x100), "it was saved from another game"},
        {FORGED(parts.fs.archives[9] = archive_at("/user/savedata")), no_image},
        {FORGED(parts.fs.archives[9] = archive_at("/user/savedata/0004000000001100")), no_image},
        {FORGED(parts.fs.archives[9] = archive_at("C:\\Windows")), no_image},
        {FORGED(state.open_files.push_back(file_at("/user/../../etc/passwd"))), no_image},
        {FORGED(state.open_files.push_back(file_at("/user/extdata/1"))), no_image},
        {FORGED(state.open_files[0].source = saved_source::ImageRange{UINT32_MAX}), changed},
        {FORGED(state.open_files[0].source = saved_source::OverlayFile{}), changed},

        {FORGED(state.memory_map.fcram_pages.pop_back()),
         "the console's memory is not the size the state has"},
        {FORGED(state.memory_map.pages.back().page = 0x100000), "a page of the state is past the memory map"},
        {FORGED(state.memory_map.base_area.page_count += 1), "a page of the state is past the memory map"},
        {FORGED(state.memory_map.pages[0].write_target = 0x1FFFF800),
         "the state maps a page to 0x1FFFF800, where there is no memory"},

        {FORGED(state.gpu.registers.pop_back()), "the GPU's registers do not fit"},
        {FORGED(state.gpu.immediate_vertices.emplace_back(15)), "the GPU's registers do not fit"},
        {FORGED(state.gpu.fixed_attribute_word_index = 3), "the GPU's registers do not fit"},
        {FORGED(state.gpu.immediate_attribute = 16), "the GPU's registers do not fit"},
        {FORGED(state.gpu.geometry_unit.float_uniforms.pop_back()), "the shader units do not fit"},
        {FORGED(state.gpu.vertex_unit.entry_point = 4096), "the shader units do not fit"},
        {FORGED(state.gpu.fog_lut.pop_back()), "the lookup tables do not fit"},
        {FORGED(state.gpu.proctex_luts[0].value = NAN), "the lookup tables do not fit"},

        {FORGED(parts.kernel.current = UINT32_MAX), impossible("kernel")},
        {FORGED(parts.kernel.objects.slots[0]->object = Thread{UINT32_MAX}), impossible("kernel")},
        {FORGED(parts.kernel.objects.free_ids = {UINT32_MAX}), impossible("kernel")},
        {FORGED(state.run_state.clocks.next_frame_end += 1), impossible("clock")},
        {FORGED(parts.apt.keyboard->request.buttons.clear()), impossible("keyboard")},
        {FORGED(parts.gsp.reports[0].caller = 99), impossible("GPU")},
        {FORGED(parts.hid.event_objects.pop_back()), impossible("input")},
        {FORGED(parts.ir_user.receive_buffer->capacity = 0), impossible("input")},
        {FORGED(parts.dsp.voices.pop_back()), impossible("sound")},
        {FORGED(parts.dsp.voices[0].rate = INFINITY), impossible("sound")},
        {FORGED(parts.dsp.voices[0].position_fraction = NAN), impossible("sound")},
        {FORGED(parts.dsp.voices[0].queue.resize(5000)), impossible("sound")},
        {FORGED(parts.camera.ports[0].camera = 3), impossible("camera")},
        {FORGED(parts.uds.pending_join->thread = 99), impossible("wireless network")},
        {FORGED(parts.dlp.guest_records.resize(16)), impossible("Download Play")},
        {FORGED(parts.ldr_ro.copies.begin()->second.mapped_length = 1u << 31), impossible("module loader")},
        {FORGED(has_begun(state, "/../keys", {base::EntryKind::folder})), not_allowed},
        {FORGED(has_begun(state, "", {base::EntryKind::file})), not_allowed},
        {FORGED(has_begun(state, ".format", {base::EntryKind::folder})), not_allowed},
    };
#undef FORGED
    // The victim does not run between the cases. If any refusal left a trace, the comparison at
    // the end of the fixture finds it.
    for (const auto& [change, what, sentence] : cases)
        CHECK_MESSAGE(refusal(load_raw_parts_state(*victim, forged_state(*source, good, change))) == sentence,
                      std::string(what));
}

TEST_CASE_FIXTURE(Victim,
                  "what can be put right is: another title's save, a short block, a forgotten timer") {
    const auto change = [](MachineState& state) {
        // As extra data, the same root is refused in the case above. Save data can be put right,
        // because its folder follows from the title that runs.
        state.parts.fs.archives[9] = {.id = ArchiveId::save_data, .root = "/user/savedata"};
        state.open_files.push_back(
            {9, "", saved_source::HostFile{"C:\\user\\savedata\\0004000000001100\\file"}});
        state.parts.apt.keyboard->config.clear();
        state.parts.kernel.timers.clear();
        state.run_state.trail.count = 130;
    };
    // This load has to succeed, so it goes to the source, and the victim is left alone.
    REQUIRE(load_raw_parts_state(*source, forged_state(*source, good, change)));
    const auto own = source->fs.user_dir / "savedata" / fmt::format("{:016X}", source->kernel.program_id);
    CHECK(source->fs.archives[9].root.value() == own);
    // The file is now looked for in the title's own save, on this computer.
    CHECK(std::get<file_source::HostFile>(source->fs.files[9].source).path == own / "file");
    // The block was emptied and is back at its full length.
    CHECK(source->apt.keyboard->config.size() == 332);
    CHECK(source->kernel.timers.size() == 1);
    // A count of 130 is not taken as it stands, but comes back as 2.
    CHECK(source->diagnostics.instruction_trail.count == 2);
}

TEST_CASE("a few bytes of a state cannot ask for all of the computer's memory") {
    // A kernel with four million free slots, of which each takes one byte here and some eighty in memory.
    Bytes bytes = *base::encode_compact(cpu::Cpu{});
    // A number in groups of seven bits, the lowest first. The last group is 2, shifted by 21 bits,
    // which gives 4,194,304.
    bytes.insert(bytes.end(), {0x80, 0x80, 0x80, 0x02});
    // Filled up with zeros to 5,242,880 bytes, which is enough for one byte a slot. The refusal
    // therefore cannot come from the data simply ending.
    bytes.resize(5 << 20);
    CHECK(refusal(decode_machine_state(bytes))
              .starts_with("the state could not be read, Deserialization error"));
}

TEST_CASE_FIXTURE(Victim, "damaged states are refused and change nothing, or else they run") {
    const Bytes file = *save_state(*source, StateRegions::compressed);
    Mutator mutator(*source);
    const u32 rounds = setting("MORVEK_FUZZ_ROUNDS", 60);
    u32 refused = 0;
    for (u32 round = 0; round < rounds; ++round) {
        CAPTURE(round);
        const LogCapture round_log(base::LogLevel::error);
        // One round in sixteen damages a whole file. The others damage the machine state before it
        // is packed, since damage to packed bytes would mostly stop at the decompression and never
        // reach the records.
        const bool as_file = mutator.below(16) == 0;
        const Bytes damaged = as_file ? mutator.damaged_file(file) : packed(mutator.damaged_state());
        const auto load = [&](System& system) {
            return as_file ? load_state(system, damaged)
                           : load_raw_parts_state(system, {good.header, damaged, good.regions});
        };

        // Tried on the source first, because a damaged state may well be accepted and the source
        // can be spared. It keeps what it has loaded, and the next rounds go on from there.
        if (load(*source)) {
            // An accepted state has to bear being played. The answer also takes it through the
            // keyboard, and what the frames give is not looked at.
            keyboard_applet_answer(*source, "text", 2);
            play_frames(*source, 3);
            continue;
        }
        ++refused;
        // What one console refused, the other has to refuse too, and then go on for a frame just
        // like its twin.
        REQUIRE_FALSE(load(*victim));
        check_undisturbed(1);
    }
    MESSAGE(refused, " of ", rounds, " were refused");
    // Of 60 rounds, 8 to 52 have to be refused. Outside that, the damage would be so light or so
    // heavy that one of the two ways is hardly tried.
    CHECK((refused > rounds / 8 && refused < rounds - rounds / 8));
}
