#include "platform/window.h"

#include <algorithm>
#include <cmath>

#include "base/sat.h"
#include "platform/sdl.h"

namespace platform {
namespace {

PixelSize to_points(PixelSize size, f32 density) {
    const auto points = [&](u32 pixels) {
        return std::max(base::sat<u32>(std::round(static_cast<f32>(pixels) / density)), 1u);
    };
    return {points(size.width), points(size.height)};
}

u32 to_pixels(int points, f32 density) {
    return base::sat<u32>(std::round(static_cast<f32>(points) * density));
}

/// Whether a side of a new window can grow from `length` to `wanted`. The window opened in the middle of the
/// monitor and keeps its upper left corner, and at the other end there may be a panel. All are in points.
bool has_room(u32 wanted, u32 length, u32 monitor) {
    constexpr u32 panel_and_frame = 100;
    return wanted <= length || 2 * wanted + panel_and_frame <= monitor + length;
}

/// Whether a window on Wayland is in a tile, whose size the desktop chose. SDL does not tell. But when a
/// window's limits are set, SDL changes it back to the size that it had before the tile.
bool is_in_tile(SDL_Window* window, PixelSize own) {
    int width = 0, height = 0, width_before = 0, height_before = 0;
    SDL_GetWindowSize(window, &width, &height);
    if (std::cmp_equal(width, own.width) && std::cmp_equal(height, own.height)) return false;
    SDL_SetWindowAspectRatio(window, 0, 0);
    SDL_GetWindowSize(window, &width_before, &height_before);
    if (width == width_before && height == height_before) return false;
    SDL_SetWindowSize(window, width, height);
    return true;
}

/// SDL answers 0 where it does not know.
f32 or_one(f32 factor) {
    return factor > 0 ? factor : 1;
}

} // namespace

std::optional<Monitor> monitor_of(u32 display) {
    const SDL_DisplayMode* mode = SDL_GetDesktopDisplayMode(display);
    if (!mode) return std::nullopt;
    const f32 density = or_one(mode->pixel_density);
    return Monitor{{to_pixels(mode->w, density), to_pixels(mode->h, density)},
                   or_one(SDL_GetDisplayContentScale(display)) * density,
                   density};
}

std::optional<Monitor> primary_monitor() {
    return monitor_of(SDL_GetPrimaryDisplay());
}

bool is_on_wayland() {
    const char* driver = SDL_GetCurrentVideoDriver();
    return driver && std::string_view(driver) == "wayland";
}

void Window::Destroyer::operator()(SDL_Window* window) const {
    SDL_DestroyWindow(window);
}

void Window::Destroyer::operator()(SDL_Cursor* cursor) const {
    SDL_DestroyCursor(cursor);
}

base::Result<Window> Window::create(const WindowAttributes& attributes, Surface surface) {
    SDL_WindowFlags flags = SDL_WINDOW_HIDDEN | SDL_WINDOW_RESIZABLE | SDL_WINDOW_HIGH_PIXEL_DENSITY;
    if (surface == Surface::opengl) flags |= SDL_WINDOW_OPENGL;
    if (surface == Surface::vulkan) flags |= SDL_WINDOW_VULKAN;
    const f32 density = primary_monitor().value_or(Monitor{}).density;

    Window window;
    window.requested = to_points(attributes.inner_size, density);
    const auto [width, height] = window.requested;
    window.handle.reset(SDL_CreateWindow(attributes.title.c_str(), width, height, flags));
    if (!window.handle) return sdl_error();
    return window;
}

void Window::show() {
    SDL_ShowWindow(handle.get());
}

void Window::hide() {
    SDL_HideWindow(handle.get());
}

void Window::set_title(const std::string& title) {
    SDL_SetWindowTitle(handle.get(), title.c_str());
}

PixelSize Window::inner_size() const {
    int width = 0, height = 0;
    SDL_GetWindowSizeInPixels(handle.get(), &width, &height);
    return {static_cast<u32>(std::max(width, 1)), static_cast<u32>(std::max(height, 1))};
}

void Window::request_inner_size(PixelSize size) {
    const PixelSize own =
        std::exchange(requested, to_points(size, or_one(SDL_GetWindowPixelDensity(handle.get()))));
    // The tile would keep its size, with a smaller window in it.
    if (is_on_wayland() && is_in_tile(handle.get(), own)) return;
    SDL_SetWindowSize(handle.get(), requested.width, requested.height);
}

void Window::correct_inner_size(PixelSize size, const Monitor& monitor) {
    int width = 0, height = 0;
    SDL_GetWindowSize(handle.get(), &width, &height);
    // The desktop may have shortened one side already.
    const bool is_own = std::cmp_equal(width, requested.width) || std::cmp_equal(height, requested.height);
    const PixelSize wanted = to_points(size, monitor.density);
    const PixelSize whole = to_points(monitor.size, monitor.density);
    const bool fits =
        has_room(wanted.width, width, whole.width) && has_room(wanted.height, height, whole.height);
    if (is_own && fits && std::exchange(requested, wanted) != wanted)
        SDL_SetWindowSize(handle.get(), wanted.width, wanted.height);
}

f32 Window::scale_factor() const {
    return or_one(SDL_GetWindowDisplayScale(handle.get()));
}

std::optional<Monitor> Window::monitor() const {
    return monitor_of(SDL_GetDisplayForWindow(handle.get()));
}

bool Window::is_in_sight() const {
    return (SDL_GetWindowFlags(handle.get()) & (SDL_WINDOW_MINIMIZED | SDL_WINDOW_OCCLUDED)) == 0;
}

bool Window::is_maximized() const {
    return (SDL_GetWindowFlags(handle.get()) & SDL_WINDOW_MAXIMIZED) != 0;
}

bool Window::is_fullscreen() const {
    return (SDL_GetWindowFlags(handle.get()) & SDL_WINDOW_FULLSCREEN) != 0;
}

void Window::set_fullscreen(bool on) {
    SDL_SetWindowFullscreen(handle.get(), on);
    // A size that is asked for before the change is through would be lost.
    SDL_SyncWindow(handle.get());
}

void Window::set_cursor(CursorShape shape) {
    constexpr SDL_SystemCursor by_shape[] = {
        SDL_SYSTEM_CURSOR_DEFAULT,   SDL_SYSTEM_CURSOR_TEXT,        SDL_SYSTEM_CURSOR_EW_RESIZE,
        SDL_SYSTEM_CURSOR_NS_RESIZE, SDL_SYSTEM_CURSOR_NESW_RESIZE, SDL_SYSTEM_CURSOR_NWSE_RESIZE,
    };
    if (std::exchange(cursor_shape, shape) == shape) return;
    SDL_Cursor* const shaped = SDL_CreateSystemCursor(by_shape[static_cast<size_t>(shape)]);
    SDL_SetCursor(shaped);
    cursor.reset(shaped);
}

void Window::start_typing(Caret at) {
    const std::optional<Caret> before = std::exchange(caret, at);
    if (before == at) return;
    const f32 density = or_one(SDL_GetWindowPixelDensity(handle.get()));
    const auto points = [&](f32 pixels) { return base::sat<int>(pixels / density); };
    const SDL_Rect line{points(at.x), points(at.y), 1, points(at.height)};
    SDL_SetTextInputArea(handle.get(), &line, 0);
    if (!before) SDL_StartTextInput(handle.get());
}

void Window::stop_typing() {
    if (std::exchange(caret, std::nullopt)) SDL_StopTextInput(handle.get());
}

} // namespace platform
