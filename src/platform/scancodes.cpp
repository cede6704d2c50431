/*
 * Looks up which of our keys belongs to an SDL scancode. The table `runs` pairs stretches of
 * scancodes with stretches of `Key`, and `key_at` goes through it from the top until a stretch
 * contains the code. Long runs cover letters, digits and function keys; the other entries stand
 * for one key each. The table therefore leans on the order of `PLATFORM_KEYS`: a key put into the
 * middle of a run there would shift all keys after it in that run.
 */
#include "platform/scancodes.h"

namespace platform {
namespace {

/// Keys that follow each other in both numberings.
struct KeyRun {
    // Two entries may lead to the same key, as both backslash scancodes do, but the scancodes of
    // two entries should not overlap, since the first match would hide the second.
    SDL_Scancode first_scancode;
    // The keys after this one are found by counting up in `Key`. That is why zero has an entry of
    // its own: SDL puts it after 9, while `Key` has `Digit0` before `Digit1`. The numeric keypad
    // is split in the same way.
    Key first_key;
    // How many keys the run covers, the first included. The function keys need two runs of 12,
    // because in SDL's numbering F13 does not follow F12. An entry that leaves this out matches
    // its one scancode only.
    int length = 1;
};

// clang-format off
constexpr KeyRun runs[] = {
    {SDL_SCANCODE_A, Key::KeyA, 26},                    {SDL_SCANCODE_1, Key::Digit1, 9},
    {SDL_SCANCODE_F1, Key::F1, 12},                     {SDL_SCANCODE_F13, Key::F13, 12},
    {SDL_SCANCODE_KP_1, Key::Numpad1, 9},               {SDL_SCANCODE_LANG1, Key::Lang1, 5},

    {SDL_SCANCODE_GRAVE, Key::Backquote},               {SDL_SCANCODE_BACKSLASH, Key::Backslash},
    {SDL_SCANCODE_NONUSHASH, Key::Backslash},           {SDL_SCANCODE_LEFTBRACKET, Key::BracketLeft},
    {SDL_SCANCODE_RIGHTBRACKET, Key::BracketRight},     {SDL_SCANCODE_COMMA, Key::Comma},
    {SDL_SCANCODE_0, Key::Digit0},                      {SDL_SCANCODE_EQUALS, Key::Equal},
    {SDL_SCANCODE_NONUSBACKSLASH, Key::IntlBackslash},  {SDL_SCANCODE_INTERNATIONAL1, Key::IntlRo},
    {SDL_SCANCODE_INTERNATIONAL2, Key::KanaMode},       {SDL_SCANCODE_INTERNATIONAL3, Key::IntlYen},
    {SDL_SCANCODE_INTERNATIONAL4, Key::Convert},        {SDL_SCANCODE_INTERNATIONAL5, Key::NonConvert},
    {SDL_SCANCODE_MINUS, Key::Minus},                   {SDL_SCANCODE_PERIOD, Key::Period},
    {SDL_SCANCODE_APOSTROPHE, Key::Quote},              {SDL_SCANCODE_SEMICOLON, Key::Semicolon},
    {SDL_SCANCODE_SLASH, Key::Slash},                   {SDL_SCANCODE_LALT, Key::AltLeft},
    {SDL_SCANCODE_RALT, Key::AltRight},                 {SDL_SCANCODE_BACKSPACE, Key::Backspace},
    {SDL_SCANCODE_CAPSLOCK, Key::CapsLock},             {SDL_SCANCODE_APPLICATION, Key::ContextMenu},
    {SDL_SCANCODE_LCTRL, Key::ControlLeft},             {SDL_SCANCODE_RCTRL, Key::ControlRight},
    {SDL_SCANCODE_RETURN, Key::Enter},                  {SDL_SCANCODE_LGUI, Key::SuperLeft},
    {SDL_SCANCODE_RGUI, Key::SuperRight},               {SDL_SCANCODE_LSHIFT, Key::ShiftLeft},
    {SDL_SCANCODE_RSHIFT, Key::ShiftRight},             {SDL_SCANCODE_SPACE, Key::Space},
    {SDL_SCANCODE_TAB, Key::Tab},                       {SDL_SCANCODE_DELETE, Key::Delete},
    {SDL_SCANCODE_END, Key::End},                       {SDL_SCANCODE_HELP, Key::Help},
    {SDL_SCANCODE_HOME, Key::Home},                     {SDL_SCANCODE_INSERT, Key::Insert},
    {SDL_SCANCODE_PAGEDOWN, Key::PageDown},             {SDL_SCANCODE_PAGEUP, Key::PageUp},
    {SDL_SCANCODE_DOWN, Key::ArrowDown},                {SDL_SCANCODE_LEFT, Key::ArrowLeft},
    {SDL_SCANCODE_RIGHT, Key::ArrowRight},              {SDL_SCANCODE_UP, Key::ArrowUp},
    {SDL_SCANCODE_NUMLOCKCLEAR, Key::NumLock},          {SDL_SCANCODE_KP_0, Key::Numpad0},
    {SDL_SCANCODE_KP_PLUS, Key::NumpadAdd},             {SDL_SCANCODE_KP_BACKSPACE, Key::NumpadBackspace},
    {SDL_SCANCODE_KP_CLEAR, Key::NumpadClear},          {SDL_SCANCODE_KP_CLEARENTRY, Key::NumpadClearEntry},
    {SDL_SCANCODE_KP_COMMA, Key::NumpadComma},          {SDL_SCANCODE_KP_PERIOD, Key::NumpadDecimal},
    {SDL_SCANCODE_KP_DIVIDE, Key::NumpadDivide},        {SDL_SCANCODE_KP_ENTER, Key::NumpadEnter},
    {SDL_SCANCODE_KP_EQUALS, Key::NumpadEqual},         {SDL_SCANCODE_KP_HASH, Key::NumpadHash},
    {SDL_SCANCODE_KP_MEMADD, Key::NumpadMemoryAdd},     {SDL_SCANCODE_KP_MEMCLEAR, Key::NumpadMemoryClear},
    {SDL_SCANCODE_KP_MEMRECALL, Key::NumpadMemoryRecall},
    {SDL_SCANCODE_KP_MEMSTORE, Key::NumpadMemoryStore},
    {SDL_SCANCODE_KP_MEMSUBTRACT, Key::NumpadMemorySubtract},
    {SDL_SCANCODE_KP_MULTIPLY, Key::NumpadMultiply},
    {SDL_SCANCODE_KP_LEFTPAREN, Key::NumpadParenLeft},  {SDL_SCANCODE_KP_RIGHTPAREN, Key::NumpadParenRight},
    {SDL_SCANCODE_KP_MINUS, Key::NumpadSubtract},       {SDL_SCANCODE_ESCAPE, Key::Escape},
    {SDL_SCANCODE_PRINTSCREEN, Key::PrintScreen},       {SDL_SCANCODE_SCROLLLOCK, Key::ScrollLock},
    {SDL_SCANCODE_PAUSE, Key::Pause},                   {SDL_SCANCODE_AC_BACK, Key::BrowserBack},
    {SDL_SCANCODE_AC_BOOKMARKS, Key::BrowserFavorites}, {SDL_SCANCODE_AC_FORWARD, Key::BrowserForward},
    {SDL_SCANCODE_AC_HOME, Key::BrowserHome},           {SDL_SCANCODE_AC_REFRESH, Key::BrowserRefresh},
    {SDL_SCANCODE_AC_SEARCH, Key::BrowserSearch},       {SDL_SCANCODE_AC_STOP, Key::BrowserStop},
    {SDL_SCANCODE_MEDIA_EJECT, Key::Eject},             {SDL_SCANCODE_MEDIA_PLAY_PAUSE, Key::MediaPlayPause},
    {SDL_SCANCODE_MEDIA_PLAY, Key::MediaPlayPause},     {SDL_SCANCODE_MEDIA_SELECT, Key::MediaSelect},
    {SDL_SCANCODE_MEDIA_STOP, Key::MediaStop},          {SDL_SCANCODE_MEDIA_NEXT_TRACK, Key::MediaTrackNext},
    {SDL_SCANCODE_MEDIA_PREVIOUS_TRACK, Key::MediaTrackPrevious},
    {SDL_SCANCODE_POWER, Key::Power},
    {SDL_SCANCODE_SLEEP, Key::Sleep},                   {SDL_SCANCODE_VOLUMEDOWN, Key::AudioVolumeDown},
    {SDL_SCANCODE_MUTE, Key::AudioVolumeMute},          {SDL_SCANCODE_VOLUMEUP, Key::AudioVolumeUp},
    {SDL_SCANCODE_WAKE, Key::WakeUp},                   {SDL_SCANCODE_CANCEL, Key::Abort},
    {SDL_SCANCODE_AGAIN, Key::Again},                   {SDL_SCANCODE_COPY, Key::Copy},
    {SDL_SCANCODE_CUT, Key::Cut},                       {SDL_SCANCODE_FIND, Key::Find},
    {SDL_SCANCODE_AC_OPEN, Key::Open},                  {SDL_SCANCODE_PASTE, Key::Paste},
    {SDL_SCANCODE_AC_PROPERTIES, Key::Props},           {SDL_SCANCODE_SELECT, Key::Select},
    {SDL_SCANCODE_UNDO, Key::Undo},
};
// clang-format on

} // namespace

// Gives nothing for a scancode outside every run, so callers must expect keys without a name here.
// In the other direction, some keys have no scancode in the table, such as `Key::Fn` and
// `Key::F25`, and are never returned.
std::optional<Key> key_at(SDL_Scancode scancode) {
    // A plain search from the top; the entries are not sorted by scancode, so it cannot stop early
    // at a larger one.
    for (const KeyRun& run : runs) {
        // Negative when the scancode lies before the run, which is why the difference is kept in a
        // signed number and checked against 0 below.
        const int offset = scancode - run.first_scancode;
        // For example, SDL's scancode for the 5 key is 34. Against the letters, which start at 4,
        // the offset is 30, beyond their 26. Against the digits, which start at 30, it is 4,
        // within their 9, so the result is `Digit1` plus 4, `Digit5`.
        if (offset >= 0 && offset < run.length)
            return static_cast<Key>(static_cast<int>(run.first_key) + offset);
    }
    // Reached for SDL's unknown scancode 0 as well, which lies before every run.
    return std::nullopt;
}

} // namespace platform
