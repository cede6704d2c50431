// Turns SDL's numbers for the places on a keyboard into our names.
#pragma once

#include "platform/keys.h"
#include "platform/sdl.h"

namespace platform {

std::optional<Key> key_at(SDL_Scancode scancode);

} // namespace platform
