// The picture: the top screen is a board with a marker for each player, and the bottom screen has the colour
// of this console's own.
#pragma once

#include "runtime.h"

enum { COLUMNS = 10, ROWS = 6 };

typedef struct {
    u8 column, row;
} Place;

void open_field(void);

/// Node 0 clears the place.
void draw_marker(Place place, u32 node);

void show_own_node(u32 node);
