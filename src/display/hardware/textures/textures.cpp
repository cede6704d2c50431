/*
 * Chooses what each enabled unit samples: a copy of a surface, a pack's picture or the decoded
 * texels, each with a fitting sampler. set_up creates the blank image and sampler that fill the
 * slots of the other units, so bind depends on it. Uploaded textures are cached by the address of
 * their texels. make_room has to come before bind, because it can destroy every sampler that was
 * handed out.
 */
#include "display/hardware/textures/textures.h"

#include "display/hardware/textures/texture_upload.h"

namespace display {

base::Result<void> Textures::set_up() {
    constexpr u32 transparent_black[] = {0};
    auto blank =
        stage_texture_upload(device, submissions, std::as_bytes(std::span(transparent_black)), 1, 1, 1);
    TRY(blank);
    blank_texture = std::move(*blank);
    return create_blank_sampler();
}

base::Result<void> Textures::create_blank_sampler() {
    // The default key. This sampler lives in the same cache as the others, so it must be created
    // again whenever that is cleared.
    const auto sampler = samplers.create_sampler({});
    TRY(sampler);
    blank_sampler = *sampler;
    return {};
}

base::Result<void> Textures::make_room() {
    if (!samplers.full()) return {};
    // Recorded commands may still use the samplers, so the batch is submitted and waited for
    // before they are destroyed.
    TRY(submissions.submit_commands());
    TRY(submissions.wait_idle_submissions());
    samplers.clear();
    return create_blank_sampler();
}

base::Result<const ImageRecord*> Textures::guest_image(const gpu::TextureUnitState& unit) {
    auto known = guest_textures.find(unit.texels.get());
    // An address alone does not identify texels, since new ones may lie where old ones were freed.
    // The expired weak pointer gives that away, and the image is made again.
    if (known == guest_textures.end() || known->second.texels.expired()) {
        auto image = stage_texture_upload(device, submissions, std::as_bytes(std::span(*unit.texels)),
                                          unit.width, unit.height, unit.levels);
        TRY(image);
        // Comes after the upload, so a failure leaves no entry without an image. For expired
        // texels this finds the old entry, whose image is then replaced and discarded.
        known = guest_textures.try_emplace(unit.texels.get()).first;
        known->second.texels = unit.texels;
        submissions.discard(std::exchange(known->second.image, std::move(*image)));
    }
    known->second.last_used = submissions.serial();
    return &known->second.image;
}

/// What a unit samples when no surface holds its texture.
base::Result<Textures::SampledImage> Textures::upload_texture(const gpu::TextureUnitState& unit) {
    // A null picture is no error: the unit falls through to the title's own texels and their
    // sampler until the pack's picture is there.
    if (const ImageRecord* picture = unit.replacement ? pack.image_of(unit.replacement) : nullptr)
        return SampledImage{*picture->view, pack_sampler_key(unit, picture->shape)};
    const auto image = guest_image(unit);
    TRY(image);
    return SampledImage{*(*image)->view, sampler_key(unit)};
}

base::Result<VkImageView> Textures::surface_view(size_t index, const gpu::TextureUnitState& unit,
                                                 bool inbetween) {
    // Without decoded texels the surface must hold every row, or copy_for_unit reports an error.
    if (unit.texels->empty()) return drawn.copy_for_unit(index, inbetween, {});
    const auto image = guest_image(unit);
    TRY(image);
    return drawn.copy_for_unit(index, inbetween, {unit.texels, *image});
}

base::Result<BoundTextures> Textures::bind(const gpu::TextureUnits& units,
                                           const gpu::SurfaceBindings& surfaces, bool normal,
                                           bool inbetween) {
    BoundTextures bound;
    // Filled in advance so that every slot has a valid handle, even for units that are skipped
    // below.
    bound.views.fill(*blank_texture.view);
    bound.inbetween_views = bound.views;
    bound.samplers.fill(blank_sampler);
    for (size_t index = 0; index < units.size(); ++index) {
        const gpu::TextureUnitState& unit = units[index];
        if (!unit.enabled) continue;
        // With only units 0 and 1 on, the mask is 3.
        bound.mask |= 1u << index;

        SamplerKey key = sampler_key(unit);
        if (surfaces[index] != gpu::SurfaceBinding::none) {
            // The first round makes the normal view, the second the one in between. A round that
            // was not asked for leaves the blank view in place.
            for (const bool second : {false, true}) {
                if (!(second ? inbetween : normal)) continue;
                const auto view = surface_view(index, unit, second);
                TRY(view);
                (second ? bound.inbetween_views : bound.views)[index] = *view;
            }
        } else {
            const auto image = upload_texture(unit);
            TRY(image);
            // Uploaded texels do not differ between the two pictures, so both use one view.
            bound.views[index] = bound.inbetween_views[index] = image->view;
            key = image->sampler;
        }
        const auto sampler = samplers.create_sampler(key);
        TRY(sampler);
        bound.samplers[index] = *sampler;
    }
    return bound;
}

void Textures::trim() {
    pack.trim();
    for (auto entry = guest_textures.begin(); entry != guest_textures.end();) {
        GuestTexture& texture = entry->second;
        // Texels that are gone free their image at once; others keep it until it has been idle for
        // too many batches.
        if (!texture.texels.expired() && submissions.serial() - texture.last_used <= max_idle_batches) {
            ++entry;
            continue;
        }
        submissions.discard(std::move(texture.image));
        entry = guest_textures.erase(entry);
    }
}

} // namespace display
