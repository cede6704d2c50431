/*
 * Turns a draw's fragment state into the surfaces it renders to, and records afterwards what the
 * draw changed. acquire finds or makes a color and depth pair of equal height, has Coherence bring
 * the touched rows up to date, and then chooses between the normal and the in-between picture. The
 * flags it leaves in DrawTargets steer mark_drawn, so the same object has to be passed on.
 */
#include "display/hardware/surfaces/targets.h"

#include "display/hardware/log.h"

namespace display {

using gpu::PictureMode;

base::Result<PassTargets> Targets::find_surfaces(const gpu::FragmentState& state) {
    const u32 width = state.area.width, height = state.area.height;
    SurfaceLayout color{state.color.address, width, height, SurfaceFormat::of_color(state.color.format)};
    std::optional<SurfaceLayout> depth;
    if (state.depth)
        depth = {state.depth->address, width, height, SurfaceFormat::of_depth(state.depth->bytes_per_pixel)};

    // Settled before either surface is looked up, so that color and depth get the same height.
    color.height = store.height_in_use(color, depth);
    const auto color_surface = store.find_or_create(color);
    TRY(color_surface);
    if (!depth) return PassTargets{*color_surface};

    const auto depth_surface = store.find_or_create(depth->with_height(color.height));
    TRY(depth_surface);
    return PassTargets{*color_surface, *depth_surface};
}

void Targets::choose_pictures(DrawTargets& targets, bool samples_inbetween_picture) {
    targets.normal = inbetween.mode != PictureMode::inbetween;
    const auto [color, depth] = targets.surfaces;
    const bool pictures_differ = inbetween.mode != PictureMode::normal || samples_inbetween_picture ||
                                 color->has_inbetween || (depth && depth->has_inbetween);
    // targets.inbetween stays false here, so the draw goes to the normal picture alone.
    if (!inbetween.enabled() || !pictures_differ) return;

    // This is also needed for a draw that will be repeated for the in-between picture: that picture has to be
    // copied from the first one before the draw changes it.
    auto begun = inbetween.begin_inbetween_image(*color);
    if (begun && depth) begun = inbetween.begin_inbetween_image(*depth);
    // The draw still goes ahead for the normal picture. In mode inbetween both flags end up false,
    // and it reaches neither.
    if (!begun) {
        hardware_log.error("the GPU could not draw the pictures in between, {}", begun.error());
        inbetween.forget_surface_marks(false);
    }
    targets.inbetween = begun && inbetween.mode != PictureMode::before_inbetween;
}

base::Result<DrawTargets> Targets::acquire(gpu::GpuMemoryView& view, const gpu::FragmentState& state, u32 y0,
                                           u32 y1, bool samples_inbetween_picture) {
    const auto surfaces = find_surfaces(state);
    TRY(surfaces);
    const u32 height = state.area.height;
    // Guest rows run against y: in a buffer 400 high, y from 0 to 100 is rows 300 to 400. A draw
    // 320 high in a surface of 400 gets a y_offset of 80.
    DrawTargets targets{.surfaces = *surfaces,
                        .rows = {height - y1, height - y0},
                        .y_offset = surfaces->color->layout.height - height};
    // Has to precede choose_pictures, which may copy the normal picture and so needs it current.
    TRY(coherence.validate_for_writing(view, *surfaces->color, targets.rows, surfaces->depth));
    choose_pictures(targets, samples_inbetween_picture);
    return targets;
}

void Targets::mark_drawn(gpu::GpuMemoryView& view, const DrawTargets& targets, bool color_written,
                         bool depth_written) {
    const auto mark = [&](Surface& surface, Surface* partner) {
        // Coherence hears of the normal picture only; a change to the in-between one is noted on
        // that picture itself.
        if (targets.normal) coherence.mark_written(view, surface, targets.rows, partner);
        if (targets.inbetween) mark_changed(surface.inbetween);
    };
    const auto [color, depth] = targets.surfaces;
    if (color_written) mark(*color, depth);
    if (depth && depth_written) mark(*depth, color);
}

} // namespace display
