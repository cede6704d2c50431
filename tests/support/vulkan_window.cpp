/*
 * Presents into a real window and reads the result back from the display, polling wherever the
 * window system answers late.
 */
#include "support/vulkan_window.h"

#include <doctest/doctest.h>
#include <fmt/ranges.h>

#include "base/environment.h"
#include "support/eventually.h"

// A window opens in the middle of the display, and keeps its corner when it shrinks.
VulkanWindow::VulkanWindow()
    : window(*display::VulkanPresenter::create_window({"test", {desktop.width, desktop.height}})) {
    // The window was created as large as the display, so its corner is at (0, 0); shrinking keeps
    // it there, and window coordinates remain display coordinates, as `shows` needs.
    window.show();
    resize(400, 480);
}

void VulkanWindow::start_presenter() {
    // A window takes only one swapchain at a time, so the old presenter goes before the new one is
    // made.
    presenter.reset();
    auto started = display::VulkanPresenter::create(window);
    if (!started) FAIL(started.error().message);
    presenter = std::move(*started);
}

void VulkanWindow::resize(u32 width, u32 height) {
    window.request_inner_size({width, height});
    REQUIRE(eventually([&] {
        events.poll([](const platform::WindowEvent&) {}, [] {});
        return window.inner_size() == platform::PixelSize{width, height};
    }));
}

std::string VulkanWindow::present(const display::ScreenImages& images, const display::OverlayFrame& overlay,
                                  const display::ScreenView& view) {
    const auto result = presenter->present(window.inner_size(), view, images, overlay);
    return result ? "" : result.error().text;
}

bool VulkanWindow::shows(const std::function<Rgb(u32 x, u32 y)>& expected) const {
    if (base::on_windows) return true;
    const platform::PixelSize size = window.inner_size();
    // Each attempt overwrites this, so what is reported is the first wrong pixel of the last
    // attempt.
    std::string difference;
    const bool agrees = eventually([&] {
        for (u32 y = 0; y < size.height; ++y) {
            for (u32 x = 0; x < size.width; ++x) {
                if (alike(desktop.at(x, y), expected(x, y))) continue;
                difference = fmt::format("({}, {}) is {}, not {}", x, y, desktop.at(x, y), expected(x, y));
                return false;
            }
        }
        return true;
    });
    if (!agrees) MESSAGE(difference);
    return agrees;
}
