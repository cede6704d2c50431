// The whole emulated console as one value. The front end owns one for each running title and drives it
// through `run_frame` (core/run_loop.h), always on the main thread. Every member is declared in a header of
// its own; only .cpp files include this one, after their other headers.
#pragma once

#include "core/boot_config.h"
#include "core/cheats/cheat.h"
#include "core/cro/registry.h"
#include "core/diagnostics.h"
#include "core/frame_end.h"
#include "core/host_sources.h"
#include "core/idle.h"
#include "core/ipc/ipc.h"
#include "core/kernel/kernel.h"
#include "core/kernel/svc.h"
#include "core/loader/loader.h"
#include "core/recompiled/registry.h"
#include "core/run_loop.h"
#include "core/screens.h"
#include "core/services/apt/apt.h"
#include "core/services/boss.h"
#include "core/services/camera/cam.h"
#include "core/services/cecd.h"
#include "core/services/dsp/dsp_service.h"
#include "core/services/fs/service.h"
#include "core/services/gsp/gsp.h"
#include "core/services/input/hid.h"
#include "core/services/input/ir_rst.h"
#include "core/services/input/ir_user.h"
#include "core/services/ldr_ro.h"
#include "core/services/mic.h"
#include "core/services/nfc.h"
#include "core/services/srv.h"
#include "core/services/wireless/dlp.h"
#include "core/services/wireless/uds.h"
#include "core/services/y2r/y2r.h"
#include "cpu/cpu.h"
#include "gpu/gpu.h"
#include "memory/memory.h"

namespace core {

struct System {
    /// A console that is switched on and has no title yet.
    explicit System(BootConfig boot_config);

    BootConfig config;

    // The machine.
    cpu::Cpu cpu;
    memory::Memory memory;
    gpu::Gpu gpu;
    Kernel kernel;
    SvcState svc;

    // The title and its code.
    LoadedTitle title;
    CroRegistry modules;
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

    // The services. The frame's input is `hid.input`.
    SrvState srv;
    AptState apt;
    GspState gsp;
    HidState hid;
    FsService fs;
    DspState dsp;
    IrUserState ir_user;
    IrRstState ir_rst;
    Y2rParams y2r;
    NfcState nfc;
    CecdState cecd;
    BossState boss;
    CameraState camera;
    MicState mic;
    HostSources sources;
    UdsState uds;
    DlpServer dlp;
    /// While the console is in a room; see `set_room_link`.
    std::optional<RoomLink> room_link;
    LdrRoState ldr_ro;
    IpcState ipc;
};

} // namespace core
