#include "core/ipc/routes.h"

#include <algorithm>

#include "core/services/am.h"
#include "core/services/apt/apt.h"
#include "core/services/boss.h"
#include "core/services/camera/cam.h"
#include "core/services/cecd.h"
#include "core/services/cfg.h"
#include "core/services/dsp/dsp_service.h"
#include "core/services/err.h"
#include "core/services/frd.h"
#include "core/services/fs/service.h"
#include "core/services/gsp/gsp.h"
#include "core/services/input/hid.h"
#include "core/services/input/ir_rst.h"
#include "core/services/input/ir_user.h"
#include "core/services/ldr_ro.h"
#include "core/services/mic.h"
#include "core/services/misc.h"
#include "core/services/nfc.h"
#include "core/services/srv.h"
#include "core/services/wireless/dlp.h"
#include "core/services/wireless/uds.h"
#include "core/services/y2r/y2r.h"

namespace core {

namespace {

constexpr Refusal not_connected{"NOT_CONNECTED", {0xC8809C0C}};
constexpr Refusal wireless_off{"WIRELESS_OFF", {0xC9411002}};

// clang-format off
constexpr Route routes[] = {
    {"srv:",        srv_handle},
    {"srv:pm",      srv_handle},
    {"fs:USER",     fs_session_handle},
    {"FSFile",      fs_session_handle},
    {"FSDirectory", fs_session_handle},
    {"ldr:ro",      ldr_ro_handle},
    {"gsp::Gpu",    gsp_gpu_handler},
    {"APT:U",       apt_handle},
    {"APT:A",       apt_handle},
    {"APT:S",       apt_handle},
    {"hid:USER",    hid_handle},
    {"hid:SPVR",    hid_handle},
    {"ir:USER",     ir_user_handle},
    {"ir:rst",      ir_rst_handle},
    {"cfg:u",       cfg_handle},
    {"cfg:s",       cfg_handle},
    {"cfg:i",       cfg_handle},
    {"err:f",       err_handle},
    {"frd:u",       frd_handle,                       &not_connected},
    {"frd:a",       frd_handle,                       &not_connected},
    {"nfc:u",       nfc_handle},
    {"nfc:m",       nfc_handle},
    {"cecd:u",      cecd_handle},
    {"cecd:s",      cecd_handle},
    {"boss:U",      boss_handle},
    {"boss:P",      boss_handle},
    {"am:app",      am_handle},
    {"dsp::DSP",    dsp_service},
    {"cam:u",       cam_service},
    {"cam:s",       cam_service},
    {"mic:u",       mic_service},
    {"y2r:u",       y2r_service},
    {"ac:u",        misc_handle<connection_commands>, &not_connected},
    {"ac:i",        misc_handle<connection_commands>, &not_connected},
    {"ptm:u",       misc_handle<power_commands>},
    {"ptm:s",       misc_handle<power_commands>},
    {"ptm:sysm",    misc_handle<power_commands>},
    {"ptm:play",    misc_handle<power_commands>},
    {"ssl:C",       misc_handle<ssl_commands>,        &not_connected},
    {"ndm:u",       misc_handle<network_daemon_commands>},
    {"act:u",       misc_handle<only_initialize>,     &not_connected},
    {"act:a",       misc_handle<only_initialize>,     &not_connected},
    {"http:C",      misc_handle<only_initialize>,     &not_connected},
    {"nim:s",       nullptr,                          &not_connected},
    {"nim:u",       nullptr,                          &not_connected},
    {"nim:aoc",     nullptr,                          &not_connected},
    {"olv:u",       nullptr,                          &not_connected},
    {"nwm::UDS",    uds_handler,                      &wireless_off},
    {"dlp:SRVR",    dlp_srvr_handler,                 &wireless_off},
};
// clang-format on

} // namespace

Route find_route(std::string_view service) {
    const auto route = std::ranges::find(routes, service, &Route::service);
    return route != std::end(routes) ? *route : Route{service};
}

} // namespace core
