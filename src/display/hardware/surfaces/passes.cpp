/*
 * Opens and closes render passes so that draws on the same targets share one. Main draws go
 * straight into the open pass, while draws for the in-between pictures are only noted as targets
 * and ticket. When the pass has to end, flush_render_passes closes it and replays the queue in
 * order through `replay`, which must be set by then. `rendering` holds the targets of the open
 * pass.
 */
#include "display/hardware/surfaces/passes.h"

namespace display {

namespace {

VkRenderingAttachmentInfo attachment(const ImageRecord* image) {
    return {.sType = VK_STRUCTURE_TYPE_RENDERING_ATTACHMENT_INFO,
            .imageView = image ? *image->view : VK_NULL_HANDLE,
            .imageLayout = VK_IMAGE_LAYOUT_GENERAL,
            .loadOp = VK_ATTACHMENT_LOAD_OP_LOAD,
            .storeOp = VK_ATTACHMENT_STORE_OP_STORE};
}

} // namespace

Passes::Passes(const Device& on, Submissions& recorder) : device(on), submissions(recorder) {
    // The callback captures this object's address, so the object must not move while submissions
    // can call it.
    submissions.flush_render_passes = [this] { flush_render_passes(); };
}

void Passes::begin_rendering(const ImageRecord* color, const ImageRecord* depth) {
    // At least one image must be given; with both, the color image sets the area.
    const ImageShape& shape = (color ? color : depth)->shape;
    const VkRenderingAttachmentInfo color_attachment = attachment(color),
                                    depth_attachment = attachment(depth);
    const VkRenderingInfo info{.sType = VK_STRUCTURE_TYPE_RENDERING_INFO,
                               .renderArea = {.extent = {shape.width, shape.height}},
                               .layerCount = 1,
                               .colorAttachmentCount = color ? 1u : 0u,
                               .pColorAttachments = &color_attachment,
                               .pDepthAttachment = depth ? &depth_attachment : nullptr,
                               .pStencilAttachment = depth ? &depth_attachment : nullptr};
    ++submissions.counts().render_passes;
    device.vk.vkCmdBeginRendering(submissions.commands(), &info);
}

void Passes::begin_rendering(PassTargets targets, Picture Surface::*picture) {
    submissions.mark_pass(Work::draw);
    // Comes before the pass begins, as general image and buffer barriers may not be recorded
    // inside one.
    submissions.emit_pending_barrier();
    begin_rendering(&(targets.color->*picture).image,
                    targets.depth ? &(targets.depth->*picture).image : nullptr);
    rendering = targets;
}

void Passes::end_rendering() {
    // Clearing `rendering` here makes a second call do nothing, so flush_render_passes can end
    // passes without asking whether one is open.
    if (!std::exchange(rendering, {}).color) return;
    device.vk.vkCmdEndRendering(submissions.commands());
    submissions.owe_barrier();
}

base::Result<void> Passes::open(PassTargets targets) {
    TRY(submissions.begin_commands());
    if (targets == rendering) return {};
    flush_render_passes();
    begin_rendering(targets, &Surface::main);
    return {};
}

base::Result<void> Passes::queue_inbetween(PassTargets targets, u32 ticket) {
    TRY(submissions.begin_commands());
    queue.push_back({targets, ticket});
    return {};
}

void Passes::flush_render_passes() {
    end_rendering();
    for (const QueuedDraw& draw : queue) {
        // Neighbors with equal targets share a pass: draws on A, A, B open two, and A, B, A three.
        if (draw.targets != rendering) {
            end_rendering();
            begin_rendering(draw.targets, &Surface::inbetween);
        }
        replay(draw.ticket);
    }
    end_rendering();
    queue.clear();
}

base::Result<void> Passes::clear_surface_rect(const Surface& surface, const ImageRecord& image,
                                              SurfaceRows rows, const VkClearValue& value) {
    const auto commands = submissions.record(Work::clear);
    TRY(commands);
    const bool color = surface.layout.format.color.has_value();
    // This overload leaves `rendering` untouched, so end_rendering would not see the pass and it
    // is ended by hand below.
    begin_rendering(color ? &image : nullptr, color ? nullptr : &image);

    const ImageRows cleared = image_rows(surface, image, rows);
    const VkClearAttachment what{.aspectMask = image.shape.aspects(), .clearValue = value};
    const VkClearRect where{
        .rect = {{0, static_cast<i32>(cleared.first)}, {image.shape.width, cleared.end - cleared.first}},
        .layerCount = 1};
    device.vk.vkCmdClearAttachments(*commands, 1, &what, 1, &where);
    device.vk.vkCmdEndRendering(*commands);
    return {};
}

} // namespace display
