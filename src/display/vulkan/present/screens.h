// Draws the console's screens: pixels from the processor through a texture each, and images of the hardware
// renderer where they are. A frame goes through `prepare`, `record_uploads`, `record_draws` and `submitted`,
// and may be given up after any of them.
#pragma once

#include "display/screen_layout.h"
#include "display/screen_sampling.h"
#include "display/screen_types.h"
#include "display/vulkan/present/pipeline.h"
#include "display/vulkan/present/texture.h"

namespace display {

class ScreenPainter {
public:
    explicit ScreenPainter(const Device& drawing) : device(drawing) {}

    base::Result<void> create(const PresentTarget& target);

    /// The GPU must be done with the slot's last frame.
    base::Result<void> prepare(size_t frame_slot, const ScreenImages& images);
    void record_uploads(VkCommandBuffer commands) const;
    void record_draws(VkCommandBuffer commands, VkExtent2D window, const ScreenView& view) const;
    void submitted();

    void forget_screens();

private:
    /// What draws a screen from one image, or from those of both eyes.
    struct Pipelines {
        Owned<VkDescriptorSetLayout> set_layout;
        Owned<VkPipelineLayout> layout;
        u32 fragment_constants_size = 0;
        std::array<Owned<VkPipeline>, sampling_count> by_sampling;
    };

    /// What a screen is drawn from in this frame.
    struct Source {
        VkDescriptorImageInfo image{};
        VkExtent2D size{};
        std::array<f32, 4> area{0, 0, 1, 1}, bounds{0, 0, 1, 1};
    };

    struct Screen {
        Texture texture;
        /// A picture for each frame slot, so that none changes while the GPU copies it.
        BufferRecord staging;
        /// Whether a frame that filled the texture has reached the queue.
        bool initialized = false;
        /// Whether the screen's last picture went to the texture.
        bool has_picture = false;
        bool uploaded_this_frame = false;
        std::optional<Source> source;
        std::array<VkDescriptorSet, frame_slot_count> sets{};
    };

    base::Result<void> create_pipelines(Pipelines& pipelines, const PresentTarget& target,
                                        VkShaderModule vertex, u32 image_count);
    base::Result<void> allocate_sets();
    base::Result<void> create_screen_image(Screen& screen, VkExtent2D size);
    base::Result<void> upload_screen_image(Screen& screen, const gpu::ScreenImage& image);
    void write_descriptors() const;
    void record_quad(VkCommandBuffer commands, VkExtent2D window, const ScreenView& view,
                     const ScreenQuad& quad) const;

    const Device& device;
    Pipelines single, stereo;
    Owned<VkSampler> sampler;
    Owned<VkDescriptorPool> pool;
    std::array<VkDescriptorSet, frame_slot_count> stereo_sets{};
    Screen left, bottom, right;
    bool has_right_eye = false;
    size_t slot = 0;
};

} // namespace display
