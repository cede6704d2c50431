// Lines of any width. The toolkit changed the order in which its own functions for them take width and flags.
#pragma once

#include <span>

#include "frontend/gui/theme.h"

namespace frontend::gui {

inline void stroke_line(ImDrawList& layer, std::span<const ImVec2> points, Color color, f32 width,
                        ImDrawFlags flags = ImDrawFlags_None) {
    const int count = static_cast<int>(points.size());
#if IMGUI_VERSION_NUM < 19280
    layer.AddPolyline(points.data(), count, color, flags, width);
#else
    layer.AddPolyline(points.data(), count, color, width, flags);
#endif
}

/// Ends the layer's path.
inline void stroke_path(ImDrawList& layer, Color color, f32 width, ImDrawFlags flags = ImDrawFlags_None) {
    stroke_line(layer, {layer._Path.begin(), layer._Path.end()}, color, width, flags);
    layer.PathClear();
}

inline void stroke_rect(ImDrawList& layer, ImVec2 min, ImVec2 max, Color color, f32 rounding, f32 width) {
    constexpr ImVec2 to_middle_of_pixel(0.5f, 0.5f);
    layer.PathRect(min + to_middle_of_pixel, max - to_middle_of_pixel, rounding);
    stroke_path(layer, color, width, ImDrawFlags_Closed);
}

} // namespace frontend::gui
