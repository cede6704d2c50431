#include "platform/sdl.h"

#include <atomic>

#include "base/environment.h"

namespace platform {
namespace {

enum class Change : u8 { none, cameras_start, other };

/// One part of SDL starts or ends at a time. Whoever looks for events holds `events`; a change takes it only
/// to begin, and is then seen in `change`.
std::recursive_mutex changes, events;
std::atomic<Change> change = Change::none;

class Changing {
public:
    explicit Changing(Change what) : alone(changes, std::defer_lock) {
        std::unique_lock nobody_looks(events, std::defer_lock);
        std::lock(alone, nobody_looks);
        change = what;
    }
    Changing(const Changing&) = delete;
    ~Changing() { change = Change::none; }

private:
    std::unique_lock<std::recursive_mutex> alone;
};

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
    const Changing changing(flags == SDL_INIT_CAMERA ? Change::cameras_start : Change::other);
    if (flags & SDL_INIT_AUDIO) silence_alsa();
    // The sound server and the desktop show these.
    SDL_SetAppMetadata("Morvek", nullptr, "morvek");
    SDL_SetHint(SDL_HINT_AUDIO_DEVICE_APP_ICON_NAME, "input-gaming");
    SDL_SetHint(SDL_HINT_AUDIO_DEVICE_STREAM_NAME, "Game");
    if (!SDL_InitSubSystem(flags)) return sdl_error();
    return Subsystem(flags);
}

Subsystem::~Subsystem() {
    if (flags == 0) return;
    const Changing changing(Change::other);
    SDL_QuitSubSystem(flags);
    if (SDL_WasInit(0) == 0) SDL_Quit();
}

std::unique_lock<std::recursive_mutex> try_hold_events(bool beside_cameras) {
    std::unique_lock lock(events, std::try_to_lock);
    // Once SDL names its driver for cameras, it only asks them what they can do.
    const bool is_fine = change == Change::none || sound_server_is_stuck ||
                         (beside_cameras && change == Change::cameras_start && SDL_GetCurrentCameraDriver());
    if (lock && !is_fine) lock.unlock();
    return lock;
}

bool take_event(SDL_Event& event, u32 first_type, u32 last_type) {
    return SDL_PeepEvents(&event, 1, SDL_GETEVENT, first_type, last_type) > 0;
}

} // namespace platform
