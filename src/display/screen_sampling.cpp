#include "display/screen_sampling.h"

namespace display {

Sampling sampling_for(u32 width, u32 height, ScreenExtent shown, const ScreenView& view) {
    constexpr Sampling by_filter[] = {Sampling::smooth, Sampling::sharp, Sampling::pixels};
    const auto shrinks = [](u32 texels, f32 pixels) { return texels > 1.001 * pixels; };
    if (is_on_its_side(view.orientation)) std::swap(width, height);
    if (shrinks(width, shown.width) || shrinks(height, shown.height)) return Sampling::reduced;
    return by_filter[static_cast<size_t>(view.filter)];
}

} // namespace display
