/*
 * Drives the sound processor through memory that it shares with the title. open_sound loads the
 * firmware and start_processor learns where the shared structures are; reset_voice, start_voice
 * and queue_buffer then write settings into the region for the next frame. sound_frame hands that
 * region over, waits, and moves on to the other one, where voice_report finds the results. Since
 * `next_frame` selects the region, a pointer from `structure` must not be kept across sound_frame.
 */
#include "sound.h"

enum {
    CONVERT_ADDRESS = 0x0C,
    WRITE_PIPE = 0x0D,
    GET_PIPE_SIZE = 0x0F,
    READ_PIPE = 0x10,
    LOAD_COMPONENT = 0x11,
    UNLOAD_COMPONENT,
    REGISTER_EVENT = 0x15
};
enum { INITIALIZE, SHUT_DOWN, WAKE_UP, SLEEP };
enum { AUDIO_PIPE = 2, REGION_DISTANCE = 0x20000 };

/// In the order in which the audio pipe lists them.
enum { FRAME_COUNTER, VOICE_CONFIGS, VOICE_STATUSES, COEFFICIENTS, MIXER_CONFIG, STRUCTURE_COUNT };

enum {
    CHANGED_ENABLE = 1 << 16,
    CHANGED_RATE = 1 << 18,
    CHANGED_QUEUE = 1 << 19,
    CHANGED_GAINS = 1 << 25,
    /// All settings but the buffers.
    CHANGED_SETTINGS = 0x3FE70017,
    CHANGED_MASTER_VOLUME = 1 << 16,
};

// Address and length are stored with their halves swapped, see swap_halves.
typedef struct {
    u32 address, length;
    u16 adpcm[3];
    u8 history_valid, looping;
    u16 id, unused;
} QueueEntry;

// The bits in `changed` announce which settings are new, so each write to a field here goes with
// its flag.
typedef struct {
    u32 changed;
    float gains[3][4], rate;
    u16 interpolation, filters[8], queue_mask;
    QueueEntry queue[4];
    u32 unused;
    u16 enable, sync;
    u32 inline_buffer[4];
    u16 format, inline_rest[5];
} VoiceConfig;
_Static_assert(sizeof(VoiceConfig) == 192, "the sound processor's layout");

typedef struct {
    u8 on, buffer_changed;
    u16 sync;
    u32 position;
    u16 buffer, previous_buffer;
} VoiceStatus;

typedef struct {
    u32 changed;
    float master_volume;
} MixerConfig;

static Handle dsp, interrupt;
static u32 structures[STRUCTURE_COUNT];
/// Even frames are written to region 0, odd ones to region 1.
static u16 next_frame = 2;

/// A structure of the region that takes the next frame's settings, and holds the last frame's reports.
static volatile void* structure(u32 which) {
    return (volatile void*)(structures[which] + next_frame % 2 * REGION_DISTANCE);
}

// The sound processor takes 32-bit values with the high half first: 0x00012345 is stored as
// 0x23450001. Swapping twice gives the value back, so this serves for both writing and reading.
static u32 swap_halves(u32 value) {
    return value << 16 | value >> 16;
}

// Linear memory appears at 0x30000000 or at 0x14000000, and both stand for physical memory from
// 0x20000000 on. So 0x14001000 and 0x30001000 both give 0x20001000.
static u32 physical_address(const void* linear) {
    const u32 address = (u32)linear;
    return address - (address >= 0x30000000 ? 0x30000000 : 0x14000000) + 0x20000000;
}

static void change_state(u32 state) {
    // Cleared before the request, so that a signal left from earlier cannot end the wait below too
    // soon.
    svc_clear_event(interrupt);
    REQUEST(dsp, ipc_header(WRITE_PIPE, 2, 2), AUDIO_PIPE, 4, ipc_static_buffer(4, 1), (u32)&state);
    svc_wait_synchronization(interrupt, FOREVER);
}

/// The sound processor lists its structures each time it starts.
static void start_processor(u32 state) {
    change_state(state);
    // Static, because the thread's receive buffer entry still points here after the function
    // returns.
    static u16 list[16];
    set_receive_buffer(0, list, sizeof list);
    u32 size = 0;
    while (size < sizeof list) size = REQUEST(dsp, ipc_header(GET_PIPE_SIZE, 2, 0), AUDIO_PIPE, 0)[2];
    REQUEST(dsp, ipc_header(READ_PIPE, 3, 0), AUDIO_PIPE, 0, sizeof list);
    // Word 0 of the list is skipped; the structures' addresses follow from word 1 on and have to
    // be converted before the title can use them.
    for (u32 i = 0; i < STRUCTURE_COUNT; ++i)
        structures[i] = REQUEST(dsp, ipc_header(CONVERT_ADDRESS, 1, 0), list[1 + i])[2];

    volatile MixerConfig* mixer = structure(MIXER_CONFIG);
    mixer->master_volume = 1;
    mixer->changed = CHANGED_MASTER_VOLUME;
}

void open_sound(void) {
    dsp = open_service("dsp::DSP");
    must(REQUEST(dsp, ipc_header(LOAD_COMPONENT, 3, 2), 0, 0, 0, 0, 0)[1], "loading the sound firmware");
    must(svc_create_event(&interrupt, RESET_ONE_SHOT), "creating the sound event");
    // The event must be registered before start_processor, whose change_state waits for it.
    REQUEST(dsp, ipc_header(REGISTER_EVENT, 2, 2), 2, AUDIO_PIPE, IPC_COPIED_HANDLE, interrupt);
    start_processor(INITIALIZE);
}

void close_sound(void) {
    change_state(SHUT_DOWN);
    REQUEST(dsp, ipc_header(UNLOAD_COMPONENT, 0, 0));
    must(svc_close_handle(interrupt), "closing the sound event");
    must(svc_close_handle(dsp), "closing the sound service");
}

void sleep_sound(void) {
    change_state(SLEEP);
}

void wake_sound(void) {
    start_processor(WAKE_UP);
}

void reset_voice(u32 voice, SampleFormat format, i16 first_coefficient, i16 second_coefficient) {
    volatile i16* coefficients = (volatile i16*)structure(COEFFICIENTS) + 16 * voice;
    for (u32 i = 0; i < 16; ++i) coefficients[i] = 0;
    coefficients[0] = first_coefficient;
    coefficients[1] = second_coefficient;
    // Fields not named here become 0, which switches the voice off and empties its queue mask. The
    // format keeps 1 in its low bits and the sample format above them, so SAMPLES_PCM16 gives 1 |
    // 1 << 2 = 5.
    volatile VoiceConfig* config = (volatile VoiceConfig*)structure(VOICE_CONFIGS) + voice;
    *config = (VoiceConfig){.changed = CHANGED_SETTINGS, .rate = 1, .format = 1 | format << 2};
}

void start_voice(u32 voice, float rate, float left_gain, float right_gain) {
    volatile VoiceConfig* config = (volatile VoiceConfig*)structure(VOICE_CONFIGS) + voice;
    config->rate = rate;
    config->gains[0][0] = left_gain;
    config->gains[0][1] = right_gain;
    config->enable = true;
    // Flags are added rather than assigned, so those that reset_voice set for the same frame
    // survive.
    config->changed |= CHANGED_RATE | CHANGED_GAINS | CHANGED_ENABLE;
}

void queue_buffer(u32 voice, u16 id, const void* samples, u32 length, bool looping) {
    volatile VoiceConfig* config = (volatile VoiceConfig*)structure(VOICE_CONFIGS) + voice;
    // Takes the lowest free entry: with a mask of 0b0011, the first clear bit is 2. Four buffers
    // use up the entries.
    const u32 entry = __builtin_ctz(~config->queue_mask) % COUNT_OF(config->queue);
    config->queue[entry] = (QueueEntry){.address = swap_halves(physical_address(samples)),
                                        .length = swap_halves(length),
                                        .looping = looping,
                                        .id = id};
    config->queue_mask |= 1 << entry;
    config->changed |= CHANGED_QUEUE;
}

void sound_frame(void) {
    // The order matters: the event is cleared first so that the new frame's signal is not lost,
    // and the counter is written after all settings because it hands the region over.
    svc_clear_event(interrupt);
    *(volatile u16*)structure(FRAME_COUNTER) = next_frame;
    // Wrapping from 65535 to 0 still goes from odd to even, so the regions keep alternating.
    ++next_frame;
    svc_wait_synchronization(interrupt, FOREVER);
}

VoiceReport voice_report(u32 voice) {
    const volatile VoiceStatus* status = (volatile VoiceStatus*)structure(VOICE_STATUSES) + voice;
    return (VoiceReport){status->on, status->buffer_changed, status->buffer, status->previous_buffer,
                         swap_halves(status->position)};
}

// Uses sin(a + step) = 2 cos(step) sin(a) - sin(a - step). With 4 samples and 1 period the step is
// a quarter turn, giving about 0, amplitude, 0, -amplitude. The length must not be 0, and the
// amplitude must fit an i16.
void make_sine(i16* samples, u32 length, u32 periods, float amplitude) {
    // Each sample follows from the two before it; only the first step's sine and cosine need their series.
    const double step = 2 * 3.14159265358979 * periods / length;
    // `term` is step^power / power!. Odd powers add to the sine and even ones to the cosine, with
    // a minus for powers 2, 3, 6, 7 and so on.
    double sine = 0, cosine = 0, term = 1;
    for (int power = 0; power < 24; term *= step / ++power)
        *(power % 2 ? &sine : &cosine) += power & 2 ? -term : term;

    // The sample before the first is sin(-step), which is -sine.
    double before = -sine, now = 0;
    for (u32 i = 0; i < length; ++i) {
        samples[i] = (i16)(now * amplitude);
        const double next = 2 * cosine * now - before;
        before = now;
        now = next;
    }
}
