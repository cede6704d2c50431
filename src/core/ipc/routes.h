// Who answers a request, by the name of its service. routes.cpp holds the only list of service names.
#pragma once

#include <string_view>

#include "core/ipc/ipc.h"

namespace core {

/// The answer to a network service's unknown commands: a made-up success would have the title wait for a
/// network that is not there.
struct Refusal {
    std::string_view label;
    ResultCode result;
};

struct Route {
    std::string_view service;
    /// Null for a service of which no command is known.
    Handler* handler = nullptr;
    /// Null where an unknown command succeeds.
    const Refusal* refusal = nullptr;
};

/// Names match byte for byte. An unknown name gets a route with neither handler nor refusal.
Route find_route(std::string_view service);

} // namespace core
