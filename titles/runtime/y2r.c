#include "y2r.h"

enum { GET_END_EVENT = 0x0F, SET_COEFFICIENTS = 0x1E, START = 0x26, SET_PACKAGE = 0x29 };

static const u32 set_transfer[Y2R_TRANSFER_COUNT] = {0x10, 0x11, 0x12, 0x13, 0x18};

void y2r_convert(const Y2rJob* job) {
    static Handle y2r, ended;
    if (!y2r) {
        y2r = open_service("y2r:u");
        ended = REQUEST(y2r, ipc_header(GET_END_EVENT, 0, 0))[3];
    }

    u32 words[4];
    memcpy(words, job, 12);
    REQUEST(y2r, ipc_header(SET_PACKAGE, 3, 0), words[0], words[1], words[2]);
    memcpy(words, job->coefficients, sizeof words);
    if (words[0]) REQUEST(y2r, ipc_header(SET_COEFFICIENTS, 4, 0), words[0], words[1], words[2], words[3]);
    for (u32 i = 0; i < Y2R_TRANSFER_COUNT; ++i) {
        const Y2rTransfer transfer = job->transfers[i];
        REQUEST(y2r, ipc_header(set_transfer[i], 4, 2), transfer.address, 0, transfer.unit, transfer.gap,
                IPC_COPIED_HANDLE, CURRENT_PROCESS);
    }
    REQUEST(y2r, ipc_header(START, 0, 0));
    must(svc_wait_synchronization(ended, FOREVER), "waiting for the converter");
}
