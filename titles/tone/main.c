// Plays three notes from three queued buffers, and prints what the sound processor reports of them.
#include "sound.h"

enum { NOTE_LENGTH = SOUND_RATE / 4 };

int main(void) {
    // Periods in a quarter of a second: 440, 660 and 880 Hz.
    static const u32 notes[] = {110, 165, 220};

    open_sound();
    i16* const samples = allocate_linear(COUNT_OF(notes) * NOTE_LENGTH * sizeof(i16));
    for (u32 i = 0; i < COUNT_OF(notes); ++i) {
        i16* const note = samples + i * NOTE_LENGTH;
        make_sine(note, NOTE_LENGTH, notes[i], 20000);
        queue_buffer(0, 1 + i, note, NOTE_LENGTH, false);
    }
    start_voice(0, 1, 0.5f, 0.25f);

    for (u32 frame = 0;; ++frame) {
        sound_frame();
        const VoiceReport report = voice_report(0);
        if (report.buffer_changed)
            print("frame %u: %s, buffer %u after %u\n", frame, report.playing ? "playing" : "stopped",
                  report.buffer, report.previous_buffer);
        if (!report.playing) return 0;
    }
}
