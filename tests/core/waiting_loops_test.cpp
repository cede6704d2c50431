// System calls are answered inside translated code, and waiting loops are skipped. A title must not notice
// either.
#include <doctest/doctest.h>

#include <functional>

#include <fmt/ranges.h>

#include "core/recompiled/run_link.h"
#include "support/fake_renderer.h"
#include "support/handmade_console.h"
#include "support/log_capture.h"
#include "support/svc_numbers.h"

using namespace core;

namespace {

using Console = HandmadeConsole;
using Engine = Console::Engine;

constexpr u32 long_wait = 6'000'000;

/// Everything that must be the same, whichever way the code runs.
std::string outcome_of(Console& console) {
    const RunClocks& clocks = console.system.clocks;
    return fmt::format("at {} after {} instructions, registers {::X}, data {::X}, next events {} {} {}, "
                       "rotation {}, trail {::X}",
                       console.cpu.cycles, clocks.recompiled_instructions, console.cpu.r,
                       console.read_words(Console::data, 4), clocks.next_reschedule_tick,
                       clocks.next_frame_end, clocks.next_service_time, console.kernel.rotation_toggle,
                       console.system.diagnostics.instruction_trail.entries);
}

/// Runs the loop three times: with calls that leave translated code, with calls answered inside it, and with
/// waits skipped. All must end alike. Gives the share of the time that was skipped.
f64 skipped_share(u32 loop, u32 end, const std::function<void(Console&)>& prepare) {
    const auto run = [&](Console& console) {
        prepare(console);
        console.cpu.r[7] = end;
        REQUIRE(console.run_from(loop));
        CHECK_FALSE(console.memory.recorder.on());
        return outcome_of(console);
    };
    Console leaving(Engine::calls_leave), in_place(Engine::calls_in_place), skipping;
    const auto expected = run(leaving);
    CHECK(run(in_place) == expected);
    CHECK(run(skipping) == expected);
    CHECK(leaving.registry().answered_calls == 0);
    CHECK(in_place.registry().answered_calls == skipping.registry().answered_calls);
    CHECK(in_place.system.recompiled.spin.skipped_cycles == 0);
    return static_cast<f64>(skipping.system.recompiled.spin.skipped_cycles) / end;
}

auto with_extra(u32 instruction) {
    return [=](Console& console) { console.write_words(Console::waiter_extra, {instruction}); };
}

/// Starts a thread that runs these instructions, with the argument in r0.
void start_other(Console& console, u32 priority, u32 argument, const std::vector<u32>& instructions) {
    constexpr u32 entry = Console::scratch + 0x1000;
    console.write_words(entry, instructions);
    console.kernel.create_thread(console.memory,
                                 {.entry = entry, .argument = argument, .priority = priority});
}

constexpr u32 nothing = 0xE1A00000;    // mov r0, r0
constexpr u32 store_time = 0xE5860000; // str r0, [r6]

} // namespace

TEST_CASE("a wait ends at the same tick however its calls are answered") {
    // The waits end shortly before and after the scheduler's period, that of the services, and the frame.
    for (const u64 event : {reschedule_period, 3 * reschedule_period, service_period, frame_cycles}) {
        for (u32 end = static_cast<u32>(event) - 400; end < event + 400; end += 199) {
            CAPTURE(end);
            skipped_share(Console::waiter, end, with_extra(nothing));
            skipped_share(Console::locker, end, &Console::prepare_locker);
        }
    }
}

TEST_CASE("a loop is skipped when its rounds leave nothing behind") {
    CHECK(skipped_share(Console::waiter, long_wait, with_extra(nothing)) > 0.95);
    CHECK(skipped_share(Console::waiter, long_wait, with_extra(store_time)) > 0.95);
    CHECK(skipped_share(Console::locker, long_wait, &Console::prepare_locker) > 0.95);
}

TEST_CASE("a loop that does something is not") {
    for (const u32 instruction : {
             0xE2888001, // add r8, r8, #1
             0xE1068090, // swp r8, r0, [r6]
             0xEE300A20, // vadd.f32 s0, s0, s1
             0xE5998000, // ldr r8, [r9], which is unmapped
             0xEF000028, // svc tick, but interpreted
         }) {
        CAPTURE(instruction);
        CHECK(skipped_share(Console::waiter, long_wait / 4, [&](Console& console) {
                  with_extra(instruction)(console);
                  console.cpu.vfp[1] = std::bit_cast<u32>(1.0f);
              }) == 0);
    }
}

TEST_CASE("what was learned about one wait is not applied to another in the same loop") {
    skipped_share(Console::waiter, 2 * long_wait, [](Console& console) {
        with_extra(0xE0888009)(console); // add r8, r8, r9
        console.cpu.r[cpu::reg_pc] = Console::waiter;
        console.cpu.r[7] = ~0u;
        run_frame(console.system);
        console.cpu.r[9] = 1;
    });
}

TEST_CASE("a skip ends before a timer that nobody waits for, and the next begins after it") {
    const f64 share = skipped_share(Console::waiter, long_wait, [](Console& console) {
        const Handle timer = console.svc_value(svc_number::create_timer, {0, 2});
        constexpr u32 millisecond = 1'000'000;
        console.svc(svc_number::set_timer, {timer, millisecond, millisecond, 0, 0});
    });
    CHECK(share > 0.8);
}

TEST_CASE("the exclusive monitor goes into translated code and comes back as the code left it") {
    for (const std::optional<u32> monitor : {std::optional<u32>{}, std::optional{Console::data}}) {
        Console console(Engine::calls_in_place);
        reschedule(console.system);
        console.cpu.exclusive = monitor;
        console.cpu.r[7] = 1000;
        REQUIRE(console.run_from(Console::waiter));
        CHECK(console.cpu.exclusive == monitor);

        // As if the translated code had run a CLREX or an LDREX itself.
        const contract::Context context{.exclusive = !monitor, .exclusive_address = 0x40};
        store_registers(context, console.cpu);
        CHECK(console.cpu.exclusive == (monitor ? std::nullopt : std::optional(0x40u)));
    }
}

TEST_CASE("a busy loop is examined ever more rarely") {
    Console console;
    with_extra(0xE2888001)(console); // add r8, r8, #1
    console.cpu.r[7] = long_wait;
    REQUIRE(console.run_from(Console::waiter));
    CHECK(console.system.recompiled.spin.back_off == 0x200000);
}

TEST_CASE("other threads get their turns, and the mutex, as if no call were answered in place") {
    const std::vector<u32> takes_the_mutex = {
        0xE1A05000, // mov r5, r0
        0xE3A00601, // mov r0, #0x100000: a millisecond
        0xE3A01000, // mov r1, #0
        0xEF00000A, // svc sleep
        0xE1A00005, // mov r0, r5
        0xE3E03000, // mvn r3, #0
        0xEF000024, // svc wait, for ever
        0xE3A00801, // mov r0, #0x10000
        0xEF00000A, // svc sleep
        0xE1A00005, // mov r0, r5
        0xEF000014, // svc release
        0xEAFFFFF4, // b to the first sleep
    };
    for (const u32 priority : {0x20, 0x30, 0x38}) {
        CAPTURE(priority);
        const f64 share = skipped_share(Console::locker, 4 * long_wait, [&](Console& console) {
            start_other(console, priority, console.prepare_locker(), takes_the_mutex);
            console.cpu.r[4] = ~0u; // the main thread waits for ever too
        });
        if (priority == 0x20) CHECK(share > 0.5);
    }
}

TEST_CASE("a wait for several objects takes in place what the dispatcher would") {
    for (const u32 wait_all : {0, 1}) {
        for (const Engine engine : {Engine::calls_leave, Engine::calls_in_place}) {
            Console console(engine);
            const NewObject empty = console.kernel.create_object(Semaphore{"", i32(wait_all), 9}, "");
            const NewObject full = console.kernel.create_object(Semaphore{"", 9, 9}, "");
            console.write_words(Console::data, {empty.handle});
            // The loop stores this behind the first handle.
            console.cpu.r[0] = full.handle;
            console.cpu.r[2] = 2;
            console.cpu.r[3] = wait_all;
            REQUIRE(console.run_from(Console::locker + 4));
            CHECK(console.cpu.r[1] == 1 - wait_all);
            CHECK(console.kernel.objects.get<Semaphore>(empty.id)->count == 0);
            CHECK(console.kernel.objects.get<Semaphore>(full.id)->count == 8);
        }
    }
}

TEST_CASE("code of version 7 is left no mutex to itself, and keeps no trail of its ticks") {
    Console console;
    console.registry().code.abi = 7;
    console.prepare_locker();
    console.cpu.r[7] = 5000;
    REQUIRE(console.run_from(Console::locker));
    CHECK(console.registry().sites.wait + console.registry().sites.release == 0);

    RunLink link{{console.system, console.registry()}};
    link.start_budget = 1000;
    contract::Context context{
        .tick_end = 1000, .tick_last = 320, .tick_cost = 150, .tick_at = 0x44, .ticks = 3};
    after_recompiled_run(link, context);
    CHECK(console.cpu.cycles == 470);
    CHECK(link.instructions == 20);
    CHECK(console.system.diagnostics.instruction_trail.latest(4) ==
          std::vector<u32>{Console::locker + 36, 0x44, 0x44, 0x44});
}

TEST_CASE("a probe leaves what the GPU drew to the real store") {
    Console console;
    FakeRenderer& renderer = FakeRenderer::install(console.system.gpu);
    add_watch_range(console.memory, memory::WatchSet::writes, Console::data + 0x400, 0x400);
    with_extra(0xE7C60520)(console); // strb r0, [r6, r0, lsr #10]

    cpu::CpuRegisters start = console.cpu;
    start.r[cpu::reg_pc] = Console::waiter + 4;
    start.r[7] = ~0u;
    {
        ProbeSandbox sandbox(console.system, console.registry());
        CHECK(sandbox.probe_run(start, 0x1000, 1, std::nullopt));
        CHECK_FALSE(sandbox.probe_run(start, 0x1000FF, 1, std::nullopt));
    }
    CHECK(renderer.calls.empty());
    CHECK(console.read_words(Console::data + 0x400, 1)[0] == 0);
    CHECK(console.memory.write_watches.size() == 1);
}

TEST_CASE("a journal takes back translated and interpreted stores in either order") {
    Console console;
    memory::Memory& memory = console.memory;
    constexpr u32 page_end = Console::data + memory::page_size;
    const std::vector<u8> before = {1, 2, 3, 4, 5, 6};
    console.write_bytes(page_end - 3, before);

    UndoJournal journal;
    start_write_recording(memory);
    bus_write16(memory, page_end - 3, 0xAAAA);
    CHECK(journaled_write(journal, memory, page_end - 2, 0x0504BB02, 4));
    bus_write8(memory, page_end + 2, 0xCC);
    CHECK(probe_net_writes(journal, memory) ==
          NetWrites{{page_end - 3, 0xAA}, {page_end - 1, 0xBB}, {page_end + 2, 0xCC}});
    bus_write8(memory, page_end - 1, 0xDD);
    CHECK(written_pages(journal, memory).size() == 2);
    CHECK_FALSE(journaled_write(journal, memory, 0, 0, 1));

    undo_probe(journal, memory);
    CHECK(console.read_bytes(page_end - 3, 6) == before);
}

TEST_CASE("a profile and a trace see every system call") {
    Console console;
    std::optional<LogCapture> log;
    SUBCASE("profile") {
        start_profile(console.system);
    }
    SUBCASE("trace") {
        log.emplace(base::LogLevel::trace);
    }
    console.cpu.r[7] = 154 * 199;
    REQUIRE(console.run_from(Console::waiter));
    CHECK((log ? log->count("svc 0x28") : console.system.diagnostics.profile.steps - 2) == 200);
}

TEST_CASE("after a step back in time, waiting loops are looked for afresh") {
    for (const Engine engine : {Engine::loops_skipped, Engine::calls_in_place}) {
        Console console(engine);
        console.cpu.r[cpu::reg_pc] = Console::waiter;
        console.cpu.r[7] = ~0u;
        run_frame(console.system);

        console.cpu.cycles = 1000;
        forget_waiting_loops(console.system);
        const u64 expected = engine == Engine::loops_skipped ? 3048 : end_of_time;
        CHECK(console.system.recompiled.spin.next_probe_time == expected);
        CHECK(console.system.idle.next_check == expected);
        CHECK_FALSE(console.system.recompiled.spin.learned);
    }
}
