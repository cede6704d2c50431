// The rows that the general settings and a game's own have in common. Each edits one value, and does not know
// whose it is.
#pragma once

#include <algorithm>
#include <vector>

#include "frontend/gui/controls.h"
#include "frontend/settings/choices.h"

namespace frontend {

void hardware_rasterizer_widget(bool& on);
void resolution_widget(u32& resolution);
void texture_packs_widget(bool& on);
void frame_interpolation_widget(bool& on);
void scale_widget(u32& scale);
void layout_widget(display::Layout& layout);
void orientation_widget(display::Orientation& orientation);
void filter_widget(display::Filter& filter);
void integer_scale_widget(bool& on);
void top_shape_widget(display::TopShape& shape);
void stereo_widget(display::Stereo& stereo);
void depth_3d_widget(u32& percent);
void language_widget(Language& language);
void recompiled_widget(bool& recompiled);

/// A drop-down list of the choices, in their order. One of them must have the value.
template <class E>
void choice_widget(std::string_view name, E& value, std::initializer_list<Choice<E>> offered) {
    std::vector<std::string_view> labels;
    for (const Choice<E>& choice : offered) labels.push_back(choice.word);
    size_t chosen = std::ranges::find(offered, value, &Choice<E>::value) - offered.begin();
    if (gui::drop_down(name, labels, chosen)) value = offered.begin()[chosen].value;
}

} // namespace frontend
