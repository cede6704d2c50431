#include "core/services/routes.h"

#include "core/services/gsp.h"
#include "core/services/srv.h"

namespace {

struct Route {
    std::string_view service;
    Handler* handler;
};

// clang-format off
constexpr Route routes[] = {
    {"srv:",   srv_handle},
    {"srv:pm", srv_handle},
    {"gsp::Gpu", gsp_gpu_handler},
};
// clang-format on

} // namespace

Handler* find_handler(std::string_view service) {
    for (const Route& route : routes) {
        if (route.service == service) return route.handler;
    }
    return nullptr;
}
