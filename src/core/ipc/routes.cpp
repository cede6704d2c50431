/*
 * Maps each service name to the function that answers its requests and to the refusal, if there is
 * one, for commands that function does not know. dispatch_ipc asks find_route for every request,
 * tries the handler and turns to the refusal when the handler is null or returns false. With no
 * refusal either, the title is told success, followed by zeros. Several names may share one
 * handler, and handlers that need to tell them apart can read the name in the request's target.
 * Routes hold plain pointers to the refusals below, which therefore must be constants that last as
 * long as the program.
 */
#include "core/ipc/routes.h"

#include <algorithm>

#include "core/ipc/answers.h"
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

// The name is more than a label: being non-empty, it makes log_unknown write the network warning
// instead of the one that lists parameters.
constexpr Refusal offline{not_connected, "NOT_CONNECTED"};
// Rows that pair this with a null handler refuse every command; those with a handler refuse only
// what it leaves unanswered.
constexpr Refusal wireless_off{{0xC9411002}, "WIRELESS_OFF"};
// Without a network name, an unknown command is logged as unimplemented, with its parameters,
// while the title still receives this result.
constexpr Refusal no_messages{no_such_message_box};
// Its one row has no handler, so every request to that service gets this result and none gets the
// made-up success.
constexpr Refusal not_implemented{{0xD8C003F4}};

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
    {"frd:u",       frd_handle,                       &offline},
    {"frd:a",       frd_handle,                       &offline},
    {"nfc:u",       nfc_handle},
    {"nfc:m",       nfc_handle},
    {"cecd:u",      cecd_handle,                      &no_messages},
    {"cecd:s",      cecd_handle,                      &no_messages},
    {"boss:U",      boss_handle},
    {"boss:P",      boss_handle},
    {"am:app",      am_handle},
    {"dsp::DSP",    dsp_service},
    {"cam:u",       cam_service},
    {"cam:s",       cam_service},
    {"mic:u",       mic_service},
    {"y2r:u",       y2r_service},
    {"ac:u",        misc_handle<connection_commands>, &offline},
    {"ac:i",        misc_handle<connection_commands>, &offline},
    {"ptm:u",       misc_handle<power_commands>},
    {"ptm:s",       misc_handle<power_commands>},
    {"ptm:sysm",    misc_handle<power_commands>},
    {"ptm:play",    misc_handle<power_commands>},
    {"ssl:C",       misc_handle<ssl_commands>,        &offline},
    {"soc:U",       misc_handle<socket_commands>,     &offline},
    {"ps:ps",       misc_handle<process_commands>},
    {"ndm:u",       misc_handle<network_daemon_commands>},
    {"act:u",       misc_handle<only_initialize>,     &offline},
    {"act:a",       misc_handle<only_initialize>,     &offline},
    {"http:C",      misc_handle<only_initialize>,     &offline},
    {"nim:s",       nullptr,                          &offline},
    {"nim:u",       nullptr,                          &offline},
    {"nim:aoc",     nullptr,                          &offline},
    {"olv:u",       nullptr,                          &offline},
    {"nwm::UDS",    uds_handler,                      &wireless_off},
    {"dlp:SRVR",    dlp_srvr_handler,                 &wireless_off},
    {"dlp:CLNT",    nullptr,                          &wireless_off},
    {"dlp:FKCL",    nullptr,                          &wireless_off},
    {"mvd:STD",     nullptr,                          &not_implemented},
};
// clang-format on

} // namespace

// Searches from the top and compares whole names, so if a name were listed twice, the later row
// would never be reached.
Route find_route(std::string_view service) {
    const auto route = std::ranges::find(routes, service, &Route::service);
    // A found route is a copy whose name and refusal point to constants, so it can be kept. The
    // fallback borrows the caller's `service` text and is good only as long as that text. For
    // example, "cfg:u" gives cfg_handle and no refusal, while "CFG:U" matches nothing and gives
    // two null pointers, so dispatch_ipc answers it with success and zeros.
    return route != std::end(routes) ? *route : Route{service};
}

} // namespace core
