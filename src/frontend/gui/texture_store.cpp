/*
 * Collects what the presenter has to create, change or free, until `take_changes` hands it over
 * and starts afresh. Pictures and icons are noted when they are added, while the toolkit's atlases
 * are looked at once per call. All of them draw their ids from one counter, so no two textures
 * share one. Pixels are premultiplied before they are noted.
 */
#include "frontend/gui/texture_store.h"

#include <algorithm>
#include <cstring>

namespace frontend::gui {

namespace {

/// A cell repeats its icon's edge once all round, so that filtering never reaches a neighbour.
constexpr u32 cell_side = icon_side + 2;
/// 256 icons: three times what the tallest screen shows.
constexpr u32 cells_across = 16, page_side = cells_across * cell_side;

// The size has to be a multiple of 4, or the loop would step over the end. Opaque pixels are
// skipped, since an alpha of 255 changes nothing.
std::vector<u8> premultiplied(std::vector<u8> rgba) {
    for (u8* pixel = rgba.data(); pixel != rgba.data() + rgba.size(); pixel += 4)
        if (pixel[3] != 255) std::ranges::copy(premultiply({pixel[0], pixel[1], pixel[2], pixel[3]}), pixel);
    return rgba;
}

std::vector<u8> cell_pixels(const IconPixels& icon) {
    // Maps a place in the cell to one in the icon: 0 and 1 both give 0, while 48 and 49 both give
    // 47.
    const auto inside = [](u32 place) { return std::clamp(place, 1u, icon_side) - 1; };
    std::vector<u8> cell(cell_side * cell_side * 4);
    for (u32 y = 0; y < cell_side; ++y)
        for (u32 x = 0; x < cell_side; ++x)
            std::memcpy(&cell[(y * cell_side + x) * 4], &icon[(inside(y) * icon_side + inside(x)) * 4], 4);
    return premultiplied(std::move(cell));
}

display::OverlayTextureUpdate part_of(ImTextureData& atlas, ImTextureRect part) {
    std::vector<u8> rgba;
    // Copied row by row, because a row of the atlas may be wider than the part. The atlas has to
    // have four bytes per pixel.
    for (int y = part.y; y < part.y + part.h; ++y) {
        const auto* row = static_cast<const u8*>(atlas.GetPixelsAt(part.x, y));
        rgba.insert(rgba.end(), row, row + part.w * 4);
    }
    return {atlas.TexID, {{part.x, part.y}}, part.w, part.h, premultiplied(std::move(rgba))};
}

} // namespace

Texture TextureStore::add_picture(base::Image image) {
    const TextureInfo info{next_id++, image.width, image.height};
    changes.texture_updates.push_back(
        {info.id, std::nullopt, info.width, info.height, premultiplied(std::move(image.rgba))});
    // The store keeps a copy of its own, by which `take_changes` can tell when all others are
    // gone.
    return pictures.emplace_back(std::make_shared<const TextureInfo>(info));
}

TextureRegion TextureStore::place_icon(const IconPixels& pixels) {
    // Ids start at 1, so 0 means that there is no page yet. It is made before the first cell is
    // written to it.
    if (icon_page == 0) {
        icon_page = next_id++;
        icon_cache.resize(cells_across * cells_across);
        changes.texture_updates.push_back(
            {icon_page, std::nullopt, page_side, page_side, std::vector<u8>(page_side * page_side * 4)});
    }

    const size_t hash =
        std::hash<std::string_view>{}({reinterpret_cast<const char*>(pixels.data()), pixels.size()});
    auto cell = std::ranges::find(icon_cache, hash, &IconCell::hash);
    const bool is_new = cell == icon_cache.end();
    // Empty cells have a last use of 0 and real uses count from 1, so the page fills up before an
    // icon is replaced.
    if (is_new) cell = std::ranges::min_element(icon_cache, {}, &IconCell::last_use);
    *cell = {hash, ++icon_uses};

    const auto index = static_cast<u32>(cell - icon_cache.begin());
    // Cell 18 is the third in the second row, at (100, 50).
    const u32 x = index % cells_across * cell_side, y = index / cells_across * cell_side;
    if (is_new)
        changes.texture_updates.push_back({icon_page, {{x, y}}, cell_side, cell_side, cell_pixels(pixels)});
    // Steps over the repeated edge, so that the region covers the icon alone.
    const ImVec2 corner(x + 1, y + 1);
    return {icon_page, corner / page_side, (corner + ImVec2(icon_side, icon_side)) / page_side};
}

void TextureStore::follow_atlas(ImTextureData& atlas) {
    switch (atlas.Status) {
    case ImTextureStatus_WantCreate: {
        atlas.SetTexID(next_id++);
        const ImTextureRect whole{0, 0, static_cast<u16>(atlas.Width), static_cast<u16>(atlas.Height)};
        // An update without a position brings a new texture; with one, it changes part of a
        // texture that exists.
        changes.texture_updates.emplace_back(part_of(atlas, whole)).position.reset();
        return atlas.SetStatus(ImTextureStatus_OK);
    }
    case ImTextureStatus_WantUpdates:
        changes.texture_updates.push_back(part_of(atlas, atlas.UpdateRect));
        return atlas.SetStatus(ImTextureStatus_OK);
    case ImTextureStatus_WantDestroy:
        changes.textures_to_free.push_back(atlas.TexID);
        atlas.SetTexID(ImTextureID_Invalid);
        return atlas.SetStatus(ImTextureStatus_Destroyed);
    default: return;
    }
}

display::OverlayFrame TextureStore::take_changes() {
    for (ImTextureData* atlas : ImGui::GetPlatformIO().Textures) follow_atlas(*atlas);
    std::erase_if(pictures, [&](const Texture& picture) {
        // A count of 1 means that only the store's own copy is left.
        const bool unwanted = picture.use_count() == 1;
        if (unwanted) changes.textures_to_free.push_back(picture->id);
        return unwanted;
    });
    return std::exchange(changes, {});
}

} // namespace frontend::gui
