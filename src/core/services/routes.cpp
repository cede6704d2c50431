/*
 * Finds a service's handler by walking one constant table from the top. Related names share a
 * handler: open files and directories, for example, go to the same one as "fs:USER".
 */
#include "core/services/routes.h"

#include "core/services/am.h"
#include "core/services/apt/apt.h"
#include "core/services/boss.h"
#include "core/services/cecd.h"
#include "core/services/cfg.h"
#include "core/services/dsp/dsp_service.h"
#include "core/services/err.h"
#include "core/services/frd.h"
#include "core/services/fs/service.h"
#include "core/services/gsp.h"
#include "core/services/hid.h"
#include "core/services/ir_rst.h"
#include "core/services/ir_user.h"
#include "core/services/ldr_ro.h"
#include "core/services/misc.h"
#include "core/services/nfc.h"
#include "core/services/srv.h"

namespace {

// The names are string literals, so the views stay valid for the whole run. A handler receives the
// system, the request and its header but not the service name, so one that serves several names
// cannot tell them apart by its arguments.
struct Route {
    std::string_view service;
    Handler* handler;
};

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
    {"frd:u",       frd_handle},
    {"frd:a",       frd_handle},
    {"nfc:u",       nfc_handle},
    {"nfc:m",       nfc_handle},
    {"cecd:u",      cecd_handle},
    {"cecd:s",      cecd_handle},
    {"boss:U",      boss_handle},
    {"boss:P",      boss_handle},
    {"am:app",      am_handle},
    {"dsp::DSP",    dsp_service},
};
// clang-format on

} // namespace

// Whole names are compared, so "srv:" does not catch "srv:pm", and the order of the rows is free
// as long as no name appears twice.
Handler* find_handler(std::string_view service) {
    for (const Route& route : routes) {
        if (route.service == service) return route.handler;
    }
    return misc_handle;
}
