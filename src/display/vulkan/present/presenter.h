// Shows the screens and the overlay in a window through Vulkan, with two frames in flight. Main thread only;
// it must be destroyed before its window.
//
//     window_device.h   instance, surface and device; the device is shared with the renderer where it can be
//     swapchain.h       the window's images, and the render pass that draws into them
//     screens.h         draws the screens      overlay.h   paints the menus over them
//     texture.h, pipeline.h                    what those two have in common
#pragma once

#include <memory>

#include "base/result.h"
#include "display/screen_layout.h"
#include "display/screen_types.h"
#include "platform/window.h"

namespace display {

struct RendererDevice;

class VulkanPresenter {
public:
    /// Creates the window that a presenter needs, or says that there is no Vulkan.
    static base::Result<platform::Window> create_window(const platform::WindowAttributes& attributes);

    static base::Result<VulkanPresenter> create(const platform::Window& window);

    /// Draws into a window of this size. A screen without a new picture shows its last one again. Nothing is
    /// drawn while the window is minimised, or when the display gives no image, which is a passing error. The
    /// overlay's textures then wait for the next frame that is drawn.
    base::Result<void, PresentError> present(platform::PixelSize window_size, const ScreenView& view,
                                             const ScreenImages& images, const OverlayFrame& overlay);

    /// After a `presenter_lost`: gives the window a new surface when that is all it lacks, as after sleep.
    /// What lies on the GPU stays. A failure means that only a new presenter can show anything.
    base::Result<void> renew_surface(const platform::Window& window);

    /// The last pictures are not shown again.
    void forget_screens();

    /// Whether `present` waits for the display.
    bool presents_fifo() const;

    /// Whether the processor does the drawing, as in most virtual machines.
    bool is_software() const;

    /// For the hardware renderer, whose images can then be presented as they are. Null with
    /// MORVEK_COPY_SCREENS, or when the GPU that presents is not enough for the renderer.
    std::shared_ptr<RendererDevice> shared_device() const;

private:
    struct Objects;
    std::shared_ptr<Objects> objects;
};

} // namespace display
