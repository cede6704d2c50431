// The renderer's images and the memory behind them. Many drivers allow only 4,096 allocations, so images are
// cut from large blocks. Emulation thread.
#pragma once

#include <list>
#include <map>

#include "display/hardware/settings.h"
#include "display/vulkan/memory.h"

namespace display {

inline constexpr VkImageAspectFlags depth_stencil_aspects =
    VK_IMAGE_ASPECT_DEPTH_BIT | VK_IMAGE_ASPECT_STENCIL_BIT;

inline constexpr VkImageUsageFlags copied_both_ways =
    VK_IMAGE_USAGE_TRANSFER_SRC_BIT | VK_IMAGE_USAGE_TRANSFER_DST_BIT;

struct ImageShape {
    u32 width = 0, height = 0;
    VkImageUsageFlags usage = 0;
    u32 levels = 1;
    VkFormat format = color_image_format;

    VkImageAspectFlags aspects() const {
        return format == color_image_format ? VkImageAspectFlags{VK_IMAGE_ASPECT_COLOR_BIT}
                                            : depth_stencil_aspects;
    }
};

/// Must outlive every piece that it gave out.
class ImageMemory {
    struct Block {
        DeviceMemory memory;
        u32 type = 0;
        u64 size = 0;
        std::map<u64, u64> gaps; ///< from offset to size; no two touch
    };

public:
    struct Place {
        Block* block = nullptr;
        u64 offset = 0, size = 0;
    };
    struct GiveBack {
        ImageMemory* owner;
        void operator()(Place* place) const;
    };
    /// The memory is given back when this is destroyed.
    using Piece = std::unique_ptr<Place, GiveBack>;

    explicit ImageMemory(const Device& on) : device(on) {}
    ImageMemory(const ImageMemory&) = delete;

    /// Finds room for the image and binds it there.
    base::Result<Piece> bind(VkImage image);

private:
    base::Result<Piece> take(const VkMemoryRequirements& needs);
    Piece cut(Block& block, const VkMemoryRequirements& needs);
    void give_back(const Place& place);

    const Device& device;
    std::list<Block> blocks;
};

struct ImageRecord {
    ImageShape shape;
    ImageMemory::Piece memory;
    Owned<VkImage> image;
    /// Shows all levels. An image that is only copied has no view.
    Owned<VkImageView> view;

    explicit operator bool() const { return static_cast<bool>(image); }
};

/// Records the image's move into the general layout, in which it stays for life.
base::Result<ImageRecord> create_image(const Device& device, ImageMemory& memory, VkCommandBuffer commands,
                                       const ImageShape& shape);

} // namespace display
