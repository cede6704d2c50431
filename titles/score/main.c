// A title to cheat in. It takes a step every second frame, loses a life with each, and says so.
#include "gsp.h"
#include "input.h"
#include "runtime.h"

/// The recipe puts it at 0x00200000, where cheats find it whatever the compiler does.
volatile struct {
    u32 frames_per_step;
    u32 lives;
    /// Only cheats write it. It is printed once, as the first frame finds it.
    u32 field[4096];
} game = {.frames_per_step = 2, .lives = 100};

__attribute__((noipa)) u32 coin_worth(void) {
    return 7;
}

int main(void) {
    // Printing takes several frames, and cheats write again in each of them. So a copy is printed.
    static u32 first_field[COUNT_OF(game.field)];
    memcpy(first_field, (const void*)game.field, sizeof first_field);
    for (u32 i = 0; i < COUNT_OF(first_field); ++i)
        if (first_field[i]) print("field %u %X\n", i, first_field[i]);

    gsp_start();
    open_input();
    for (;;) {
        for (u32 i = 0; i < game.frames_per_step; ++i) gsp_wait_vblank();
        print("lives %u, a coin is worth %u\n", --game.lives, coin_worth());
    }
}
