#include "platform/sdl.h"

#include <atomic>
#include <chrono>

#include "base/environment.h"

namespace platform {
namespace {

using Clock = std::chrono::steady_clock;

enum class Change : u8 { none, cameras_start, sound_starts, other };

/// `changes` is held while a part of SDL starts or ends, so that only one does at a time. `events` is held by
/// whoever looks for events. A start or an end takes `events` only to begin; after that, `change` tells of
/// it.
std::recursive_mutex changes, events;
std::atomic<Change> change = Change::none;
std::atomic<Clock::time_point> changes_since;

class Changing {
public:
    explicit Changing(Change what) : alone(changes, std::defer_lock) {
        std::unique_lock nobody_looks(events, std::defer_lock);
        std::lock(alone, nobody_looks);
        changes_since = Clock::now();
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

base::Result<Subsystem> Subsystem::start(SDL_InitFlags flags, bool only_from_server) {
    const Changing changing(flags == SDL_INIT_CAMERA  ? Change::cameras_start
                            : flags == SDL_INIT_AUDIO ? Change::sound_starts
                                                      : Change::other);
    // Where there was a sound server, SDL may not turn to ALSA: that would take the sound card away from a
    // server that is about to come back.
    static bool had_server = false;
    if (flags & SDL_INIT_AUDIO) {
        silence_alsa();
        SDL_SetHint(SDL_HINT_AUDIO_DRIVER, only_from_server || had_server ? "pulseaudio" : nullptr);
    }
    // The sound server and the desktop show these.
    SDL_SetAppMetadata("Morvek", nullptr, "morvek");
    SDL_SetHint(SDL_HINT_AUDIO_DEVICE_APP_ICON_NAME, "input-gaming");
    SDL_SetHint(SDL_HINT_AUDIO_DEVICE_STREAM_NAME, "Game");
    if (!SDL_InitSubSystem(flags)) return sdl_error();
    had_server = had_server || has_sound_server();
    return Subsystem(flags);
}

Subsystem::~Subsystem() {
    if (flags == 0) return;
    const Changing changing(Change::other);
    SDL_QuitSubSystem(flags);
    if (SDL_WasInit(0) == 0) SDL_Quit();
}

bool has_sound_server() {
    const char* const driver = SDL_GetCurrentAudioDriver();
    return !base::on_windows && driver && std::string_view(driver) != "alsa";
}

std::unique_lock<std::recursive_mutex> try_hold_events(bool beside_cameras) {
    std::unique_lock lock(events, std::try_to_lock);
    // Two starts do no harm. Once SDL names its driver for cameras, it only asks them what they can do. And
    // when sound takes long to start, SDL is waiting for the sound server, which may take half a minute or
    // for ever.
    constexpr std::chrono::milliseconds patience{100};
    const bool is_fine = change == Change::none ||
                         (change == Change::sound_starts && Clock::now() - changes_since.load() > patience) ||
                         (beside_cameras && change == Change::cameras_start && SDL_GetCurrentCameraDriver());
    if (lock && !is_fine) lock.unlock();
    return lock;
}

bool take_event(SDL_Event& event, u32 first_type, u32 last_type) {
    return SDL_PeepEvents(&event, 1, SDL_GETEVENT, first_type, last_type) > 0;
}

} // namespace platform
