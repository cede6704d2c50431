#include "display/hardware/renderer.h"

#include "display/hardware/draw/draws.h"
#include "display/hardware/fills.h"
#include "display/hardware/texture_copies.h"
#include "display/hardware/transfers.h"
#include "gpu/log.h"

namespace display {

namespace {

using gpu::GpuMemoryView;

constexpr gpu::GuestRange all_memory{0, u64{1} << 32};

/// The GPU is given up after `max_starved_frames` frames that did not get the memory they needed. Titles draw
/// at least every few frames, so if more than `max_frames_between` others lie in between, counting starts
/// again.
constexpr u32 max_starved_frames = 30, max_frames_between = 8;

class HardwareRenderer final : public gpu::Renderer {
public:
    HardwareRenderer(std::shared_ptr<RendererDevice> device, const RendererSettings& settings)
        : parts(std::move(device), settings) {}

    /// Also waits for the presenter's work, which may still sample the screens.
    ~HardwareRenderer() override { parts.device.vk.vkDeviceWaitIdle(parts.device.handle); }

    base::Result<void> setup_renderer_device(std::optional<u64> program_id) {
        TRY(parts.submissions.set_up(parts.settings));
        TRY(parts.textures.set_up());
        auto created = Draws::create(parts, program_id);
        TRY(created);
        draws = std::move(*created);
        parts.utilities.cache = draws->pipeline_cache();
        return {};
    }

    bool shades_on_gpu() const override { return parts.settings.gpu_shading; }
    u32 scale() const override { return parts.settings.scale; }
    bool shown_from_gpu() const override { return parts.settings.shown_from_gpu; }
    bool lost() const override { return parts.submissions.lost() || starved_frames == max_starved_frames; }

    void end_frame() override {
        ++frames_since_starved;
        const bool refused = parts.submissions.take_refusal();
        // A texture pack's picture that finds no room is no failure.
        if (!std::exchange(failed, false) || !refused) return;
        starved_frames = frames_since_starved > max_frames_between ? 1 : starved_frames + 1;
        frames_since_starved = 0;
    }

    gpu::PictureMode picture_mode() const override { return parts.inbetween.mode; }
    void set_picture_mode(gpu::PictureMode mode) override { parts.inbetween.mode = mode; }
    bool inbetween_frame() const override { return parts.inbetween.enabled(); }
    void forget_surface_marks(bool in_between) override { parts.inbetween.forget_surface_marks(in_between); }

    void forget_guest_memory() override {
        parts.coherence.forget(guest_bytes(all_memory));
        draws->forget_guest_memory();
    }

    gpu::SurfaceBindings bind_textures(GpuMemoryView& view, const gpu::Registers& registers) override {
        // A submission that fails here has lost the GPU, which the draw itself reports.
        if (!make_room(view)) return {};
        return parts.drawn_textures.bind_texture_surfaces(view, registers);
    }

    base::Result<void> draw(GpuMemoryView& view, const gpu::HardwareDrawInput& input) override {
        TRY(parts.submissions.begin_commands());
        return noted(draws->draw(view, input));
    }

    base::Result<void> write_back(GpuMemoryView& view, gpu::GuestRange range) override {
        auto written = noted(parts.coherence.write_back(view, guest_bytes(range)));
        // What a lost GPU holds will never arrive, and asking again would only fill the log.
        if (lost()) parts.coherence.forget(guest_bytes(all_memory));
        return written;
    }

    base::Result<void> write_back_all(GpuMemoryView& view) override { return write_back(view, all_memory); }

    void before_overwrite(gpu::GuestRange range) override { parts.coherence.forget(guest_bytes(range)); }

    base::Result<void> before_fill(GpuMemoryView& view, gpu::GuestRange range, u32 value_width) override {
        return settle_cut_surfaces(parts, view, guest_bytes(range), value_width);
    }

    base::Result<void> fill(gpu::GuestRange range, std::span<const u8> filled) override {
        TRY(submit_if_crowded());
        return gpu_memory_fill(parts, guest_bytes(range), filled);
    }

    base::Result<bool> transfer(GpuMemoryView& view, const gpu::DisplayTransfer& transfer) override {
        TRY(make_room(view));
        return noted(transfer_surfaces(parts, view, transfer));
    }

    base::Result<bool> copy(GpuMemoryView& view, const gpu::TextureCopy& copy) override {
        TRY(make_room(view));
        return copy_between_surfaces(parts, view, copy);
    }

    std::optional<gpu::ScreenLocation>
    find_screen_surface(const gpu::FramebufferBytes& framebuffer) override {
        return parts.screens.find_screen_surface(framebuffer);
    }

    base::Result<std::optional<gpu::RendererImage>> screen(const gpu::ScreenLocation& location,
                                                           bool inbetween) override {
        return parts.screens.flush_for_screen(location, inbetween);
    }

    gpu::CpuPicture show_screen(const gpu::ScreenLocation& location) override {
        const auto picture = parts.screens.show_screen(location);
        if (!picture) gpu::gpu_log.error("the GPU could not show a screen, {}", picture.error());
        return picture.value_or({});
    }

    gpu::CpuPicture read_back_screen(const gpu::ScreenLocation& location, bool inbetween) override {
        return parts.screens.read_back_screen(location, inbetween).value_or({});
    }

private:
    /// Notes the failure of anything that the picture cannot do without.
    template <class T> base::Result<T> noted(base::Result<T> result) {
        failed |= !result;
        return result;
    }

    base::Result<void> submit_if_crowded() {
        if (parts.submissions.crowded() || lost()) return parts.submissions.submit_commands();
        return {};
    }

    /// Called between two operations, when nobody holds a surface, an image or a range of the ring.
    base::Result<void> make_room(GpuMemoryView& view) {
        TRY(submit_if_crowded());
        const u64 batch = parts.submissions.serial();
        if (std::exchange(trimmed_batch, batch) == batch) return {};
        // If writing back fails, the surfaces stay as they are, and whoever needs their bytes reports it.
        const std::vector<Surface*> abandoned = parts.surfaces.abandoned();
        std::ignore = (parts.surfaces.crowded() ? parts.coherence.write_back_surfaces(view, abandoned)
                                                : parts.coherence.write_back_gradually(view, abandoned));
        parts.surfaces.trim();
        parts.drawn_textures.trim();
        parts.textures.trim();
        return {};
    }

    RendererParts parts;
    std::unique_ptr<Draws> draws;
    u64 trimmed_batch = 0;
    bool failed = false; ///< in this frame
    u32 starved_frames = 0, frames_since_starved = 0;
};

std::string describe(const Device& device, const RendererSettings& settings) {
    return fmt::format("{} at {}x{}{}", device.name(), settings.scale,
                       settings.gpu_shading ? "" : ", vertices shaded on the CPU,",
                       settings.shown_from_gpu ? ", shown straight from the GPU," : "");
}

} // namespace

base::Result<CreatedRenderer> create_hardware_renderer(RendererRequest request) {
    const bool shared = request.device != nullptr;
    const auto device = shared ? std::move(request.device) : open_renderer_device();
    TRY(device);
    if ((*device)->properties.deviceType == VK_PHYSICAL_DEVICE_TYPE_CPU && !request.accepts_processor)
        return CreatedRenderer{nullptr, std::string((*device)->name())};

    const auto settings = renderer_settings(**device, request.scale, shared);
    TRY(settings);

    auto renderer = std::make_unique<HardwareRenderer>(*device, *settings);
    TRY(renderer->setup_renderer_device(request.program_id));
    return CreatedRenderer{std::move(renderer), describe(**device, *settings)};
}

} // namespace display
