// Plays a tone in each format and at three rates, from one buffer and then from small ones that follow each
// other. Both sound the same.
#include "sound.h"

enum { PERIOD = 32, LENGTH = 245 * PERIOD, ADPCM_FRAME = 14, ADPCM_FRAME_SIZE = 8, ADPCM_ONE = 2048 };
/// Ends in the middle of a period, and at the end of an ADPCM frame.
enum { PIECE = 20 * ADPCM_FRAME };

/// Each sample of the tone is 2 cos(1/32 turn) times the last one, less the one before.
enum { FIRST_COEFFICIENT = 4017, SECOND_COEFFICIENT = -ADPCM_ONE };

typedef struct {
    i32 last, before;
} History;

/// Gives the sum of the squared errors.
static u64 encode_frame(const i16* samples, u32 scale, History* history, u8* frame) {
    u64 error = 0;
    frame[0] = scale;
    for (u32 i = 0; i < ADPCM_FRAME; ++i) {
        const i32 step = ADPCM_ONE << scale;
        const i32 guess = FIRST_COEFFICIENT * history->last + SECOND_COEFFICIENT * history->before;
        i32 nibble = (samples[i] * ADPCM_ONE - guess + 8 * step + step / 2) / step - 8;
        nibble = nibble < -8 ? -8 : nibble > 7 ? 7 : nibble;
        u8* const pair = &frame[1 + i / 2];
        *pair = i % 2 ? *pair | (nibble & 15) : nibble << 4;

        const i32 decoded = (nibble * step + guess + ADPCM_ONE / 2) >> 11;
        *history = (History){decoded, history->last};
        error += (i64)(decoded - samples[i]) * (decoded - samples[i]);
    }
    return error;
}

static void encode_adpcm(const i16* samples, u8* frames) {
    History history = {0, 0};
    for (u32 i = 0; i < LENGTH / ADPCM_FRAME; ++i, samples += ADPCM_FRAME, frames += ADPCM_FRAME_SIZE) {
        u64 least = ~0ull;
        History best = history;
        for (u32 scale = 0; scale < 12; ++scale) {
            History after = history;
            u8 frame[ADPCM_FRAME_SIZE];
            const u64 error = encode_frame(samples, scale, &after, frame);
            if (error >= least) continue;
            least = error;
            best = after;
            for (u32 k = 0; k < ADPCM_FRAME_SIZE; ++k) frames[k] = frame[k];
        }
        history = best;
    }
}

static void play(SampleFormat format, float rate, const u8* samples, u32 piece) {
    static const u32 sizes[] = {ADPCM_FRAME, 2 * ADPCM_FRAME, ADPCM_FRAME_SIZE};
    reset_voice(0, format, FIRST_COEFFICIENT, SECOND_COEFFICIENT);
    start_voice(0, rate, 1, 1);
    u32 next = 0;
    do {
        // Four buffers at first, and then one more in each frame.
        for (u32 i = 0; i < (next ? 1 : 4) && next < LENGTH; ++i, next += piece)
            queue_buffer(0, 1 + next / piece, samples + next / ADPCM_FRAME * sizes[format], piece, false);
        sound_frame();
    } while (voice_report(0).playing);
}

int main(void) {
    open_sound();
    i16* const pcm16 = allocate_linear(LENGTH * sizeof(i16));
    u8 *const pcm8 = allocate_linear(LENGTH), *const adpcm = allocate_linear(LENGTH);
    make_sine(pcm16, LENGTH, LENGTH / PERIOD, 16000);
    for (u32 i = 0; i < LENGTH; ++i) pcm8[i] = pcm16[i] >> 8;
    encode_adpcm(pcm16, adpcm);

    static const u32 rates[] = {32000, 22050, 44100};
    static const char* const names[] = {"8 bits", "16 bits", "ADPCM"};
    const void* const samples[] = {pcm8, pcm16, adpcm};
    for (u32 i = 0; i < COUNT_OF(rates); ++i) {
        for (SampleFormat format = SAMPLES_PCM8; format <= SAMPLES_ADPCM; ++format) {
            print("%s at %u Hz", names[format], rates[i]);
            play(format, rates[i] / 32728.498f, samples[format], LENGTH);
            play(format, rates[i] / 32728.498f, samples[format], PIECE);
        }
    }
    return 0;
}
