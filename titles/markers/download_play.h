// Both ends of Download Play, as a game sees them.
#pragma once

#include "radio.h"

/// Offers the card's child to the room.
void offer_child(void);

/// Once a frame after that: gives the child to the first guest who comes, and starts the game for it.
void serve_guests(const Invitation* invitation);

/// What the system tells a child about the host that it came from.
Invitation read_invitation(void);
