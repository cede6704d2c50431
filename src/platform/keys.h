// The computer's keys and gamepad buttons, and the names that the settings file knows them by. A key is a
// place on the keyboard, named as on a US layout whatever is printed on it.
#pragma once

#include <optional>
#include <string_view>

#include "base/types.h"

// clang-format off
#define PLATFORM_KEYS(X) \
    X(Backquote) X(Backslash) X(BracketLeft) X(BracketRight) X(Comma) X(Digit0) X(Digit1) X(Digit2) \
    X(Digit3) X(Digit4) X(Digit5) X(Digit6) X(Digit7) X(Digit8) X(Digit9) X(Equal) X(IntlBackslash) \
    X(IntlRo) X(IntlYen) X(KeyA) X(KeyB) X(KeyC) X(KeyD) X(KeyE) X(KeyF) X(KeyG) X(KeyH) X(KeyI) X(KeyJ) \
    X(KeyK) X(KeyL) X(KeyM) X(KeyN) X(KeyO) X(KeyP) X(KeyQ) X(KeyR) X(KeyS) X(KeyT) X(KeyU) X(KeyV) \
    X(KeyW) X(KeyX) X(KeyY) X(KeyZ) X(Minus) X(Period) X(Quote) X(Semicolon) X(Slash) X(AltLeft) \
    X(AltRight) X(Backspace) X(CapsLock) X(ContextMenu) X(ControlLeft) X(ControlRight) X(Enter) \
    X(SuperLeft) X(SuperRight) X(ShiftLeft) X(ShiftRight) X(Space) X(Tab) X(Convert) X(KanaMode) X(Lang1) \
    X(Lang2) X(Lang3) X(Lang4) X(Lang5) X(NonConvert) X(Delete) X(End) X(Help) X(Home) X(Insert) \
    X(PageDown) X(PageUp) X(ArrowDown) X(ArrowLeft) X(ArrowRight) X(ArrowUp) X(NumLock) X(Numpad0) \
    X(Numpad1) X(Numpad2) X(Numpad3) X(Numpad4) X(Numpad5) X(Numpad6) X(Numpad7) X(Numpad8) X(Numpad9) \
    X(NumpadAdd) X(NumpadBackspace) X(NumpadClear) X(NumpadClearEntry) X(NumpadComma) X(NumpadDecimal) \
    X(NumpadDivide) X(NumpadEnter) X(NumpadEqual) X(NumpadHash) X(NumpadMemoryAdd) X(NumpadMemoryClear) \
    X(NumpadMemoryRecall) X(NumpadMemoryStore) X(NumpadMemorySubtract) X(NumpadMultiply) \
    X(NumpadParenLeft) X(NumpadParenRight) X(NumpadStar) X(NumpadSubtract) X(Escape) X(Fn) X(FnLock) \
    X(PrintScreen) X(ScrollLock) X(Pause) X(BrowserBack) X(BrowserFavorites) X(BrowserForward) \
    X(BrowserHome) X(BrowserRefresh) X(BrowserSearch) X(BrowserStop) X(Eject) X(LaunchApp1) X(LaunchApp2) \
    X(LaunchMail) X(MediaPlayPause) X(MediaSelect) X(MediaStop) X(MediaTrackNext) X(MediaTrackPrevious) \
    X(Power) X(Sleep) X(AudioVolumeDown) X(AudioVolumeMute) X(AudioVolumeUp) X(WakeUp) X(Meta) X(Hyper) \
    X(Turbo) X(Abort) X(Resume) X(Suspend) X(Again) X(Copy) X(Cut) X(Find) X(Open) X(Paste) X(Props) \
    X(Select) X(Undo) X(Hiragana) X(Katakana) X(F1) X(F2) X(F3) X(F4) X(F5) X(F6) X(F7) X(F8) X(F9) X(F10) \
    X(F11) X(F12) X(F13) X(F14) X(F15) X(F16) X(F17) X(F18) X(F19) X(F20) X(F21) X(F22) X(F23) X(F24) \
    X(F25) X(F26) X(F27) X(F28) X(F29) X(F30) X(F31) X(F32) X(F33) X(F34) X(F35)

#define PLATFORM_GAMEPAD_BUTTONS(X) \
    X(Unknown) X(South) X(East) X(C) X(North) X(West) X(Z) X(LeftTrigger) X(RightTrigger) X(LeftTrigger2) \
    X(RightTrigger2) X(Select) X(Start) X(Mode) X(LeftThumb) X(RightThumb) X(DPadUp) X(DPadDown) \
    X(DPadLeft) X(DPadRight)
// clang-format on

namespace platform {

#define PLATFORM_ENUMERATOR(name) name,

enum class Key : u8 { PLATFORM_KEYS(PLATFORM_ENUMERATOR) };

/// Face buttons are named by their place. `LeftTrigger` is the upper shoulder button, `LeftTrigger2` the
/// lower.
enum class GamepadButton : u16 { PLATFORM_GAMEPAD_BUTTONS(PLATFORM_ENUMERATOR) };

#undef PLATFORM_ENUMERATOR

/// The enumerator's own name.
std::string_view name_of(Key key);
std::string_view name_of(GamepadButton button);

/// Letter case counts.
std::optional<Key> key_named(std::string_view name);
std::optional<GamepadButton> gamepad_button_named(std::string_view name);

} // namespace platform
