/*
 * Carries out a display transfer as a blit from one surface's image to another's. The input must
 * already lie in a surface, while the output surface is found or created. Both are validated
 * before the blit, and the output is marked as written after it. If the in-between pictures take
 * part, the same blit runs again on them with the same parameters. Last come the copies for
 * download and, for some outputs, the submission.
 */
#include "display/hardware/transfers.h"

#include "gpu/transfer/display_transfer.h"

namespace display {

namespace {

SurfaceLayout layout_of(const gpu::TransferBuffer& buffer, u32 height) {
    return {buffer.address, buffer.width, height, SurfaceFormat::of_color(buffer.format), buffer.tiled};
}

TransferParams params_of(const gpu::DisplayTransfer& transfer, const SurfacePart& source, u32 scale) {
    // Rows and sizes grow with `scale`, but the box does not. With `count_h` 240, `y_scale` 2 and
    // `scale` 3, the output height is 720 and the box height stays 2.
    return {.output_width = transfer.count_w * scale,
            .output_height = transfer.count_h * scale,
            .flip_rows = source.rows.size() * scale,
            .destination_height = transfer.output.height * scale,
            .box_width = transfer.x_scale,
            .box_height = transfer.y_scale,
            .flip = transfer.flip,
            .input_format = static_cast<u32>(transfer.input.format),
            .output_format = static_cast<u32>(transfer.output.format),
            .source_first_row = source.rows.first * scale,
            .source_height = source.surface->layout.height * scale};
}

} // namespace

base::Result<bool> transfer_surfaces(RendererParts& parts, gpu::GpuMemoryView& view,
                                     const gpu::DisplayTransfer& transfer) {
    // `count_h` counts output rows, and each takes `y_scale` input rows: 240 rows at a `y_scale`
    // of 2 read 480.
    const SurfaceLayout input = layout_of(transfer.input, transfer.count_h * transfer.y_scale);
    const SurfaceLayout output = layout_of(transfer.output, transfer.output.height);
    const SurfacePart source = parts.surfaces.find_target_surface(input, false);
    if (!source || !source.complete()) return false;
    const SurfaceLayout& held = source.surface->layout;
    // Checked before `find_or_create`, so that a refused transfer leaves no new output surface
    // behind.
    if (held.bytes(held.strips(source.rows)).overlaps(output.bytes())) return false;

    const auto found = parts.surfaces.find_or_create(output);
    TRY(found);
    Surface& destination = **found;
    // Asked before the destination is validated and written, and kept for the decision to submit
    // at the end.
    const bool is_new = destination.is_new();
    TRY(parts.coherence.validate(view, *source.surface, source.rows));
    TRY(parts.coherence.validate_for_writing(view, destination, output.all_rows()));

    const TransferParams params = params_of(transfer, source, parts.settings.scale);
    const bool second = parts.inbetween.begin_for_copy(*source.surface, destination);
    TRY(parts.utilities.blit_surfaces(Work::transfer, source.surface->main.image, destination.main.image,
                                      params));
    parts.coherence.mark_written(view, destination, output.all_rows());
    if (second) {
        TRY(parts.utilities.blit_surfaces(Work::transfer, source.surface->picture(true).image,
                                          destination.inbetween.image, params));
        mark_changed(destination.inbetween);
    }

    TRY(parts.copies.prepare_download(destination, Work::capture));
    if (!output.tiled) TRY(parts.screens.download_surface(destination, second));
    // Only later draws use a tiled result, so submitting it can wait until the next screen.
    if (!output.tiled || is_new) TRY(parts.submissions.submit_commands());
    return true;
}

} // namespace display
