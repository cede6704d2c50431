// A room: the relay through which the consoles of several players see each other. It greets members, gives
// each an address, tells all of them who is there, and copies payloads to those they are meant for, without
// looking inside. Whoever opens one joins it like anybody else.
//
// The thread "room" accepts; each connection has a thread "room member" that reads, and after the greeting a
// "room writer" for its outbox. One lock orders all that members hear, and nobody waits for a peer under it.
#pragma once

#include <memory>
#include <string>

#include "base/result.h"
#include "core/room/outbox.h"

namespace core {

struct RoomRules {
    std::string name;
    /// Empty lets everybody in.
    std::string password;
    /// How many members it takes; at least 2 whatever this says.
    size_t most = 16;
    /// The address of the interface to listen on; this one stands for all of them.
    std::string interface_address = "0.0.0.0";
    /// How long a newcomer may take to greet the room.
    std::chrono::milliseconds greeting_time = core::greeting_time;
    OutboxLimits outbox_limits;
};

struct RoomState;

/// The room is open for as long as this lives. Its end cuts every connection, and waits for no peer.
class Room {
public:
    Room(std::unique_ptr<RoomState> opened, u16 port);
    ~Room();

    /// The port that is in use, also if any free one was asked for.
    u16 port() const { return bound_port; }

private:
    std::unique_ptr<RoomState> state;
    u16 bound_port;
};

/// Port 0 is any free one.
base::Result<std::unique_ptr<Room>> room_open(u16 port, RoomRules rules);

} // namespace core
