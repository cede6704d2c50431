// The console on a library that was translated by hand: running, changed code, hints, and the GPU's watches.
#include <doctest/doctest.h>

#include "base/files.h"
#include "support/fake_renderer.h"
#include "support/handmade_console.h"
#include "support/log_capture.h"
#include "support/sandbox.h"
#include "support/titles.h"

using namespace core;

namespace {

using Console = HandmadeConsole;
using Engine = Console::Engine;

// This is 0x00104000, as the log messages further down show. It lies between `scratch` and `data`,
// and so within the range that the hint tests pass to `open_hints`.
constexpr u32 plugin_base = Console::scratch + 0x4000;

/// Runs `caller`, and gives what it stores.
u32 sum_and_call(Console& console, u32 count, u32 function) {
    // `caller` adds up the numbers from r1 down to 1, calls the function in r5 on the sum, and
    // stores what comes back at `data`. A run that doesn't end well stops the test here, so a
    // stale word is not taken for a result.
    console.cpu.r[1] = count;
    console.cpu.r[5] = function;
    REQUIRE(console.run_from(Console::caller));
    return console.read_words(Console::data, 1)[0];
}

// Gives the entries in the order of the table, so the expected lists below must have that order
// too.
std::vector<u32> entries_without_code(Console& console) {
    std::vector<u32> addresses;
    for (const contract::Entry& entry : console.registry().code.entries)
        if (!cached_code(console.registry(), entry.address)) addresses.push_back(entry.address);
    return addresses;
}

} // namespace

// Both consoles get the same program and plugin, and only `native` is told where the plugin lies.
// Registers and cycles must then agree exactly, since games can notice a difference in timing.
TEST_CASE("translated code and its module do what the interpreter does, in the same time") {
    // Over several frames, so that the budget ends in the middle of a block.
    constexpr u32 count = 4'000'000;
    Console interpreted(Engine::interpreter), native;
    interpreted.load_plugin(plugin_base);
    native.load_plugin(plugin_base);
    // Without this call the plugin's function would have no translated code at this address, and
    // would run in the interpreter.
    mark_changed_stale(native.registry(), "plugin", plugin_base, native.memory);

    const u32 function = plugin_base + Console::plugin_function;
    CHECK(sum_and_call(native, count, function) == sum_and_call(interpreted, count, function));
    CHECK((static_cast<const cpu::CpuRegisters&>(native.cpu) == interpreted.cpu));
    CHECK(native.cpu.cycles == interpreted.cpu.cycles);
    const RunClocks& clocks = native.system.clocks;
    // One instruction costs one cycle here, so the two counts must add up to the cycles, with none
    // lost or counted twice where the engines change over.
    CHECK(clocks.recompiled_instructions + clocks.interpreted_instructions == native.cpu.cycles);
    // A few instructions are left to the interpreter when the budget ends inside a block. Of the
    // more than 4 million that run, 40 would be at most 0.001 percent, which prints as 0.00%.
    CHECK(clocks.interpreted_instructions < 40);
    CHECK(thread_stats(native.system).ends_with(" | interpreted 0.00%"));
}

TEST_CASE("a module has code only where it lies now, and only while its bytes are right") {
    Console console;
    CodeRegistry& registry = console.registry();
    const auto has_code_at = [&](u32 base) {
        return cached_code(registry, base + Console::plugin_function) != nullptr;
    };
    constexpr u32 elsewhere = plugin_base + 0x1000;
    console.load_plugin(plugin_base);
    const LogCapture log;

    // The place is right but the name isn't the plugin's, so nothing is registered, and nothing is
    // logged either.
    mark_changed_stale(registry, "another", plugin_base, console.memory);
    CHECK_FALSE(has_code_at(plugin_base));
    mark_changed_stale(registry, "plugin", plugin_base, console.memory);
    CHECK(has_code_at(plugin_base));
    // A lookup needs the exact address of an entry. An address inside the function gives nothing.
    CHECK_FALSE(has_code_at(plugin_base + 1));

    // The module is said to have moved before its bytes are there. The old place loses its code at
    // once, and the new one fails the comparison of bytes, which gives the second and the third
    // message. Once the plugin is loaded there, the same call succeeds.
    mark_changed_stale(registry, "plugin", elsewhere, console.memory);
    CHECK_FALSE((has_code_at(plugin_base) || has_code_at(elsewhere)));
    console.load_plugin(elsewhere);
    mark_changed_stale(registry, "plugin", elsewhere, console.memory);
    CHECK(has_code_at(elsewhere));

    // A base of 0 takes the module's code away, without a message.
    mark_changed_stale(registry, "plugin", 0, console.memory);
    CHECK_FALSE(has_code_at(elsewhere));
    CHECK(log.messages() ==
          std::vector<std::string>{
              "recompiled code for plugin runs at 0x00104000",
              "recompiled code for plugin runs at 0x00105000",
              "1 functions of plugin changed since it was recompiled, they run in the interpreter",
              "recompiled code for plugin runs at 0x00105000",
          });
}

// Each case flips one bit, looks at which entries lost their code, and puts the byte back. `sum`
// has four instructions in 16 bytes, so offset 15 is its last byte and offset 16 is already
// outside. `waiter` has three entries, which stop together but count as one function. The word at
// `waiter_extra` is interpreted in any case, so changing it stops nothing.
TEST_CASE("a changed byte stops the function that holds it and no other, until it is back") {
    constexpr u32 waiter = Console::waiter;
    const std::pair<u32, std::vector<u32>> cases[] = {
        {Console::sum + 15, {Console::sum}},
        {Console::sum + 16, {}},
        {Console::answer, {Console::answer}},
        {Console::waiter_extra, {}},
        {waiter + 8, {waiter, waiter + 4, waiter + 8}},
    };
    Console console;
    for (const auto& [address, stopped] : cases) {
        CAPTURE(address);
        const u8 byte = bus_read8(console.memory, address);
        bus_write8(console.memory, address, byte ^ 1);
        CHECK(count_changed_functions(console.registry(), console.memory) == (stopped.empty() ? 0 : 1));
        CHECK(entries_without_code(console) == stopped);
        // A native replaces `answer`, so it must be switched off when the bytes of `answer`
        // change, or the change would have no effect.
        CHECK(*console.registry().code.natives == (address != Console::answer));

        bus_write8(console.memory, address, byte);
        // Counting again compares the bytes anew, so code that was stopped comes back without
        // being registered again.
        CHECK(count_changed_functions(console.registry(), console.memory) == 0);
        CHECK(entries_without_code(console).empty());
        CHECK(*console.registry().code.natives == 1);
    }
}

TEST_CASE("changed code takes effect where translated code calls it, and under a native") {
    Console console;
    console.write_words(Console::sum, {0xE0400001});    // sub r0, r0, r1
    console.write_words(Console::answer, {0xE2800064}); // add r0, r0, #100
    // Nothing notices the writes by itself. This call has to come between changing code and
    // running it.
    CHECK(count_changed_functions(console.registry(), console.memory) == 2);
    // The changed `sum` gives 0 - 4 - 3 - 2 - 1 = -10, and the changed `answer` adds 100, which
    // makes 90. Had either old version run, the number would be another.
    CHECK(sum_and_call(console, 4, Console::answer) == 90);
}

TEST_CASE("a native outlives a changed function that only runs on into the one it replaces") {
    Console console;
    contract::LoadedCode& code = console.registry().code;
    // The pieces of `caller` and `answer` are the second and the third.
    contract::Origins origins = code.origins[0];
    // The runs are copied, so that one can be altered while the table they came from stays as it
    // is.
    std::vector<contract::Run> runs(origins.runs, origins.runs + origins.piece_count);
    runs[1] = {1, 3};
    origins.runs = runs.data();
    code.origins = &origins;

    // This changes bytes of `caller` alone. Its run now reaches over the piece of `answer` as
    // well, but that is no reason to stop `answer` or its native.
    console.write_words(Console::caller, {0});
    CHECK(count_changed_functions(console.registry(), console.memory) == 1);
    CHECK((lookup_entry(console.registry(), Console::answer) != nullptr));
    CHECK(*code.natives == 1);
}

TEST_CASE("natives that were switched off stay off") {
    // The variable is set before the console is made, so the natives are off from the first
    // instruction.
    const ScopedVariable off("MORVEK_NATIVES", "0");
    Console console;
    CHECK(sum_and_call(console, 4, Console::answer) == 42);
    CHECK(console.cpu.r[1] == 0);
}

// The thread starts right at `answer`, with no translated caller to return to. The return must end
// the thread, and not go on at an address where no memory is mapped.
TEST_CASE("a thread that is nothing but a free override ends when that returns") {
    Console console;
    console.cpu.r[cpu::reg_pc] = Console::answer;
    run_frame(console.system);
    CHECK(console.kernel.live_thread_count() == 0);
    CHECK(console.memory.unmapped_accesses.total == 0);
}

TEST_CASE("recursion deeper than the computer's stack unwinds and goes on") {
    Console console;
    console.cpu.r[0] = 100'000;
    CHECK(console.run_from(Console::diver));
    // Each of the 100,000 levels takes two instructions. The exact count shows that unwinding
    // neither repeats nor skips any, and that none was left to the interpreter.
    CHECK(console.system.clocks.recompiled_instructions == 200'000);
}

TEST_CASE("an interpreted instruction may leave translated code") {
    Console console;
    console.cpu.r[7] = 100'000;
    // The branch offset of -1 word, counted from 8 bytes ahead, leads to the very next address.
    // Only the instruction set differs, so comparing addresses isn't enough to tell that
    // translated code must be left. The second word holds two Thumb instructions, the lower half
    // first.
    SUBCASE("for the next address, in Thumb") {
        console.write_words(Console::waiter_extra, {0xFAFFFFFF, 0xDF032007}); // blx; movs r0, #7; svc exit
        CHECK(console.run_from(Console::waiter));
        CHECK(console.cpu.r[0] == 7);
    }
    // What `run_from` gives is not checked, since the break is expected to fault the system.
    SUBCASE("for a system call") {
        console.write_words(Console::waiter_extra, {0xEF00003C}); // svc break
        console.run_from(Console::waiter);
        CHECK(console.system.faulted);
    }
    // This encoding is permanently undefined. The run goes on to its normal end, and the report is
    // filed under the address of the instruction, with the registry's mark for interpreted code.
    SUBCASE("to be reported as undefined") {
        console.write_words(Console::waiter_extra, {0xE7F000F0});
        CHECK(console.run_from(Console::waiter));
        CHECK(console.system.diagnostics.undefined_instructions.at(Console::waiter_extra) ==
              console.registry().interpreted);
    }
}

TEST_CASE("what the GPU drew is written back before an instruction touches it, but not for a service") {
    for (const Engine engine : {Engine::interpreter, Engine::loops_skipped}) {
        Console console(engine);
        FakeRenderer& renderer = FakeRenderer::install(console.system.gpu);
        const Handle mutex = console.prepare_locker();
        // Memory holds no handle at first. It appears there when the renderer writes back, so the
        // lock can only succeed if that happens before the load.
        console.write_words(Console::data, {0});
        renderer.on_write_back = [&](gpu::GpuMemoryView&, gpu::GuestRange) {
            console.write_words(Console::data, {mutex});
        };
        // Three ranges are watched: one that the guest reads, one that it writes, and one that
        // only the test touches, through the bus.
        add_watch_range(console.memory, memory::WatchSet::reads, Console::data, 4);
        add_watch_range(console.memory, memory::WatchSet::writes, Console::data + 4, 8);
        add_watch_range(console.memory, memory::WatchSet::reads, Console::data + 0x100, 4);
        CHECK(console.run_from(Console::locker));
        bus_read32(console.memory, Console::data + 0x100);
        // The store comes first and then the load, each with its whole watched range. The read
        // through the bus, which stands for a service, has caused no write-back.
        CHECK(renderer.calls == std::vector<std::string>{"write_back 00108004+8", "write_back 00108000+4"});
        CHECK(console.cpu.r[0] == 0);
    }
}

TEST_CASE("hints name where interpreting began, and are added to the file's") {
    const TempFolder folder;
    const auto file = folder / "title.hints";
    REQUIRE(base::write_file(file, "0x00900001\n"));
    {
        Console console;
        console.load_plugin(plugin_base);
        // The hints file is found beside the library, under the same name with another ending.
        // Addresses from `scratch` up to `data`, the end not included, are taken as hints.
        console.system.recompiled.hints = open_hints(folder / "title.dll", Console::scratch, Console::data);
        // When the budget ends inside a block, the interpreter goes on from there, which is no hint.
        sum_and_call(console, 2'000'000, plugin_base + Console::plugin_function);
        // The plugin was not registered, so its function was interpreted and noted, but the file
        // is not touched until a later frame writes it.
        CHECK(*base::read_text_file(file) == "0x00900001\n");

        console.system.clocks.frame_count = 3599;
        end_of_frame(console.system);
        // The new address is merged with the old one in rising order. The old one stays although
        // it lies outside the range given above, since the range applies to what is noted and not
        // to what was read.
        CHECK(base::read_text_file(file)->ends_with("recompiles\n00104040\n00900001\n"));

        HintsRecorder& hints = *console.system.recompiled.hints;
        // `data` is the end of the range and is left out, while `scratch` + 3 is kept as it is,
        // odd or not. Both results show once the console goes out of scope, which writes the hints
        // a last time.
        for (const u32 key : {Console::data, Console::scratch + 3}) note_interpreted_start(hints, key);
    }
    CHECK(base::read_text_file(file)->ends_with("recompiles\n00100003\n00104040\n00900001\n"));
}

TEST_CASE("threads that take turns in the middle of blocks write no hints") {
    const TempFolder folder;
    Console console;
    console.system.recompiled.hints = open_hints(folder / "title.dll", Console::scratch, Console::data);
    // Two threads add numbers without end. Once their time slices are used up, they change places at every
    // second pass.
    console.kernel.create_thread(console.memory, {.entry = Console::sum, .priority = Console::main_priority});
    run_frames(console.system, 12);
    // This makes sure that threads did change places inside blocks. Otherwise the empty list below
    // would prove nothing.
    CHECK(console.system.clocks.interpreted_instructions > 100);
    CHECK(console.system.recompiled.hints->addresses.empty());
}

TEST_CASE("a short gap is interpreted within the run, and a long one is left to the idle watch") {
    Console console;
    console.write_words(Console::sum, {0xE0400001}); // sub r0, r0, r1
    count_changed_functions(console.registry(), console.memory);
    console.cpu.r[cpu::reg_pc] = Console::caller;
    console.cpu.r[1] = 4;
    console.cpu.r[5] = Console::answer;
    SUBCASE("short") {
        CHECK(run_slice(console.system, frame_cycles) == StepOutcome::exited);
        // The stale `sum` makes four passes of three instructions and then returns, so 4 * 3 + 1 =
        // 13. The other 4 ran as translated code, and one slice covered all 17.
        CHECK(console.system.clocks.interpreted_instructions == 13);
        CHECK(console.system.clocks.recompiled_instructions == 4);
        CHECK(console.cpu.cycles == 17);
    }
    SUBCASE("long") {
        // `sum` already counts as changed, so this second change needs no new comparison.
        console.write_words(Console::sum, {0xEAFFFFFE}); // b to itself
        run_frame(console.system);
        // Fewer than 5000 cycles were really run before the endless loop was recognised. The rest
        // of the frame was skipped.
        CHECK(console.system.idle.skipped > frame_cycles - 5000);
    }
}

TEST_CASE("the interpreter gives way to translated code that it reaches without a branch") {
    Console console;
    const u32 start = Console::caller - 12;
    // These three words end where `caller` begins, so the interpreter arrives there by simply
    // going on. The first sets the count that `sum_and_call` would otherwise put in r1.
    console.write_words(start, {0xE3A01004, 0xE1A00000, 0xE1A00000}); // mov r1, #4; nop; nop
    console.cpu.r[5] = Console::answer;
    REQUIRE(console.run_from(start));
    CHECK(console.system.clocks.interpreted_instructions == 3);
}

TEST_CASE("hints that cannot be written are tried again, and added to those that could not be read before") {
    const TempFolder folder;
    const auto hints = open_hints(folder / "missing" / "title.dll", 0, 0x1000);
    note_interpreted_start(*hints, 0x10);
    const LogCapture log;
    // A failed write must keep the address, so that the next try still has it.
    write_hints(*hints);
    CHECK(log.has("could not write "));
    REQUIRE(base::create_folders(folder / "missing"));
    // This file came into being after the hints were opened, so it has to be read when writing, or
    // its 20 would be lost. It has neither a prefix nor a line end, and is still understood as
    // hexadecimal.
    REQUIRE(base::write_file(folder / "missing" / "title.hints", "20"));
    write_hints(*hints);
    CHECK(base::read_text_file(folder / "missing" / "title.hints")->ends_with("\n00000010\n00000020\n"));
}
