#include "platform/sdl.h"

namespace platform {

base::Error sdl_error() {
    return {SDL_GetError()};
}

base::Result<Subsystem> Subsystem::start(SDL_InitFlags flags) {
    // The sound server and the desktop show this name.
    SDL_SetAppMetadata("Morvek", nullptr, "morvek");
    if (!SDL_InitSubSystem(flags)) return sdl_error();
    return Subsystem(flags);
}

Subsystem::~Subsystem() {
    if (flags == 0) return;
    SDL_QuitSubSystem(flags);
    if (SDL_WasInit(0) == 0) SDL_Quit();
}

bool take_event(SDL_Event& event, u32 first_type, u32 last_type) {
    return SDL_PeepEvents(&event, 1, SDL_GETEVENT, first_type, last_type) > 0;
}

} // namespace platform
