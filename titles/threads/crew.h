// Helper threads for one scene of the title, and ways to say what they did.
#pragma once

#include "svc.h"

enum { urgent = 0x20, main_priority = 0x30, relaxed = 0x38 };

/// Eight at most between two calls of `join_all`.
Handle spawn(void (*entry)(u32), u32 argument, u32 priority);
/// Waits for every thread that was spawned.
void join_all(void);

/// Letters in the order in which threads reach them. Taking the marks clears them.
void mark(u32 letter);
const char* take_marks(void);

/// The time since the last call, rounded.
u32 lap_ms(void);

const char* result_name(Result result);
/// What a wait with a time-out of 0 would say.
const char* peek(Handle object);
