/*
 * Pairs a window with what draws into it, and sends each call to the backend that the `Presenter`
 * holds at that moment. `create_presenter` builds the pair and shows the window only when both
 * parts exist. If Vulkan fails, `restart_vulkan` tries again in the same window and otherwise
 * leaves a `LostBackend`, which `present_frame` reports as a lost presenter. `switch_to_opengl`
 * can then replace window and backend together.
 */
#include "frontend/present/presenter.h"

namespace frontend {

namespace {

// On a software renderer it starts over with a new window and context. That second call passes
// `false`, so it goes no deeper.
base::Result<Presenter> create_with_opengl(const platform::WindowAttributes& attributes,
                                           bool multisampled = true) {
    auto window = platform::create_gl_window(attributes, multisampled);
    TRY(window);
    auto context = platform::GlContext::create(*window);
    TRY(context);
    // If OpenGL draws in software, multisampling more than doubles a frame's cost, and changes nothing in
    // upright rectangles.
    if (multisampled && context->is_software()) return create_with_opengl(attributes, false);
    // Comes after the context, because OpenGL functions can be used only with one.
    auto screens = display::GlScreenPresenter::create(platform::gl_get_proc_address);
    TRY(screens);
    return Presenter{std::move(*window), GlBackend{std::move(*context), std::move(*screens)}};
}

base::Result<Presenter> create_empty(const platform::WindowAttributes& attributes) {
    // Wayland shows a window only once something has been drawn into it, so OpenGL is kept behind
    // `NoBackend` to paint it black. If OpenGL cannot be had, the plain window below has to do.
    if (platform::is_on_wayland()) {
        if (auto drawing = create_with_opengl(attributes, false))
            return Presenter{std::move(drawing->window),
                             NoBackend{std::get<GlBackend>(std::move(drawing->backend))}};
    }
    auto window = platform::Window::create(attributes, platform::Surface::none);
    TRY(window);
    return Presenter{std::move(*window), NoBackend{}};
}

base::Result<void, display::PresentError> present_with(GlBackend& gl, platform::PixelSize size,
                                                       const display::ScreenView& view,
                                                       const display::ScreenImages& images,
                                                       const display::OverlayFrame& overlay) {
    gl.screens.present(size.width, size.height, view, images, overlay);
    if (const auto swapped = gl.context.swap_buffers(); !swapped)
        return display::PresentError{.text = swapped.error().message};
    return {};
}

base::Result<Presenter> create_with_vulkan(const platform::WindowAttributes& attributes) {
    auto window = display::VulkanPresenter::create_window(attributes);
    TRY(window);
    auto vulkan = display::VulkanPresenter::create(*window);
    TRY(vulkan);
    return Presenter{std::move(*window), std::move(*vulkan)};
}

} // namespace

base::Result<Presenter> create_presenter(const platform::WindowAttributes& attributes,
                                         display::BackendKind kind) {
    auto presenter = kind == display::BackendKind::Vulkan   ? create_with_vulkan(attributes)
                     : kind == display::BackendKind::OpenGl ? create_with_opengl(attributes)
                                                            : create_empty(attributes);
    // Left until the backend is ready, so that a failed attempt does not show a window here.
    if (presenter) presenter->window.show();
    return presenter;
}

base::Result<void> renew_surface(Presenter& presenter) {
    auto* const vulkan = std::get_if<display::VulkanPresenter>(&presenter.backend);
    // Only Vulkan has a surface to renew; every other backend, a lost one included, answers with
    // an error.
    return vulkan ? vulkan->renew_surface(presenter.window) : base::fail("there is no device");
}

void restart_vulkan(Presenter& presenter) {
    // A window can have only one swapchain at a time.
    presenter.backend = NoBackend{};
    // The window itself is kept. If no new presenter can be made for it, the reason is stored, and
    // `present_frame` returns it from then on.
    if (auto vulkan = display::VulkanPresenter::create(presenter.window))
        presenter.backend = std::move(*vulkan);
    else
        presenter.backend = LostBackend{fmt::format("the GPU stopped working, {}", vulkan.error())};
}

base::Result<void> switch_to_opengl(Presenter& presenter, const platform::WindowAttributes& attributes) {
    // The old backend goes before the new one is made. If that fails, the presenter keeps its old
    // window and has a `NoBackend` that draws nothing.
    presenter.backend = NoBackend{};
    auto with_opengl = create_presenter(attributes, display::BackendKind::OpenGl);
    TRY(with_opengl);
    // The new window is made from `attributes` alone, so full screen is carried over by hand, and
    // before the assignment below replaces the old window.
    if (presenter.window.is_fullscreen()) with_opengl->window.set_fullscreen(true);
    presenter = std::move(*with_opengl);
    return {};
}

std::string_view backend_name(const Presenter& presenter) {
    // Follows the order of the alternatives in `backend`, so a change there needs one here.
    // "vulkan" stands twice because a `LostBackend` comes only from a failed Vulkan restart.
    constexpr std::string_view names[] = {"none", "opengl", "vulkan", "vulkan"};
    return names[presenter.backend.index()];
}

bool is_blocking(const Presenter& presenter) {
    const auto* const vulkan = std::get_if<display::VulkanPresenter>(&presenter.backend);
    // Vulkan in FIFO mode waits for the display's refresh. `GlBackend` always counts as blocking;
    // `NoBackend` does not, even with OpenGL behind it.
    return vulkan ? vulkan->presents_fifo() : std::holds_alternative<GlBackend>(presenter.backend);
}

bool holds_up_title(const Presenter& presenter) {
    const auto* const vulkan = std::get_if<display::VulkanPresenter>(&presenter.backend);
    // Software Vulkan draws on the CPU, so it can hold a title up even when presenting does not
    // block.
    return is_blocking(presenter) || (vulkan && vulkan->is_software());
}

std::shared_ptr<display::RendererDevice> shared_device(const Presenter& presenter) {
    const auto* const vulkan = std::get_if<display::VulkanPresenter>(&presenter.backend);
    // Null for every backend but Vulkan, so callers must manage without a shared device.
    return vulkan ? vulkan->shared_device() : nullptr;
}

void forget_screens(Presenter& presenter) {
    if (auto* const vulkan = std::get_if<display::VulkanPresenter>(&presenter.backend))
        vulkan->forget_screens();
}

base::Result<void, display::PresentError> present_frame(Presenter& presenter, const display::ScreenView& view,
                                                        const display::ScreenImages& images,
                                                        const display::OverlayFrame& overlay) {
    if (auto* const vulkan = std::get_if<display::VulkanPresenter>(&presenter.backend))
        return vulkan->present(presenter.window.inner_size(), view, images, overlay);
    // Has to come before the `std::get` below, which would throw on a lost backend.
    if (const auto* const lost = std::get_if<LostBackend>(&presenter.backend))
        return display::PresentError{.presenter_lost = true, .text = lost->reason};
    const platform::PixelSize size = presenter.window.inner_size();
    if (auto* const gl = std::get_if<GlBackend>(&presenter.backend))
        return present_with(*gl, size, view, images, overlay);
    auto& nothing = std::get<NoBackend>(presenter.backend);
    // Black needs drawing only once per size: after a frame at 800 by 480 the next one returns at
    // once, and a resize to 1024 by 600 draws again. Without `black` nothing is drawn and the size
    // is not noted.
    if (!nothing.black || std::exchange(nothing.drawn_size, size) == size) return {};
    // Empty images and an empty overlay leave nothing but the background.
    return present_with(*nothing.black, size, view, {}, {});
}

} // namespace frontend
