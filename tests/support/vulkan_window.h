// A real window with the Vulkan presenter in it, at the top left corner of a display of its own, under
// validation.
#pragma once

#include "display/vulkan/present/presenter.h"
#include "platform/event_loop.h"
#include "support/virtual_display.h"
#include "support/vulkan.h"

struct VulkanWindow {
    ValidatedVulkan vulkan;
    VirtualDisplay desktop;
    platform::EventLoop events = *platform::EventLoop::create();
    platform::Window window;
    std::optional<display::VulkanPresenter> presenter;

    /// 400 by 480, and without a presenter yet.
    VulkanWindow();

    /// Replaces the presenter, if there is one.
    void start_presenter();
    void resize(u32 width, u32 height);

    /// The error's text, or "".
    std::string present(const display::ScreenImages& images, const display::OverlayFrame& overlay = {},
                        const display::ScreenView& view = {});

    /// Whether every pixel of the window comes to be like `expected`, which the X server takes a moment for.
    /// Always true where the desktop cannot be read.
    bool shows(const std::function<Rgb(u32 x, u32 y)>& expected) const;
};
