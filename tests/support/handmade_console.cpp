/*
 * Puts guest code exported by the handmade library into a console's memory, and installs the
 * library's native code for it unless the interpreter is to do all the work. Tests then set
 * registers and call `run_from` with the address of a routine.
 */
#include "support/handmade_console.h"

#include "core/loader/library.h"
#include "support/fixtures.h"
#include "support/titles.h"

using namespace core;

namespace {

std::span<const u8> exported_bytes(const base::DynamicLibrary& library, const char* name, size_t size) {
    return {static_cast<const u8*>(*library.symbol(name)), size};
}

} // namespace

HandmadeConsole::HandmadeConsole(Engine engine)
    : BareConsole({.spin_detection = engine == Engine::loops_skipped}),
      library(*base::DynamicLibrary::open(handmade_library())) {
    // One copy covers all routines from `scratch` to the end of `diver`, 0x180 bytes.
    memory.write_bytes(scratch, exported_bytes(library, "guest_executable", diver + 0x40 - scratch));
    cpu.r[6] = data;
    // Without installed code there is no registry to set up.
    if (engine == Engine::interpreter) return;
    install_code(system, *contract::open_library(handmade_library()));
    registry().answers_in_place = engine != Engine::calls_leave;
}

void HandmadeConsole::load_plugin(u32 base) {
    memory.write_bytes(base + plugin_function, exported_bytes(library, "guest_plugin", 8));
}

Handle HandmadeConsole::prepare_locker() {
    const Handle mutex = kernel.create_object(Mutex{}, "lock").handle;
    write_words(data, {mutex});
    // `locker` waits for r2 handles at r6, here the one mutex just written to `data`.
    cpu.r[2] = 1;
    return mutex;
}

bool HandmadeConsole::run_from(u32 address) {
    cpu.r[cpu::reg_pc] = address;
    return run_frames(system, 20) == StepOutcome::exited;
}
