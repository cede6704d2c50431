// A console's way into a room. What can be done with it is in client.h.
#pragma once

#include <memory>

namespace core {

struct RoomClient;

/// It may outlive its connection; what it sends is lost then.
struct RoomLink {
    std::shared_ptr<RoomClient> client;
};

} // namespace core
