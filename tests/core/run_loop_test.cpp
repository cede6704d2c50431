// The run loop with programs of a few instructions: how threads and titles end, what time is skipped, and the
// frame's end.
#include <doctest/doctest.h>

#include "base/bytes.h"
#include "core/saves/save_keeper.h"
#include "core/services/fs/host_archive.h"
#include "support/bare_console.h"
#include "support/log_capture.h"
#include "support/sandbox.h"
#include "support/svc_numbers.h"

using namespace core;

namespace {

constexpr u32 code = BareConsole::scratch;
constexpr u32 data = code + 0x1000;

namespace arm {
constexpr u32 add_r0_1 = 0xE2800001;
constexpr u32 mov_r0_0 = 0xE3A00000;
constexpr u32 ldr_r0_r1 = 0xE5910000;
constexpr u32 str_r0_r1 = 0xE5810000;
constexpr u32 bx_r1 = 0xE12FFF11;
constexpr u32 bx_lr = 0xE12FFF1E;
constexpr u32 undefined = 0xE7F000F0;
constexpr u32 bkpt_18 = 0xE1200172;
constexpr u32 svc(u32 number) {
    return 0xEF000000 | number;
}
/// A branch back over this many instructions before it.
constexpr u32 loop(u32 instructions) {
    return 0xEB000000 - 2 - instructions;
}
} // namespace arm

struct Program : BareConsole {
    Program(std::initializer_list<u32> instructions, BootConfig config = {})
        : BareConsole(std::move(config)) {
        write_words(code, instructions);
        cpu.r[1] = data;
    }

    u64 skipped_in_a_frame() {
        run_frame(system);
        return system.idle.skipped;
    }
};

} // namespace

TEST_CASE("a thread ends silently when it returns, and with one report when it branches into nothing") {
    Program program{arm::bx_lr};
    for (int stray = 0; stray < 2; ++stray) program.svc(svc_number::create_thread, {63, 0x5000});
    const LogCapture log;
    CHECK(run_frame(program.system) == StepOutcome::faulted);
    CHECK(program.kernel.live_thread_count() == 0);
    CHECK(program.system.diagnostics.unmapped_branches == std::map<u32, u32>{{0x5000, 2}});
    CHECK(program.system.diagnostics.fatal_errors ==
          std::vector<std::string>{"branch to unmapped 0x00005000 (lr 0xFFFFFFF0)"});

    const auto lines = log.messages();
    REQUIRE(lines.size() == 4);
    CHECK(lines[0] == "prefetch abort: thread1 branched to unmapped 0x00005000 from 0xFFFFFFF0");
    CHECK(lines[3] == "  0x00100000 A [1E, FF, 2F, E1, 00, 00, 00, 00]");

    for (u32 more = 0; more < 300; ++more)
        record_fatal_error(program.system.diagnostics, std::to_string(more));
    CHECK(program.system.diagnostics.fatal_errors.size() == 256);
    CHECK(program.system.diagnostics.fatal_errors.back() == "299");
}

TEST_CASE("a title ends with its last thread, and on a fault as soon as its main thread crashes") {
    for (const auto& [main_goes_to, helper_starts_at, outcome] :
         {std::tuple{thread_exit_address, code + 4, StepOutcome::exited},
          {thread_exit_address, code + 8, StepOutcome::running},
          {0x5000u, code + 8, StepOutcome::faulted},
          {code + 8, 0x5000u, StepOutcome::running}}) {
        Program program{arm::bx_r1, arm::bx_lr, arm::loop(0)};
        program.svc(svc_number::create_thread, {63, helper_starts_at, 0, 0, 1});
        program.cpu.r[1] = main_goes_to;
        CHECK(run_frame(program.system) == outcome);
    }

    // A thread that crashed before does not count.
    Program program{arm::bx_lr};
    program.svc(svc_number::create_thread, {0, 0x5000});
    CHECK(run_frame(program.system) == StepOutcome::exited);
    CHECK(program.system.diagnostics.unmapped_branches.size() == 1);
}

TEST_CASE("what a title has saved counts when its last thread ends") {
    const TempFolder folder;
    Program program{arm::bx_lr};
    const auto& keeper = program.system.fs.keeper = std::make_shared<SaveKeeper>(folder / "save");
    REQUIRE(host_archive_open_file({folder / "save", ArchiveId::save_data, keeper.get()}, "a", true));
    REQUIRE(keeper->is_saving());
    CHECK(run_frame(program.system) == StepOutcome::exited);
    CHECK_FALSE(keeper->is_saving());
}

TEST_CASE("undefined instructions and breakpoints are left out; a break ends the title in mid-frame") {
    Program program{arm::undefined, arm::bkpt_18, arm::add_r0_1, arm::svc(svc_number::break_execution)};
    const LogCapture log;
    CHECK(run_frame(program.system) == StepOutcome::faulted);
    CHECK(log.has("undefined instruction 0xE7F000F0 at 0x00100000"));
    CHECK(log.has("bkpt #18 at 0x00100004"));
    CHECK(log.has("guest called svcBreak (assert) at 0x00100008"));
    CHECK(log.messages().back() == "  0x0010000C A");
    CHECK(program.cpu.cycles == 4);
    CHECK(program.system.clocks.frame_count == 0);
}

TEST_CASE("only a loop that changes nothing is skipped") {
    using namespace arm;
    // The watch rests for 0x800 cycles after the thread is switched in.
    constexpr u64 nearly_all = frame_cycles - 0x800 - 100;
    CHECK(Program{loop(0)}.skipped_in_a_frame() > nearly_all);
    CHECK(Program{ldr_r0_r1, str_r0_r1, loop(2)}.skipped_in_a_frame() > nearly_all);
    CHECK(Program{mov_r0_0, svc(svc_number::wait_one), loop(2)}.skipped_in_a_frame() > nearly_all);
    CHECK(Program{add_r0_1, loop(1)}.skipped_in_a_frame() == 0);
    CHECK(Program({loop(0)}, {.spin_detection = false}).skipped_in_a_frame() == 0);

    Program counter{ldr_r0_r1, add_r0_1, str_r0_r1, mov_r0_0, loop(4)};
    CHECK(counter.skipped_in_a_frame() == 0);
    CHECK(read_word(counter.memory, data, 0) == frame_cycles / 5);
    CHECK(counter.system.idle.back_off == 0x200000);
    CHECK(!counter.memory.recorder.on());

    for (const u32 below_stack : {0x0, 0x4, 0x800, 0x804}) {
        Program scribbler{ldr_r0_r1, add_r0_1, str_r0_r1, mov_r0_0, loop(4)};
        scribbler.cpu.r[cpu::reg_sp] = data + below_stack;
        // The watch begins at the head of the loop, where the registers are the same in every round.
        scribbler.system.idle.next_check = 5 * 0x200;
        CHECK((scribbler.skipped_in_a_frame() > 0) == (below_stack == 0x4 || below_stack == 0x800));
    }

    Program with_company{loop(0)};
    with_company.svc(svc_number::create_thread, {63, code});
    CHECK(with_company.skipped_in_a_frame() == 0);
}

TEST_CASE("a title cannot tell that time was skipped") {
    using namespace arm;
    constexpr u32 mov_r0_r4 = 0xE1A00004, mov_r1_0 = 0xE3A01000;
    const std::initializer_list<u32> reads = {ldr_r0_r1, str_r0_r1, ldr_r0_r1, str_r0_r1, loop(4)},
                                     yields = {mov_r0_0, mov_r1_0, svc(svc_number::sleep_thread), loop(3)},
                                     polls = {mov_r0_r4, svc(svc_number::wait_one), loop(2)};
    for (const auto& instructions : {reads, yields, polls}) {
        const auto outcome = [&](bool skips) {
            Program program(instructions, {.spin_detection = skips});
            program.cpu.r[4] = program.svc_value(svc_number::create_event);
            for (int frame = 0; frame < 3; ++frame) run_frame(program.system);
            CHECK((program.system.idle.skipped > 0) == skips);
            return std::tuple(program.cpu.r, program.cpu.cycles, program.system.clocks.next_reschedule_tick,
                              program.kernel.current_thread()->slice_start);
        };
        CHECK((outcome(true) == outcome(false)));
    }
}

TEST_CASE("watches that system calls keep cutting short are begun ever more rarely") {
    using namespace arm;
    constexpr u32 mov_r2_1024 = 0xE3A02B01, subs_r2_1 = 0xE2522001, bne_back_2 = 0x1AFFFFFC;
    Program program{mov_r2_1024, str_r0_r1, subs_r2_1, bne_back_2, svc(svc_number::get_system_tick), loop(5)};
    CHECK(program.skipped_in_a_frame() == 0);
    CHECK(program.system.idle.back_off == 0x200000);
}

TEST_CASE("skipped time ends on the very cycle of the next event") {
    Program program{arm::loop(0)};
    System& system = program.system;
    program.kernel.sleep(1'000'003, 0);

    SUBCASE("in an idle loop") {
        program.kernel.create_thread(program.memory, {.entry = code, .priority = 63});
        do run_slice(system, frame_cycles);
        while (program.kernel.current != 0);
        CHECK(system.idle.skipped > 990'000);
        CHECK(program.kernel.current_thread()->slice_start == 1'000'003);
    }
    SUBCASE("without a thread") {
        run_slice(system, frame_cycles);
        CHECK(program.cpu.cycles == 1'000'003);
        program.kernel.threads[0].deadline.reset();
        program.kernel.known_outlook.reset();
        system.dsp.running = true;
        run_slice(system, frame_cycles);
        CHECK(program.cpu.cycles == 0x140000);
        system.dsp.running = false;
        run_slice(system, frame_cycles);
        CHECK(program.cpu.cycles == frame_cycles);
    }
}

TEST_CASE("the budget of translated code ends at the next event") {
    BareConsole console;
    System& system = console.system;
    const auto budget = [&](std::optional<u64> limit = {}) {
        return next_event_budget(system, limit)->cycles;
    };
    console.cpu.cycles = 100;
    CHECK(budget() == 0x140000 - 100);
    CHECK(budget(50) == 1);
    console.svc(svc_number::create_thread, {63, code});
    CHECK(budget() == 8192 - 100);
    console.kernel.sleep(500, 100);
    reschedule(system);
    CHECK(budget() == 500);

    console.cpu.cycles = 600;
    CHECK(!next_event_budget(system, {}));
    CHECK(console.kernel.reschedule_requested);
}

TEST_CASE("a frame carries its overshoot into the next, and sets the title's clock") {
    Program program({arm::svc(svc_number::get_system_tick), arm::loop(1)}, {.clock = 5000});
    System& system = program.system;
    program.svc(svc_number::close_handle, {program.svc_value(svc_number::create_timer)});
    program.cpu.cycles = cycles_per_second - 151;
    system.clocks.next_frame_end = cycles_per_second - 150;
    run_frame(system);
    CHECK(system.clocks.next_frame_end == cycles_per_second + 4'481'136);
    CHECK(program.kernel.timers.empty());
    for (const u32 record : {0x1FF81020, 0x1FF81040}) {
        CHECK(base::load<std::array<u64, 4>>(program.memory.physical.host_pointer(record, 32)) ==
              std::array<u64, 4>{6000, 268'111'856, 268'111'856, 0});
    }
    system.gpu.gpu_time = std::chrono::microseconds(12'340);
    CHECK(thread_stats(system) ==
          "frame 1 | 1 threads | 0 modules | 0 draws | 0 transfers | 0 fills | gpu 12.3ms");
}

TEST_CASE("a profile samples every 61st step") {
    Program program({arm::add_r0_1, arm::loop(1)}, {.spin_detection = false});
    CHECK(hot_spots(program.system, 5).empty());
    start_profile(program.system);
    while (program.cpu.cycles < 61 * 5) run_slice(program.system, {});
    const auto spots = hot_spots(program.system, 5);
    REQUIRE(spots.size() == 2);
    CHECK(std::tie(spots[0].thread, spots[0].pc, spots[0].samples) == std::tuple{"main", code, 3});
    CHECK(spots[1].samples == 2);
    CHECK(hot_spots(program.system, 1).size() == 1);
}

TEST_CASE("pictures in between are for titles that draw every second frame, when their draws match") {
    // Each letter is the picture of one frame. The answer has "+" for an in-between picture, "i" where
    // interpolation goes on without one, "x" where it stops.
    const auto verdicts = [](std::string_view pictures, gpu::InterpolationReport report, u64 program_id = 0) {
        InbetweenSchedule pacing;
        std::string answer;
        for (const char picture : pictures) {
            const gpu::ScreenLocation location{.key = static_cast<u64>(picture)};
            const auto verdict = pace_frame(pacing, location, program_id, [&] { return report; });
            answer += pacing.show_inbetween ? '+' : ".ix"[static_cast<size_t>(verdict)];
        }
        return answer;
    };
    constexpr gpu::InterpolationReport good{.draws = 8, .matched = 4, .blended = 1, .fresh_rejections = 1};
    CHECK(verdicts("aabbcccccdde", good) == "x.+.+..xxx.+");
    CHECK(verdicts("abc", good) == "xxx");
    CHECK(verdicts("abc", good, 0x000400000077A100) == "+++");
    for (const gpu::InterpolationReport poor :
         {gpu::InterpolationReport{9, 4, 1, 1}, {8, 4, 0, 1}, {8, 4, 1, 2}}) {
        CHECK(verdicts("aab", poor) == "x.i");
    }
}
