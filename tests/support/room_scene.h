// A room that exists only as data, for showing the Multiplayer window all that it can show.
#pragma once

#include "frontend/multiplayer/view.h"

/// A room that is hosted here. Of its three offers the second is full, and the third has neither name nor
/// icon.
frontend::RoomView made_up_room();
