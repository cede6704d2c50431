// The whole emulated console as one value. The front end owns one for each running title and drives it
// through `run_frame` (core/run_loop.h), always on the main thread. Every member is declared in a header of
// its own; only .cpp files include this one, after their other headers.
#pragma once

#include "core/boot_config.h"
#include "core/cheats/cheat.h"
#include "core/console_parts.h"
#include "core/diagnostics.h"
#include "core/frame_end.h"
#include "core/host_sources.h"
#include "core/idle.h"
#include "core/kernel/svc.h"
#include "core/loader/loader.h"
#include "core/recompiled/registry.h"
#include "core/run_loop.h"
#include "core/screens.h"
#include "gpu/gpu.h"
#include "memory/memory.h"

namespace core {

struct System : ConsoleParts {
    /// A console that is switched on and has no title yet.
    explicit System(BootConfig boot_config);

    BootConfig config;

    // The machine, with `cpu` and `kernel`.
    memory::Memory memory;
    gpu::Gpu gpu;
    SvcState svc;

    // The title and its code.
    LoadedTitle title;
    RecompiledState recompiled;
    std::vector<Cheat> cheats;
    /// Once the title has ended its process, or broken, nothing runs any more.
    bool exited = false;
    bool faulted = false;

    // The run loop.
    RunClocks clocks;
    IdleWatch idle;
    InbetweenSchedule pacing;
    ShownScreens screens;
    Diagnostics diagnostics;

    // The computer's side of the services.
    HostSources sources;
    /// Set while the console is in a room; see `set_room_link`.
    std::optional<RoomLink> room_link;
};

} // namespace core
