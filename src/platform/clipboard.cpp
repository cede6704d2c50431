/*
 * Copies the desktop's text out of the buffer that SDL allocates, frees that buffer, and hands
 * over new text.
 */
#include "platform/clipboard.h"

#include "platform/sdl.h"

namespace platform {

std::string clipboard_text() {
    const std::unique_ptr<char, decltype(&SDL_free)> text(SDL_GetClipboardText(), SDL_free);
    return text ? text.get() : "";
}

void set_clipboard_text(const std::string& text) {
    SDL_SetClipboardText(text.c_str());
}

} // namespace platform
