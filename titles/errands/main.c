// A title that is always in the middle of everything, for saved states: threads wait, a timer runs, voices
// play, files are open, a module moves from place to place and the cube turns. All of it goes into a tally,
// which it prints, so that the smallest thing that a state loses shows from then on.
#include "../cube/cube.h"
#include "../cube/geometry.h"
#include "../modules/loader.h"
#include "errands.h"
#include "input.h"

enum { STATIC_AT = 0x600000, FIRST_MODULE_AT = 0x700000, MODULE_STEP = 0x11000 };
enum { FRAMES_A_PICTURE = 40, FRAMES_A_MESSAGE = 35, FRAMES_A_PLACE = 110 };

/// The console fills this in when it loads the module.
u32 (*volatile imported_churn)(u32);

u32 not_loaded(void) {
    print("the module is not loaded\n");
    return 0;
}

__attribute__((noipa)) u32 mix(u32 sum, u32 value) {
    return sum * 31 + value;
}

static void move_module(const RomFs* romfs) {
    static Variables variables;
    static u32 address;
    if (address) unload_module(address);
    address = address ? address + MODULE_STEP : FIRST_MODULE_AT;
    must(load_module(romfs, "cro/churn.cro", address, &variables), "loading the module");
}

int main(void) {
    gsp_start();
    open_input();
    RenderTarget top = create_render_target(SCREEN_TOP);
    create_cube();

    Handle file;
    must(fs_open_own(&file, OWN_ROMFS), "opening the RomFS");
    const RomFs romfs = romfs_mount(file);
    start_loader(&romfs, STATIC_AT);
    start_helpers(&romfs);

    for (u32 frame = 0;; ++frame) {
        if (frame % FRAMES_A_PLACE == 0) move_module(&romfs);
        if (frame % FRAMES_A_MESSAGE == 0) send_messenger(frame);
        note(imported_churn(read_input().held));
        if (frame % FRAMES_A_PICTURE == 0) {
            gpu_begin(&top);
            draw_cube(rotation(0.6f, 0.8f, 0, (tally() & 0xFFFF) / 65536.0f), 0);
            gpu_present(&top);
        }
        if (frame % 10 == 0) print("frame %u: %08X\n", frame, tally());
        gsp_wait_vblank();
    }
}
