// Keeps the presenter's textures in step with the menus: the toolkit's atlas of letters, one page of icons,
// and whole pictures.
#pragma once

#include <array>

#include "base/image/image.h"
#include "display/screen_types.h"
#include "frontend/gui/texture.h"
#include "frontend/gui/theme.h"

struct ImTextureData;

namespace frontend::gui {

inline constexpr u32 icon_side = 48;
/// RGBA8, the top row first.
using IconPixels = std::array<u8, icon_side * icon_side * 4>;

/// Where on a texture something is.
struct TextureRegion {
    u64 texture = 0;
    ImVec2 uv_min, uv_max;
};

constexpr std::array<u8, 4> premultiply(std::array<u8, 4> color) {
    const auto scaled = [alpha = color[3]](u8 channel) {
        return static_cast<u8>((channel * alpha + 127) / 255);
    };
    return {scaled(color[0]), scaled(color[1]), scaled(color[2]), color[3]};
}

class TextureStore {
public:
    Texture add_picture(base::Image image);

    /// Icons are known by their pixels, so none can go out of date. A new one replaces the one that was shown
    /// longest ago, so all share one texture, however many games or offers there are.
    TextureRegion place_icon(const IconPixels& pixels);

    /// Called after a frame. Gives all that the presenter has to know, but for the meshes.
    display::OverlayFrame take_changes();

private:
    struct IconCell {
        size_t hash = 0;
        /// 0 while the cell is empty.
        u64 last_use = 0;
    };

    void follow_atlas(ImTextureData& atlas);

    u64 next_id = 1;
    display::OverlayFrame changes;
    std::vector<Texture> pictures;

    u64 icon_page = 0;
    std::vector<IconCell> icon_cache;
    u64 icon_uses = 0;
};

} // namespace frontend::gui
