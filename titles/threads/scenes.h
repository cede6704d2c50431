// Each scene prints a few lines of expected.txt, and leaves no thread behind.
#pragma once

// scheduling.c
void show_priorities(void);
void show_own_state(void);
void show_fair_share(void);

// objects.c
void show_mutexes(void);
void show_semaphores(void);
void show_events(void);
void show_timers(void);
void show_waits_for_several(void);
void show_arbitration(void);
void show_time_outs(void);
