// The parts of a console that a saved state keeps as they are; loading one replaces them whole.
#pragma once

#include <tuple>

#include "core/cro/registry.h"
#include "core/ipc/ipc.h"
#include "core/kernel/kernel.h"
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

namespace core {

struct ConsoleParts {
    cpu::Cpu cpu;
    Kernel kernel;
    CroRegistry modules;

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
    UdsState uds;
    DlpServer dlp;
    LdrRoState ldr_ro;
    IpcState ipc;
};

/// The parts in the order in which they are saved, without `modules` and `ldr_ro`, which are saved later. If
/// a new part is not named here, this does not compile.
auto leading_parts(auto& parts) {
    auto& [cpu, kernel, modules, srv, apt, gsp, hid, fs, dsp, ir_user, ir_rst, y2r, nfc, cecd, boss, camera,
           mic, uds, dlp, ldr_ro, ipc] = parts;
    return std::tie(cpu, kernel, srv, apt, gsp, hid, fs, dsp, ir_user, ir_rst, y2r, nfc, cecd, boss, camera,
                    mic, uds, dlp, ipc);
}

} // namespace core
