/*
 * Draws icons and registers pictures through the current context's texture store, whose changes
 * `Gui::run_frame` collects after drawing.
 */
#include "frontend/gui/images.h"

#include "frontend/gui/context.h"

namespace frontend::gui {

void icon(const IconPixels* pixels) {
    ImGui::Dummy({icon_side, icon_side});
    // The space is already taken, so the layout holds while scrolling; an icon out of view skips
    // the store and the draw list.
    if (!ImGui::IsItemVisible()) return;
    ImDrawList& layer = *ImGui::GetWindowDrawList();
    const auto [min, max] = GImGui->LastItemData.Rect;
    if (!pixels) return layer.AddRectFilled(min, max, color::vacant, control_rounding);
    const TextureRegion region = current().textures.place_icon(*pixels);
    layer.AddImageRounded(region.texture, min, max, region.uv_min, region.uv_max, in_force(color::white),
                          control_rounding);
}

Texture load_texture(base::Image image) {
    return current().textures.add_picture(std::move(image));
}

} // namespace frontend::gui
