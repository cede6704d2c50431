// A console that holds the guest code of tests/fixtures/handmade.c, and can run it on that library. The
// library's marks are shared, so only one console at a time may change code.
#pragma once

#include "support/bare_console.h"

struct HandmadeConsole : BareConsole {
    /// r0 += r1 + (r1 - 1) + ... + 1.
    static constexpr u32 sum = scratch;
    /// Calls `sum`, then r5, stores r0 at r6 and ends the process.
    static constexpr u32 caller = scratch + 0x40;
    /// r0 = 42. Its native also sets r1 to 1.
    static constexpr u32 answer = scratch + 0x80;
    /// Reads the clock until r7 and ends the process. In each round it has `waiter_extra` interpreted.
    static constexpr u32 waiter = scratch + 0xC0;
    static constexpr u32 waiter_extra = waiter + 4;
    /// A waiter whose every round stores the time at r6 + 4, waits for r2 handles at r6 and releases the
    /// first.
    static constexpr u32 locker = scratch + 0x100;
    /// Calls itself r0 times, and ends the process.
    static constexpr u32 diver = scratch + 0x140;
    /// In the module "plugin": r0 += its own address + 8.
    static constexpr u32 plugin_function = 0x40;
    /// On a page of its own. r6 has this address at first.
    static constexpr u32 data = scratch + 0x8000;

    enum class Engine { interpreter, calls_leave, calls_in_place, loops_skipped };

    explicit HandmadeConsole(Engine engine = Engine::loops_skipped);

    /// Only copies the module's code there.
    void load_plugin(u32 base);
    /// Gives the mutex that `locker` then uses.
    core::Handle prepare_locker();

    /// Runs the main thread from there until the process ends; false when it does not within 20 frames.
    bool run_from(u32 address);

    core::CodeRegistry& registry() { return system.recompiled.registry.value(); }

private:
    base::DynamicLibrary library;
};
