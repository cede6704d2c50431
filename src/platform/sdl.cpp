#include "platform/sdl.h"

#include "base/environment.h"

namespace platform {
namespace {

std::recursive_mutex subsystems;

void ignore_alsa_error(const char* /*file*/, int /*line*/, const char* /*function*/, int /*error*/,
                       const char* /*format*/, ...) {}

/// Without a sound card, ALSA writes a page of its own to standard error; what went wrong reaches the log
/// anyway. The library stays loaded, or it would forget this.
void silence_alsa() {
    static SDL_SharedObject* const alsa = base::on_windows ? nullptr : SDL_LoadObject("libasound.so.2");
    const SDL_FunctionPointer set_handler =
        alsa ? SDL_LoadFunction(alsa, "snd_lib_error_set_handler") : nullptr;
    if (set_handler) reinterpret_cast<int (*)(decltype(&ignore_alsa_error))>(set_handler)(ignore_alsa_error);
}

} // namespace

base::Error sdl_error() {
    return {SDL_GetError()};
}

base::Result<Subsystem> Subsystem::start(SDL_InitFlags flags) {
    const std::lock_guard lock(subsystems);
    if (flags & SDL_INIT_AUDIO) silence_alsa();
    // The sound server and the desktop show this name.
    SDL_SetAppMetadata("Morvek", nullptr, "morvek");
    if (!SDL_InitSubSystem(flags)) return sdl_error();
    return Subsystem(flags);
}

Subsystem::~Subsystem() {
    if (flags == 0) return;
    const std::lock_guard lock(subsystems);
    SDL_QuitSubSystem(flags);
    if (SDL_WasInit(0) == 0) SDL_Quit();
}

std::unique_lock<std::recursive_mutex> try_hold_subsystems() {
    return {subsystems, std::try_to_lock};
}

bool take_event(SDL_Event& event, u32 first_type, u32 last_type) {
    return SDL_PeepEvents(&event, 1, SDL_GETEVENT, first_type, last_type) > 0;
}

} // namespace platform
