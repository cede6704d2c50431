/*
 * Attaches a virtual joystick to SDL and opens it, so that tests can press buttons and move axes.
 */
#include "support/virtual_gamepad.h"

#include <stdexcept>

#include <SDL3/SDL.h>

VirtualGamepad::VirtualGamepad(const char* name) {
    SDL_VirtualJoystickDesc description;
    SDL_INIT_INTERFACE(&description);
    description.type = SDL_JOYSTICK_TYPE_GAMEPAD;
    description.naxes = SDL_GAMEPAD_AXIS_COUNT;
    description.nbuttons = SDL_GAMEPAD_BUTTON_DPAD_RIGHT + 1;
    description.name = name;
    // A failed attach gives the id 0, which can't be opened, so one check covers both calls.
    joystick = SDL_OpenJoystick(SDL_AttachVirtualJoystick(&description));
    if (!joystick) throw std::runtime_error(SDL_GetError());
}

VirtualGamepad::~VirtualGamepad() {
    // The id is read from the open handle, so closing comes last.
    SDL_DetachVirtualJoystick(SDL_GetJoystickID(joystick));
    SDL_CloseJoystick(joystick);
}

void VirtualGamepad::set(Button button, bool down) {
    SDL_SetJoystickVirtualButton(joystick, button, down);
    // Without this, a press and its release before the next poll would go unnoticed.
    SDL_UpdateJoysticks();
}

void VirtualGamepad::set(Axis axis, short value) {
    SDL_SetJoystickVirtualAxis(joystick, axis, value);
}
