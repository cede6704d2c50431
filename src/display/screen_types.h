// What a presenter is given for one frame, and what it may answer. It keeps no reference to any of it.
#pragma once

#include <optional>
#include <string>

#include "gpu/screen_image.h"

namespace display {

/// For an image without pixels OpenGL draws nothing, and Vulkan the last picture that the screen had.
struct ScreenImages {
    /// The top screen's only picture while no 3D is shown.
    gpu::ScreenImage left;
    gpu::ScreenImage bottom;
    gpu::ScreenImage right;
};

enum class OverlayFilter : u8 { nearest, linear };

struct OverlayTextureUpdate {
    u64 id = 0;
    /// If set, only a part of an existing texture is replaced, from this corner on.
    std::optional<std::array<u32, 2>> position;
    u32 width = 0, height = 0;
    /// RGBA8 rows, the top one first.
    std::vector<u8> rgba;
    OverlayFilter filter = OverlayFilter::linear;
};

struct OverlayVertex {
    /// In window pixels from the top left corner.
    f32 x = 0, y = 0;
    f32 u = 0, v = 0;
    /// RGBA, multiplied by alpha.
    std::array<u8, 4> color{};

    bool operator==(const OverlayVertex&) const = default;
};
static_assert(sizeof(OverlayVertex) == 20);

/// In window pixels; the greatest values are just outside.
struct ClipRect {
    u32 min_x = 0, min_y = 0, max_x = 0, max_y = 0;

    bool operator==(const ClipRect&) const = default;
};

struct OverlayMesh {
    std::vector<OverlayVertex> vertices;
    std::vector<u32> indices;
    u64 texture = 0;
    ClipRect clip;

    bool operator==(const OverlayMesh&) const = default;
};

/// What the menus paint over the screens. The lists are used in this order.
struct OverlayFrame {
    std::vector<OverlayTextureUpdate> texture_updates;
    std::vector<OverlayMesh> meshes;
    std::vector<u64> textures_to_free;
};

/// The presenter stays usable, unless it is lost itself.
struct PresentError {
    /// The display took no picture just now: that happens now and then, and the next frame mends it.
    bool passing = false;
    /// The driver was reset, or the GPU or the window's surface taken away: only a presenter that is made
    /// anew can show anything.
    bool presenter_lost = false;
    std::string text;
};

/// Whether there are enough bytes for an RGBA8 picture of that size.
constexpr bool holds_picture(size_t byte_count, u32 width, u32 height) {
    return byte_count / 4 >= u64{width} * height;
}

} // namespace display
