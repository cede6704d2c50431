// What the files of this folder share about SDL. No other folder includes it.
#pragma once

#include <atomic>
#include <mutex>

#include <SDL3/SDL.h>

#include "base/result.h"

namespace platform {

/// Why the last call on this thread failed.
base::Error sdl_error();

/// Keeps a part of SDL running; SDL ends with the last of these. Those for cameras and sound may be started
/// and dropped on any thread, the others on the main thread only.
class Subsystem {
public:
    /// For sound, `only_from_server` makes SDL look for a sound server, but not for sound cards.
    static base::Result<Subsystem> start(SDL_InitFlags flags, bool only_from_server = false);

    Subsystem(Subsystem&& other) noexcept : flags(std::exchange(other.flags, 0)) {}
    ~Subsystem();

private:
    explicit Subsystem(SDL_InitFlags started) : flags(started) {}

    SDL_InitFlags flags;
};

/// Whether sound goes through a sound server. Without one, SDL uses the devices itself, and notices those
/// that come and go.
bool has_sound_server();

/// SDL must not look for events while one of its parts starts or ends on another thread. So whoever makes it
/// look holds this lock meanwhile, or waits for the next frame if the lock is not granted. Cameras take long
/// to start, and a broken one takes for ever. With `beside_cameras` the lock is granted all the same: this is
/// for events that SDL finds without looking at the same devices.
std::unique_lock<std::recursive_mutex> try_hold_events(bool beside_cameras);

/// True while a frame runs inside an event watch. SDL then holds a lock that the gamepads' own thread also
/// wants, so whoever asked for the gamepads would wait for ever. Main thread only.
inline bool runs_in_event_watch = false;

/// SDL has one queue for all events. The gamepads take this range out of it, the event loop all others.
inline constexpr u32 first_gamepad_event = SDL_EVENT_JOYSTICK_AXIS_MOTION;
inline constexpr u32 last_gamepad_event = SDL_EVENT_FINGER_DOWN - 1;

/// The oldest waiting event whose type is in the range; false when there is none.
bool take_event(SDL_Event& event, u32 first_type, u32 last_type);

} // namespace platform
