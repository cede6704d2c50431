// Who answers a request, by the name of its service. routes.cpp holds the only list of service names.
#pragma once

#include <string_view>

#include "core/ipc/ipc.h"

namespace core {

/// The answer to a service's unknown commands, where a made-up success would have the title wait for what
/// never comes: for a network, or for an event whose handle is 0.
struct Refusal {
    ResultCode result;
    /// The result's name for the log, if the service needs a network.
    std::string_view network_error;
};

struct Route {
    std::string_view service;
    /// Null for a service of which no command is known.
    Handler* handler = nullptr;
    /// Null where unknown commands succeed, which is enough for most of what titles tell a service.
    const Refusal* refusal = nullptr;
};

/// Names match byte for byte. An unknown name gets a route with neither handler nor refusal.
Route find_route(std::string_view service);

} // namespace core
