// A window on the desktop, and the monitor that it is on. Main thread only, while the `EventLoop` lives. All
// sizes are in the monitor's own pixels.
#pragma once

#include <memory>
#include <optional>
#include <string>

#include "base/result.h"

struct SDL_Cursor;
struct SDL_Window;
struct VkInstance_T;
struct VkSurfaceKHR_T;

namespace platform {

struct PixelSize {
    u32 width = 0, height = 0;

    bool operator==(const PixelSize&) const = default;
};

struct Monitor {
    /// The whole monitor, task bars included.
    PixelSize size;
    /// By how much the user has things enlarged: 1.5 for 150 %.
    f32 scale_factor = 1;
    /// Some desktops measure windows in points, of this many pixels each.
    f32 density = 1;
};

std::optional<Monitor> primary_monitor();
/// For the other files of this folder, by SDL's number.
std::optional<Monitor> monitor_of(u32 display);

/// Wayland shows a window only once something was drawn into it, and only then tells which monitor it is on.
bool is_on_wayland();

struct WindowAttributes {
    std::string title;
    PixelSize inner_size;
};

/// What will draw into a window; that cannot be changed later.
enum class Surface : u8 { none, opengl, vulkan };

/// The last two are the diagonals, from left to right.
enum class CursorShape : u8 { arrow, text, resize_sideways, resize_upright, resize_rising, resize_falling };

/// The top of the line that is typed on, and its height.
struct Caret {
    f32 x = 0, y = 0, height = 0;

    bool operator==(const Caret&) const = default;
};

class Window {
public:
    /// It can be resized, and stays hidden until `show`.
    static base::Result<Window> create(const WindowAttributes& attributes, Surface surface);

    void show();
    void hide();
    void set_title(const std::string& title);

    /// Each side is at least 1, also while it is minimised.
    PixelSize inner_size() const;
    /// The desktop may refuse, or comply later. In a tile, a window on Wayland keeps its size.
    void request_inner_size(PixelSize size);
    /// Gives a new window the size that suits the `monitor` on which it turned out to open. Nothing changes
    /// if the desktop chose another size for the window, as in a tile, or if it would grow out of sight.
    void correct_inner_size(PixelSize size, const Monitor& monitor);

    f32 scale_factor() const;
    std::optional<Monitor> monitor() const;

    /// False while the window is minimised, or while the desktop says that nothing of it can be seen.
    bool is_in_sight() const;
    bool is_maximized() const;
    bool is_fullscreen() const;
    /// Borderless on the monitor that it is on, whose video mode stays.
    void set_fullscreen(bool on);

    // These three cost nothing when they change nothing.
    void set_cursor(CursorShape shape);
    /// Keys make `TextTyped` events too, and an input method shows its choices at the caret.
    void start_typing(Caret at);
    void stop_typing();

    /// For the other files of this folder.
    SDL_Window* sdl_window() const { return handle.get(); }

private:
    friend class GlContext;
    friend base::Result<VkSurfaceKHR_T*> create_vulkan_surface(const Window& window, VkInstance_T* instance);

    struct Destroyer {
        void operator()(SDL_Window* window) const;
        void operator()(SDL_Cursor* cursor) const;
    };
    std::unique_ptr<SDL_Window, Destroyer> handle;
    /// The size that was last asked for, in points.
    PixelSize requested;
    std::unique_ptr<SDL_Cursor, Destroyer> cursor;
    CursorShape cursor_shape = CursorShape::arrow;
    std::optional<Caret> caret;
};

} // namespace platform
