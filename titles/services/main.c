// Starts as a real title does, with the applet handshake, the console's settings and the shared font. Then it
// prints the input whenever that changes, until START opens the software keyboard, and prints the answer.
#include "input.h"

enum { APPLICATION = 0x300, KEYBOARD = 0x401 };
enum {
    APT_GET_LOCK = 0x01,
    APT_INITIALIZE = 0x02,
    APT_ENABLE = 0x03,
    APT_RECEIVE_PARAMETER = 0x0D,
    APT_PREPARE_APPLET = 0x18,
    APT_START_APPLET = 0x1E,
    APT_GET_SHARED_FONT = 0x44,
};
enum { CFG_GET_BLOCK = 0x01, CFG_GET_REGION = 0x02, USER_NAME_BLOCK = 0x000A0000 };

typedef struct {
    u32 kind, last_button, valid_input, unused_0C[5];
    u16 max_length, unused_22[2], labels[3][17], unused_8C[2], hint[65], unused_112[7];
    u32 initial_text_offset, unused_124[5];
    u32 result, unused_13C[2], text_offset;
    u16 text_length;
} KeyboardConfig;
_Static_assert(offsetof(KeyboardConfig, text_length) == 0x148, "the applet's layout");

static Handle apt, parameter_event;

/// Letters beyond ASCII become their numbers. The text lasts until the next call.
static const char* spelled(const u16* text) {
    static char letters[80];
    char* end = letters;
    for (; *text && end < letters + sizeof letters - 7; ++text) {
        if (*text < 0x80) {
            *end++ = (char)*text;
            continue;
        }
        *end++ = '<';
        for (int shift = 12; shift >= 0; shift -= 4) *end++ = "0123456789ABCDEF"[*text >> shift & 15];
        *end++ = '>';
    }
    *end = 0;
    return letters;
}

static void receive_parameter(void* buffer, u32 size) {
    must(svc_wait_synchronization(parameter_event, FOREVER), "waiting for an applet");
    set_receive_buffer(0, buffer, size);
    const u32* reply = REQUEST(apt, ipc_header(APT_RECEIVE_PARAMETER, 2, 0), APPLICATION, size);
    must(reply[1], "receiving a parameter");
    print("parameter from %X: signal %u, %u bytes\n", reply[2], reply[3], reply[4]);
}

static void greet_applet_manager(void) {
    apt = open_service("APT:U");
    const Handle lock = REQUEST(apt, ipc_header(APT_GET_LOCK, 1, 0), 0)[5];
    must(svc_wait_synchronization(lock, FOREVER), "taking the applet lock");
    parameter_event = REQUEST(apt, ipc_header(APT_INITIALIZE, 2, 0), APPLICATION, 0)[4];
    must(REQUEST(apt, ipc_header(APT_ENABLE, 1, 0), 0)[1], "enabling");
    must(svc_release_mutex(lock), "releasing the applet lock");
    receive_parameter(NULL, 0);
}

static void print_settings(void) {
    const Handle cfg = open_service("cfg:u");
    u16 name[14];
    REQUEST(cfg, ipc_header(CFG_GET_BLOCK, 2, 2), sizeof name, USER_NAME_BLOCK,
            ipc_mapped_buffer(sizeof name, PERMIT_WRITE), (u32)name);
    print("region %u, user %s\n", REQUEST(cfg, ipc_header(CFG_GET_REGION, 0, 0))[2], spelled(name));
}

static void print_font(void) {
    const u8* const block = (const u8*)0x11000000;
    const u32* reply = REQUEST(apt, ipc_header(APT_GET_SHARED_FONT, 0, 0));
    must(reply[1], "asking for the font");
    must(svc_map_memory_block(reply[4], (u32)block, PERMIT_READ), "mapping the font");
    const u8* sheets = *(const u8* const*)(block + 0xA4);
    print("font: sheets described at %08X, cells of %u by %u\n", (u32)sheets, sheets[0], sheets[1]);
}

static void print_input_until_start(void) {
    open_input();
    char before[sizeof(Input)] = {0};
    for (;;) {
        wait_for_input();
        const Input input = read_input();
        if (input.pressed & BUTTON_START) return;
        if (memcmp(&input, before, sizeof input) == 0) continue;
        memcpy(before, &input, sizeof input);
        print("held %08X +%X -%X circle %d %d touch %u %u %u gravity %d %d %d rotation %d %d %d\n",
              input.held, input.pressed, input.released, input.circle_x, input.circle_y, input.touching,
              input.touch_x, input.touch_y, input.gravity[0], input.gravity[1], input.gravity[2],
              input.rotation[0], input.rotation[1], input.rotation[2]);
    }
}

static void ask_for_name(void) {
    enum { TEXT_MEMORY_SIZE = 0x1000 };
    static KeyboardConfig config = {
        .last_button = 1, .valid_input = 1, .max_length = 8, .labels[2] = u"Done", .hint = u"Your name"};
    u16* const text = allocate_linear(TEXT_MEMORY_SIZE);
    memcpy(text, u"Nobody", sizeof u"Nobody");
    Handle text_memory;
    must(svc_create_memory_block(&text_memory, (u32)text, TEXT_MEMORY_SIZE), "sharing the text");

    REQUEST(apt, ipc_header(APT_PREPARE_APPLET, 1, 0), KEYBOARD);
    REQUEST(apt, ipc_header(APT_START_APPLET, 2, 4), KEYBOARD, sizeof config, IPC_COPIED_HANDLE, text_memory,
            ipc_static_buffer(sizeof config, 0), (u32)&config);
    receive_parameter(&config, sizeof config);
    print("keyboard: result %u, %u letters: %s\n", config.result, config.text_length,
          spelled(text + config.text_offset / 2));
}

int main(void) {
    greet_applet_manager();
    print_settings();
    print_font();
    print_input_until_start();
    ask_for_name();
    return 0;
}
