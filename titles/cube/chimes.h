// A soft bell for each face of the cube. The six notes are pentatonic, so any of them sound well together.
#pragma once

#include "runtime.h"

void create_chimes(void);

/// `loudness` from 0 to 1. Waits for the sound processor, for up to a third of a frame.
void ring_chime(u32 face, float loudness);
