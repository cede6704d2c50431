// A small sound library: it starts the sound processor and plays mono buffers on its voices. Changes take
// effect with the next `sound_frame`.
#pragma once

#include "ipc.h"

enum { SOUND_RATE = 32728, SOUND_FRAME_LENGTH = 160 };

typedef struct {
    bool playing, buffer_changed;
    u16 buffer, previous_buffer;
    u32 position;
} VoiceReport;

typedef enum { SAMPLES_PCM8, SAMPLES_PCM16, SAMPLES_ADPCM } SampleFormat;

void open_sound(void);
void close_sound(void);

/// These two give the sound processor up and take it back. An applet or the home menu has it while it is in
/// front.
void sleep_sound(void);
void wake_sound(void);

/// Stops a voice and announces all its settings, as most titles do before each sound. Before the first call,
/// a voice's buffers hold 16-bit samples. The coefficients are those of the ADPCM predictor 0, in 2048ths.
void reset_voice(u32 voice, SampleFormat format, i16 first_coefficient, i16 second_coefficient);

/// Switches a voice on, at `rate` source samples for each one played.
void start_voice(u32 voice, float rate, float left_gain, float right_gain);

/// The samples must be in linear memory. Up to four buffers a voice and frame; the smallest id plays first.
void queue_buffer(u32 voice, u16 id, const void* samples, u32 length, bool looping);

/// Hands the changes to the sound processor and waits until it has made a frame with them.
void sound_frame(void);

/// What the last frame said of a voice.
VoiceReport voice_report(u32 voice);

/// Fills `length` samples with a whole number of periods of a sine.
void make_sine(i16* samples, u32 length, u32 periods, float amplitude);
