// What the title's threads and its module share.
#pragma once

#include "romfs.h"

u32 mix(u32 sum, u32 value);

/// Mixes a value and the clock into the tally, so that it shows the order and time of every event.
void note(u32 value);
u32 tally(void);

void start_helpers(const RomFs* romfs);

/// A thread that sleeps for a few frames and ends. The one before must have ended.
void send_messenger(u32 message);
