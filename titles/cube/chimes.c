#include "chimes.h"

#include "cube.h"
#include "sound.h"

enum { BELL_LENGTH = 2 * SOUND_RATE, ATTACK_LENGTH = SOUND_RATE / 200, VOICE_COUNT = 12 };

/// How many samples hold one period of the bell, a G of 390 Hz.
enum { PERIOD = 84 };

/// G, B, A, D, E and the G above.
static const float pitches[FACE_COUNT] = {1, 1.25f, 1.125f, 1.5f, 1.6667f, 2};

static i16* bell;

void create_chimes(void) {
    i16 tone[PERIOD], overtone[PERIOD];
    make_sine(tone, PERIOD, 1, 9000);
    make_sine(overtone, PERIOD, 3, 1800);

    // The tone and its overtone die away, the overtone much sooner.
    open_sound();
    bell = allocate_linear(BELL_LENGTH * sizeof *bell);
    float tone_level = 1, overtone_level = 1;
    for (u32 i = 0; i < BELL_LENGTH; ++i) {
        const float attack = i < ATTACK_LENGTH ? (float)i / ATTACK_LENGTH : 1;
        bell[i] = (i16)(attack * (tone_level * tone[i % PERIOD] + overtone_level * overtone[i % PERIOD]));
        tone_level *= 0.9999f;
        overtone_level *= 0.9996f;
    }
}

void ring_chime(u32 face, float loudness) {
    // The chimes come from left to right, like their faces' lamps.
    static u16 rung;
    const u32 voice = rung++ % VOICE_COUNT;
    const float right = 0.3f + 0.4f * face / (FACE_COUNT - 1);
    queue_buffer(voice, rung, bell, BELL_LENGTH, false);
    start_voice(voice, pitches[face], loudness * (1 - right), loudness * right);
    sound_frame();
}
