// Opening, joining and leaving rooms, and keeping the running console in the one that the player is in. None
// of it waits for the network; what goes wrong ends in the message window.
#pragma once

#include <string_view>

namespace frontend {

struct App;

/// Opens a room with the name and port of the settings and the password of the window, and joins it. Like
/// `join_room`, it does nothing while a join is under way.
void open_room_on_port(App& app);

/// Begins to join. The room that the player is in is left only once the new one has answered.
void join_room(App& app, std::string_view address);

/// Also closes a room that was opened here. A title runs on, and is told.
void leave_room(App& app);

/// What YRB_UDS_MODE and its companions ask for, at the start of the program.
void enter_room_from_environment(App& app);

/// Once a frame: finishes a join, notices that the room is gone, and looks after Download Play.
void poll_room(App& app);

/// Before a title is started or dropped: takes the console, or else the Download Play guest, out of the room,
/// and tells those it played with.
void unlink_room(App& app);

/// After a title was started or dropped: links it to the room, and tells the room what is played.
void relink_room(App& app);

} // namespace frontend
