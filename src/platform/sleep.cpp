/*
 * Waits for a point on the steady clock, by an SDL sleep or by spinning.
 */
#include "platform/sleep.h"

#include "base/environment.h"
#include "platform/sdl.h"

namespace platform {

void sleep_until(std::chrono::steady_clock::time_point time) {
    const std::chrono::nanoseconds rest = time - std::chrono::steady_clock::now();
    // SDL takes an unsigned count, so a negative rest would become an enormous wait.
    if (rest.count() <= 0) return;
    if (base::on_windows)
        SDL_DelayPrecise(rest.count());
    else
        SDL_DelayNS(rest.count());
}

void spin_until(std::chrono::steady_clock::time_point time) {
    while (std::chrono::steady_clock::now() < time) SDL_CPUPauseInstruction();
}

} // namespace platform
