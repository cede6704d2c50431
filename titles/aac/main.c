// Has the sound processor decode the SD card's "/stream" into "/left" and "/right", and prints each reply.
// "/requests" holds the size of each piece of the stream as a word; a size of 0 resets the decoder.
#include "gsp.h"
#include "ipc.h"
#include "sd.h"

enum { WRITE_PIPE = 0x0D, READ_PIPE = 0x10, REGISTER_EVENT = 0x15, BINARY_PIPE = 3 };
enum { CODEC_AAC = 1, RESET = 0, DECODE = 1 };
enum { MAX_SAMPLES = 1 << 19 };

typedef struct {
    u16 codec, command;
    u32 unused, address, size, left, right, more_unused[2];
} Request;

typedef struct {
    u16 codec, command;
    u32 result, rate_code, channels, size, unused[2], samples;
} Reply;

static Handle dsp, answered;

static Reply ask(Request request) {
    REQUEST(dsp, ipc_header(WRITE_PIPE, 2, 2), BINARY_PIPE, sizeof request,
            ipc_static_buffer(sizeof request, 1), (u32)&request);
    must(svc_wait_synchronization(answered, FOREVER), "waiting for the decoder");

    static Reply reply;
    set_receive_buffer(0, &reply, sizeof reply);
    REQUEST(dsp, ipc_header(READ_PIPE, 3, 0), BINARY_PIPE, 0, sizeof reply);
    must(-reply.result, "decoding");
    return reply;
}

int main(void) {
    dsp = open_service("dsp::DSP");
    must(svc_create_event(&answered, RESET_ONE_SHOT), "creating the event");
    REQUEST(dsp, ipc_header(REGISTER_EVENT, 2, 2), 2, BINARY_PIPE, IPC_COPIED_HANDLE, answered);

    u32 stream_size, requests_size, count = 0;
    const u8* stream = sd_load("/stream", &stream_size);
    const u32* const sizes = sd_load("/requests", &requests_size);
    i16* const left = allocate_linear(MAX_SAMPLES * sizeof(i16));
    i16* const right = allocate_linear(MAX_SAMPLES * sizeof(i16));

    for (u32 i = 0; i < requests_size / sizeof *sizes; stream += sizes[i++]) {
        const Reply reply = ask((Request){.codec = CODEC_AAC,
                                          .command = sizes[i] ? DECODE : RESET,
                                          .address = physical_address(stream),
                                          .size = sizes[i],
                                          .left = physical_address(left + count),
                                          .right = physical_address(right + count)});
        if (reply.command == RESET) continue;
        print("rate %u, %u channels, %u bytes, %u samples", reply.rate_code, reply.channels, reply.size,
              reply.samples);
        count += reply.samples;
    }
    sd_save("/left", left, count * sizeof(i16));
    sd_save("/right", right, count * sizeof(i16));
    return 0;
}
