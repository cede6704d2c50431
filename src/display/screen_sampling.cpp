/*
 * Compares texels with window pixels: shrinking in either direction overrides the user's filter.
 */
#include "display/screen_sampling.h"

namespace display {

Sampling sampling_for(u32 width, u32 height, ScreenExtent shown, const ScreenView& view) {
    // The slack absorbs rounding: 400 texels on 399.8 pixels do not count as shrunk.
    const auto shrinks = [](u32 texels, f32 pixels) { return texels > 1.001 * pixels; };
    if (is_on_its_side(view.orientation)) std::swap(width, height);
    if (shrinks(width, shown.width) || shrinks(height, shown.height)) return Sampling::reduced;
    switch (view.filter) {
    case Filter::sharp: return Sampling::sharp;
    case Filter::pixels: return Sampling::pixels;
    case Filter::smooth: break;
    }
    return Sampling::smooth;
}

} // namespace display
