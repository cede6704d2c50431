// Paints the menus' meshes over the screens, and keeps their textures. A frame goes through `take_textures`,
// `prepare`, `record_uploads`, `record_draws` and `submitted`. It may be given up after any of them: the
// menus send a texture only once, so an update is kept until a frame that carries it has reached the queue.
#pragma once

#include <unordered_map>

#include "display/screen_types.h"
#include "display/vulkan/present/pipeline.h"
#include "display/vulkan/present/texture.h"

namespace display {

class OverlayPainter {
public:
    explicit OverlayPainter(const Device& drawing) : device(drawing) {}

    base::Result<void> create(const PresentTarget& target);

    void take_textures(const OverlayFrame& frame);
    /// The GPU must be done with the slot's last frame.
    base::Result<void> prepare(size_t frame_slot, std::span<const OverlayMesh> meshes);
    void record_uploads(VkCommandBuffer commands) const;
    void record_draws(VkCommandBuffer commands, VkExtent2D window, std::span<const OverlayMesh> meshes) const;
    void submitted();

private:
    struct OverlayTexture {
        Texture texture;
        VkDescriptorSet set = VK_NULL_HANDLE;
    };

    struct FrameSlot {
        /// All vertices, then all indices.
        BufferRecord geometry;
        u64 index_offset = 0;
        BufferRecord staging;
        /// Textures whose last use was this slot's frame or an earlier one.
        std::vector<OverlayTexture> released;
    };

    base::Result<void> create_overlay_pipeline(const PresentTarget& target);
    base::Result<VkDescriptorSet> take_descriptor_set();
    base::Result<void> replace_texture(const OverlayTextureUpdate& update);
    void retire_texture(u64 id);
    void apply_frees();
    base::Result<void> stage_updates();
    base::Result<void> fill_geometry(std::span<const OverlayMesh> meshes);

    const Device& device;
    Owned<VkDescriptorSetLayout> set_layout;
    Owned<VkPipelineLayout> layout;
    Owned<VkPipeline> pipeline;
    Owned<VkSampler> nearest, linear;
    std::vector<Owned<VkDescriptorPool>> pools;
    u32 left_in_last_pool = 0;
    std::vector<VkDescriptorSet> spare_sets;

    std::unordered_map<u64, OverlayTexture> textures;
    std::vector<OverlayTextureUpdate> pending_updates;
    std::vector<u64> pending_frees;
    std::vector<TextureUpload> uploads;
    /// No longer in `textures`; they go with the next frame that is submitted.
    std::vector<OverlayTexture> retired;
    std::array<FrameSlot, frame_slot_count> slots;
    size_t slot = 0;
};

} // namespace display
