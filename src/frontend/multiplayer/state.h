// The room that the player is in, or on the way into. Only the main thread touches it.
#pragma once

#include <filesystem>
#include <memory>
#include <optional>

#include "frontend/jobs/task.h"

namespace core {
class Room;
struct DlpGuest;
struct RoomConnection;
} // namespace core

namespace frontend {

/// What the Download Play session that was last joined is for.
struct WantedChild {
    u64 title_id = 0;
    /// The games folder's copy of it, which spares the download.
    std::optional<std::filesystem::path> dlp_child_path;
};

/// Each pointer is null while there is no such thing.
struct Multiplayer {
    Multiplayer();
    Multiplayer(Multiplayer&&) noexcept;
    ~Multiplayer();

    /// The room that was opened here.
    std::unique_ptr<core::Room> room_server;
    std::unique_ptr<core::RoomConnection> room_client;

    /// Opened here and about to be joined. It closes again if that fails.
    std::unique_ptr<core::Room> opening;
    /// Joining takes seconds when the room is far or silent.
    Task<base::Result<std::unique_ptr<core::RoomConnection>>> joining;
    /// The first title waits for a room that the environment names, since it may look for one at once.
    bool holds_title = false;

    /// Set while the player is in a room and no game runs.
    std::unique_ptr<core::DlpGuest> dlp_guest;
    WantedChild wanted;
};

} // namespace frontend
