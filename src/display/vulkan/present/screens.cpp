/*
 * Turns a frame's screen images into Vulkan commands that draw one triangle per quad. Preparing a
 * frame picks a source for the left, bottom and right screens: a view from the renderer, a texture
 * filled from the processor's pixels through staging memory, or nothing. The current slot's
 * descriptor sets are then pointed at those sources, and the recorded commands copy the pixels,
 * wait for the renderer's writes and draw the quads that the layout asks for. A texture counts as
 * filled only once its frame is submitted, so an abandoned frame leaves no screen reading an
 * unfilled one.
 */
#include "display/vulkan/present/screens.h"

#include <algorithm>
#include <cmath>

#include "base/sat.h"
#include "embedded/screen_fragment_spirv.h"
#include "embedded/screen_vertex_spirv.h"
#include "embedded/stereo_fragment_spirv.h"

namespace display {

namespace {

constexpr ResourceSteps image_steps{.error = vk_step_error,
                                    .create = "creating a screen image",
                                    .no_memory = "no device-local memory for a screen image",
                                    .allocate = "allocating image memory",
                                    .bind = "binding image memory",
                                    .finish = "creating a screen image view"};
constexpr ResourceSteps staging_steps{.error = vk_step_error,
                                      .create = "creating a staging buffer",
                                      .no_memory = "no host-visible memory for a staging buffer",
                                      .allocate = "allocating staging memory",
                                      .bind = "binding staging memory",
                                      .finish = "mapping staging memory"};

/// As stereo.frag declares them. A single image needs only those before `stereo`.
struct FragmentConstants {
    // The order matters: area and bounds take bytes 0 to 31, and the single-image pipelines are
    // given just those.
    std::array<f32, 4> area{}, bounds{};
    i32 stereo = 0, swap = 0;
    // The two integers end at byte 40, but a vec4 in a push constant block starts at a multiple of
    // 16, so this has to lie at 48. The struct is then 80 bytes long.
    alignas(16) std::array<f32, 4> right_area{};
    std::array<f32, 4> right_bounds{};
};
// The vertex stage has its rotation in bytes 0 to 3. The fragment constants start at the next
// multiple of 16 and end at 96 at the latest, within the 128 bytes that Vulkan guarantees.
constexpr u32 fragment_constants_offset = 16;

// Four bytes a pixel, so 100 by 50 pixels take 20000. The width is widened first, or the product
// could wrap at 32 bits.
u64 byte_count(VkExtent2D size) {
    return u64{size.width} * size.height * 4;
}

/// Empty unless the image is a new picture from the processor.
std::span<const u8> pixels_of(const gpu::ScreenImage& image) {
    // A buffer longer than its image is cut to the image's size, so that copying it cannot run
    // into the next slot's part of the staging memory. A width or height of zero gives an empty
    // span.
    const auto* picture = std::get_if<gpu::CpuPicture>(&image.content);
    if (!picture || !picture->rgba) return {};
    return {picture->rgba->data(),
            std::min<u64>(picture->rgba->size(), byte_count({image.width, image.height}))};
}

bool shows_something(const gpu::ScreenImage& image) {
    // An image of the renderer has no pixels here to look at, so its size decides.
    if (std::holds_alternative<gpu::RendererImage>(image.content))
        return image.width != 0 && image.height != 0;
    return !pixels_of(image).empty();
}

/// The triangle covers pixels from the first one whose centre lies in the rectangle, and reaches far beyond
/// it. This ends it before the first pixel whose centre lies behind the rectangle, where the next screen may
/// start.
VkRect2D scissor_for(const ScreenRect& rect, VkExtent2D window) {
    // The start is held within the window first, so the subtractions from the window's size below
    // cannot wrap.
    const u32 x = std::min(base::sat<u32>(rect.x), window.width);
    const u32 y = std::min(base::sat<u32>(rect.y), window.height);
    // With a start at 10 and an edge at 110.3, ceil(109.8) - 10 gives 100 pixels, 10 to 109; the
    // centre of pixel 110, at 110.5, lies behind the edge. An edge at 110.6 gives 101.
    const auto count = [](u32 from, f32 edge) { return base::sat<u32>(std::ceil(edge - 0.5f) - from); };
    return {{static_cast<i32>(x), static_cast<i32>(y)},
            {std::min(count(x, rect.x + rect.width), window.width - x),
             std::min(count(y, rect.y + rect.height), window.height - y)}};
}

} // namespace

// The order counts: the descriptor sets need the set layouts made with the pipelines, and the
// right image takes its size from the left one. The vertex shader module serves both groups of
// pipelines and is not needed once they exist.
base::Result<void> ScreenPainter::create(const PresentTarget& target) {
    const auto vertex = load_present_shader(device, embedded::screen_vertex_spirv);
    TRY(vertex);
    TRY(create_pipelines(single, target, **vertex, 1));
    TRY(create_pipelines(stereo, target, **vertex, 2));
    TRY(vk_step("creating the sampler", sampler.create(device, sampler_with(VK_FILTER_LINEAR))));
    TRY(allocate_sets());
    TRY(create_screen_image(left, {gpu::top_screen_width, gpu::screen_height}));
    TRY(create_screen_image(bottom, {gpu::bottom_screen_width, gpu::screen_height}));
    return create_screen_image(right, left.texture.size);
}

base::Result<void> ScreenPainter::create_pipelines(Pipelines& pipelines, const PresentTarget& target,
                                                   VkShaderModule vertex, u32 image_count) {
    const bool both_eyes = image_count == 2;
    TRY(vk_step("creating the descriptor set layout",
                create_descriptor_set_layout(pipelines.set_layout, device, image_count)));
    const auto fragment = both_eyes ? load_present_shader(device, embedded::stereo_fragment_spirv)
                                    : load_present_shader(device, embedded::screen_fragment_spirv);
    TRY(fragment);

    // 80 bytes for both eyes and 32 for one image. `record_quad` pushes exactly this many, so the
    // push matches the range declared in the layout.
    pipelines.fragment_constants_size =
        both_eyes ? sizeof(FragmentConstants) : offsetof(FragmentConstants, stereo);
    const VkPushConstantRange ranges[] = {
        {VK_SHADER_STAGE_VERTEX_BIT, 0, sizeof(i32)},
        {VK_SHADER_STAGE_FRAGMENT_BIT, fragment_constants_offset, pipelines.fragment_constants_size}};
    TRY(vk_step("creating the pipeline layout",
                create_pipeline_layout(pipelines.layout, device, *pipelines.set_layout, ranges)));

    PresentPipeline wanted{target, *pipelines.layout, vertex, **fragment};
    // The pipelines differ only in `variant`, which goes up in step with the array index.
    // `record_quad` indexes by the `Sampling` value, so the shader's variants must keep the order
    // of that enum.
    for (Owned<VkPipeline>& pipeline : pipelines.by_sampling) {
        TRY(vk_step("creating the pipeline", create_present_pipeline(pipeline, device, wanted)));
        ++wanted.variant;
    }
    return {};
}

base::Result<void> ScreenPainter::allocate_sets() {
    // A frame has one set of one texture for each of the three screens, and a stereo set of two.
    // With two frame slots that makes 8 sets and 10 textures.
    constexpr u32 sets_a_frame = 3 + 1, textures_a_frame = 3 + 2;
    TRY(vk_step("creating the descriptor pool",
                create_descriptor_pool(pool, device, frame_slot_count * sets_a_frame,
                                       frame_slot_count * textures_a_frame)));
    const auto allocate = [&](std::span<VkDescriptorSet> sets, const Pipelines& user) -> base::Result<void> {
        for (VkDescriptorSet& set : sets)
            TRY(vk_step("allocating descriptor sets",
                        allocate_descriptor_set(set, device, *pool, *user.set_layout)));
        return {};
    };
    // A set must be made with the layout of the pipelines it is bound to: the screens' own sets go
    // with `single`, the shared ones with `stereo`.
    for (Screen* screen : {&left, &bottom, &right}) TRY(allocate(screen->sets, single));
    return allocate(stereo_sets, stereo);
}

// Both resources are made before the screen is touched, so a failure leaves it as it was. Success
// replaces the old texture and staging buffer, which the GPU must no longer be using.
base::Result<void> ScreenPainter::create_screen_image(Screen& screen, VkExtent2D size) {
    auto texture = create_texture(device, size, image_steps);
    TRY(texture);
    auto staging = create_buffer(device, frame_slot_count * byte_count(size),
                                 VK_BUFFER_USAGE_TRANSFER_SRC_BIT, false, staging_steps);
    TRY(staging);
    std::ranges::fill(staging->bytes, 0);
    screen.texture = std::move(*texture);
    screen.staging = std::move(*staging);
    // The new texture holds nothing yet, whatever the old one held.
    screen.initialized = false;
    return {};
}

base::Result<void> ScreenPainter::upload_screen_image(Screen& screen, const gpu::ScreenImage& image) {
    const VkExtent2D size{image.width, image.height};
    screen.uploaded_this_frame = false;
    screen.source.reset();
    if (const auto* drawn = std::get_if<gpu::RendererImage>(&image.content)) {
        // The texture no longer holds the screen's last picture, so a later frame without a new
        // one must not bring it back.
        screen.has_picture = false;
        // The general layout also marks the source as the renderer's; `record_uploads` looks for
        // it to decide on its barrier.
        screen.source = {{*sampler, reinterpret_cast<VkImageView>(drawn->view), VK_IMAGE_LAYOUT_GENERAL},
                         size,
                         drawn->area,
                         drawn->bounds};
        return {};
    }

    if (const auto pixels = pixels_of(image); !pixels.empty()) {
        if (size.width != screen.texture.size.width || size.height != screen.texture.size.height) {
            // The other frame in flight may still read the old texture or staging buffer, which
            // are about to be replaced.
            TRY(vk_step("waiting for idle", device.vk.vkDeviceWaitIdle(device.handle)));
            TRY(create_screen_image(screen, size));
        }
        // A slot writes only its own part: with pictures of 20000 bytes, slot 1 starts at byte
        // 20000. `record_uploads` works out the same offset from the texture's size, which equals
        // `size` by now.
        std::ranges::copy(pixels, &screen.staging.bytes[slot * byte_count(size)]);
        screen.uploaded_this_frame = screen.has_picture = true;
    }
    // If the frame with the first upload was given up, there is a picture on record but nothing in
    // the texture. The screen then has no source until new pixels come.
    if (screen.has_picture && (screen.initialized || screen.uploaded_this_frame))
        screen.source = {{*sampler, *screen.texture.view, VK_IMAGE_LAYOUT_SHADER_READ_ONLY_OPTIMAL},
                         screen.texture.size};
    return {};
}

// Changes only the current slot's sets, as the other slot's may be in use by the GPU. A screen
// without a source keeps its old set, which is not bound because `record_quad` skips it.
void ScreenPainter::write_descriptors() const {
    for (const Screen* screen : {&left, &bottom, &right})
        if (screen->source) write_descriptor(device, screen->sets[slot], 0, screen->source->image);
    // A right eye that shows something has been given a source by now, so only the left one needs
    // checking.
    if (!has_right_eye || !left.source) return;
    write_descriptor(device, stereo_sets[slot], 0, left.source->image);
    write_descriptor(device, stereo_sets[slot], 1, right.source->image);
}

base::Result<void> ScreenPainter::prepare(size_t frame_slot, const ScreenImages& images) {
    // Set first, since the uploads and the descriptors both go by it.
    slot = frame_slot;
    has_right_eye = shows_something(images.right);
    TRY(upload_screen_image(left, images.left));
    TRY(upload_screen_image(bottom, images.bottom));
    TRY(upload_screen_image(right, images.right));
    write_descriptors();
    return {};
}

// Belongs before the render pass, where copies are not allowed.
void ScreenPainter::record_uploads(VkCommandBuffer commands) const {
    bool from_renderer = false;
    for (const Screen* screen : {&left, &bottom, &right}) {
        from_renderer |= screen->source && screen->source->image.imageLayout == VK_IMAGE_LAYOUT_GENERAL;
        if (!screen->uploaded_this_frame) continue;
        record_upload(device, commands,
                      {.image = *screen->texture.image,
                       .area = {{}, screen->texture.size},
                       .was_filled = screen->initialized,
                       .source = *screen->staging.buffer,
                       .offset = slot * byte_count(screen->texture.size)});
    }
    if (!from_renderer) return;
    // One barrier serves all images of the renderer. It covers whatever earlier commands on the
    // queue wrote, at any stage, and makes it visible to the fragment shader. The images stay in
    // the general layout, so none needs a transition.
    const VkMemoryBarrier drawn{.sType = VK_STRUCTURE_TYPE_MEMORY_BARRIER,
                                .srcAccessMask = VK_ACCESS_MEMORY_WRITE_BIT,
                                .dstAccessMask = VK_ACCESS_SHADER_READ_BIT};
    device.vk.vkCmdPipelineBarrier(commands, VK_PIPELINE_STAGE_ALL_COMMANDS_BIT,
                                   VK_PIPELINE_STAGE_FRAGMENT_SHADER_BIT, 0, 1, &drawn, 0, nullptr, 0,
                                   nullptr);
}

void ScreenPainter::record_quad(VkCommandBuffer commands, VkExtent2D window, const ScreenView& view,
                                const ScreenQuad& quad) const {
    // A quad for both eyes takes the left screen here, whose size then decides the sampling.
    const Screen& screen = quad.slot == ScreenSlot::bottom      ? bottom
                           : quad.slot == ScreenSlot::right_eye ? right
                                                                : left;
    const VkRect2D scissor = scissor_for(quad.rect, window);
    if (!screen.source || scissor.extent.width == 0 || scissor.extent.height == 0) return;

    // Both eyes' pictures have the same size.
    const Source& source = *screen.source;
    const Sampling sampling =
        sampling_for(source.size.width, source.size.height, {quad.rect.width, quad.rect.height}, view);
    FragmentConstants constants{source.area, source.bounds};
    const bool both_eyes = quad.slot == ScreenSlot::both_eyes;
    // Such a quad may only come in a frame with a right eye, for which `prepare` has set the right
    // source.
    if (both_eyes) {
        constants.stereo = stereo_number(view.stereo);
        constants.swap = view.swap_eyes;
        constants.right_area = right.source->area;
        constants.right_bounds = right.source->bounds;
    }
    const Pipelines& pipelines = both_eyes ? stereo : single;
    const VkDescriptorSet set = both_eyes ? stereo_sets[slot] : screen.sets[slot];
    const VkViewport viewport{quad.rect.x, quad.rect.y, quad.rect.width, quad.rect.height, 0, 1};
    // The orientation counts quarter turns, so a value of 3 becomes 270.
    const i32 degrees = static_cast<i32>(view.orientation) * 90;

    const VolkDeviceTable& vk = device.vk;
    vk.vkCmdSetViewport(commands, 0, 1, &viewport);
    vk.vkCmdSetScissor(commands, 0, 1, &scissor);
    vk.vkCmdBindPipeline(commands, VK_PIPELINE_BIND_POINT_GRAPHICS,
                         *pipelines.by_sampling[static_cast<size_t>(sampling)]);
    vk.vkCmdBindDescriptorSets(commands, VK_PIPELINE_BIND_POINT_GRAPHICS, *pipelines.layout, 0, 1, &set, 0,
                               nullptr);
    vk.vkCmdPushConstants(commands, *pipelines.layout, VK_SHADER_STAGE_VERTEX_BIT, 0, sizeof degrees,
                          &degrees);
    vk.vkCmdPushConstants(commands, *pipelines.layout, VK_SHADER_STAGE_FRAGMENT_BIT,
                          fragment_constants_offset, pipelines.fragment_constants_size, &constants);
    // No vertex buffer is bound. The viewport places the triangle on the quad, and the scissor
    // cuts off what reaches beyond it.
    vk.vkCmdDraw(commands, 3, 1, 0, 0);
}

void ScreenPainter::record_draws(VkCommandBuffer commands, VkExtent2D window, const ScreenView& view) const {
    for (const ScreenQuad& quad : screen_quads(window.width, window.height, view, has_right_eye))
        record_quad(commands, window, view, quad);
}

// To be called once the frame is in the queue and before the next `prepare`, which clears the
// upload flags. A texture that was filled once stays so until it is replaced.
void ScreenPainter::submitted() {
    for (Screen* screen : {&left, &bottom, &right}) screen->initialized |= screen->uploaded_this_frame;
}

// The textures stay and are reused by the next pictures. Sources already chosen for a frame are
// not withdrawn; the change shows from the next `prepare`.
void ScreenPainter::forget_screens() {
    for (Screen* screen : {&left, &bottom, &right}) screen->has_picture = false;
}

} // namespace display
