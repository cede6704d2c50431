/*
 * Runs the host's side of Download Play over one service session and, for a child, fetches the
 * invitation from the applet service. offer_child opens the session, and until then serve_guests
 * does nothing. From then on each call of serve_guests asks for the state and takes the step that
 * belongs to it.
 */
#include "download_play.h"

enum { SET_UP = 1, GET_STATE = 3, ACCEPT = 5, DISTRIBUTE = 7, SEND_PASSPHRASE = 8, LIST_GUESTS = 11 };
enum { ACCEPTING = 2, READY = 8 };
enum { GET_WIRELESS_REBOOT_INFO = 0x45 };

static Handle server;

void offer_child(void) {
    if (!server) server = open_service("dlp:SRVR");
    REQUEST(server, ipc_header(SET_UP, 2, 0), 0, MAX_NODES - 1);
    print("offering gave %X", REQUEST(server, ipc_header(ACCEPT, 2, 0), false, 0)[1]);
}

static u32 guest_count(void) {
    u16 nodes[MAX_NODES];
    return REQUEST(server, ipc_header(LIST_GUESTS, 1, 2), MAX_NODES,
                   ipc_mapped_buffer(sizeof nodes, PERMIT_WRITE), (u32)nodes)[2];
}

void serve_guests(const Invitation* invitation) {
    if (!server) return;
    const u32 state = REQUEST(server, ipc_header(GET_STATE, 0, 0))[2];
    if (state == ACCEPTING && guest_count() > 0) REQUEST(server, ipc_header(DISTRIBUTE, 0, 0));
    if (state == READY) {
        u32 words[4] = {ipc_header(SEND_PASSPHRASE, 3, 0)};
        /* Three words follow the header, so the passphrase can fill 12 bytes at most. */
        memcpy(&words[1], invitation->passphrase, PASSPHRASE_SIZE);
        print("releasing the guests gave %X", send_request(server, words, COUNT_OF(words))[1]);
    }
}

Invitation read_invitation(void) {
    Invitation invitation;
    const Handle applets = open_service("APT:U");
    /* Has to come before the request, whose answer arrives through this buffer. */
    set_receive_buffer(0, &invitation, sizeof invitation);
    REQUEST(applets, ipc_header(GET_WIRELESS_REBOOT_INFO, 1, 0), sizeof invitation);
    return invitation;
}
