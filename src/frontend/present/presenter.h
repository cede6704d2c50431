// The window together with what draws into it. Main thread only, while the `platform::EventLoop` lives.
#pragma once

#include "display/backend_kind.h"
#include "display/gl/gl_presenter.h"
#include "display/vulkan/present/presenter.h"
#include "platform/gl_context.h"

namespace frontend {

/// Stands in for Vulkan from the loss of its device until there is a new one. Presenting fails for this
/// reason.
struct LostBackend {
    std::string reason;
};

struct GlBackend {
    platform::GlContext context;
    display::GlScreenPresenter screens;
};

/// Leaves the window empty.
struct NoBackend {
    /// Wayland shows only windows that something was drawn into. This draws black, at each new size.
    std::optional<GlBackend> black;
    platform::PixelSize drawn_size;
};

struct Presenter {
    platform::Window window;
    std::variant<NoBackend, GlBackend, display::VulkanPresenter, LostBackend> backend;
};

/// Shows the window once its backend has started.
base::Result<Presenter> create_presenter(const platform::WindowAttributes& attributes,
                                         display::BackendKind kind);

/// Called after a `presenter_lost`. Does the least that may help: gives the window a new surface. The device
/// and all that lies there stay in use.
base::Result<void> renew_surface(Presenter& presenter);

/// Gives a Vulkan presenter's window a new device, which has none of the old one's images and textures. Where
/// none can be had yet, the next frame fails as a `presenter_lost` again.
void restart_vulkan(Presenter& presenter);

/// Opens another window, which takes the place of the one that Vulkan fails to show anything in.
base::Result<void> switch_to_opengl(Presenter& presenter, const platform::WindowAttributes& attributes);

/// "none", "opengl" or "vulkan".
std::string_view backend_name(const Presenter& presenter);

/// Whether `present_frame` waits for the display.
bool is_blocking(const Presenter& presenter);

/// Whether `present_frame` makes a late title later still: it waits, or the processor does its drawing.
bool holds_up_title(const Presenter& presenter);

/// The device on which a hardware renderer's images need no copy to be shown, if there is one.
std::shared_ptr<display::RendererDevice> shared_device(const Presenter& presenter);

/// For when a title stops: Vulkan would show its last pictures again wherever a frame brings none.
void forget_screens(Presenter& presenter);

/// Draws at the size that the window has now, and shows it.
base::Result<void, display::PresentError> present_frame(Presenter& presenter, const display::ScreenView& view,
                                                        const display::ScreenImages& images,
                                                        const display::OverlayFrame& overlay);

} // namespace frontend
