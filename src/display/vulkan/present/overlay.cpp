/*
 * Turns the menus' meshes and texture updates into Vulkan copies and draws. Updates wait in a
 * pending list; `prepare` stages them in the current slot's buffers and makes the new textures,
 * and the record calls read what it left in `uploads` and the slot. Only once `submitted` runs is
 * the pending list emptied as a whole, so a frame given up earlier has its updates staged again. A
 * replaced or freed texture moves from `textures` to `retired`, then to the submitted slot's
 * `released`, and is destroyed when that slot is next prepared.
 */
#include "display/vulkan/present/overlay.h"

#include <algorithm>
#include <bit>
#include <cstring>

#include "embedded/overlay_fragment_spirv.h"
#include "embedded/overlay_vertex_spirv.h"

namespace display {

namespace {

// The size of one pool, not a limit on textures: `take_descriptor_set` adds a pool when the last
// is used up.
constexpr u32 sets_per_pool = 256;
constexpr u64 min_geometry_size = 65536;

constexpr ResourceSteps texture_steps{.error = vk_step_error,
                                      .create = "creating an overlay texture",
                                      .no_memory = "no device memory for an overlay texture",
                                      .allocate = "allocating an overlay texture",
                                      .bind = "binding an overlay texture",
                                      .finish = "creating an overlay texture view"};
constexpr ResourceSteps buffer_steps{.error = vk_step_error,
                                     .create = "creating an overlay buffer",
                                     .no_memory = "no host memory for an overlay buffer",
                                     .allocate = "allocating an overlay buffer",
                                     .bind = "binding an overlay buffer",
                                     .finish = "mapping an overlay buffer"};

/// The window's size.
using Size = std::array<f32, 2>;
// Serves both the pipeline layout and the push in `record_draws`, so stage and size agree. Two f32
// make 8 bytes.
constexpr VkPushConstantRange size_range{VK_SHADER_STAGE_VERTEX_BIT, 0, sizeof(Size)};

// The old buffer stays on a failure and is destroyed on success, so the GPU must be done with it
// before the call.
base::Result<void> create_overlay_buffer(BufferRecord& buffer, const Device& device, u64 size,
                                         VkBufferUsageFlags usage) {
    auto made = create_buffer(device, size, usage, false, buffer_steps);
    TRY(made);
    buffer = std::move(*made);
    return {};
}

/// Copies to `offset`, which moves on.
template <class T> void append(BufferRecord& buffer, u64& offset, const std::vector<T>& items) {
    const std::span bytes = std::as_bytes(std::span(items));
    // With nothing to copy, `offset` may be the buffer's very end, or the buffer may have no bytes
    // at all, so no element is touched. Otherwise the caller must have made the buffer large
    // enough.
    if (!bytes.empty()) std::memcpy(&buffer.bytes[offset], bytes.data(), bytes.size());
    offset += bytes.size();
}

// Needs a part that has a position. The sums are 64 bits wide because 32 would wrap: x =
// 4294967295 with a width of 2 would come out as 1 and pass.
bool lies_inside(const OverlayTextureUpdate& part, VkExtent2D size) {
    const auto [x, y] = *part.position;
    return u64{x} + part.width <= size.width && u64{y} + part.height <= size.height;
}

// Cuts the clip to the window, and gives nothing if no pixel is left. The comparison must come
// before the unsigned subtraction, which would wrap. In a window 800 wide, a clip from 700 to 900
// becomes offset 700 and width 100, and one that starts at 800 gives nothing.
std::optional<VkRect2D> scissor_for(const ClipRect& clip, VkExtent2D window) {
    const u32 max_x = std::min(clip.max_x, window.width), max_y = std::min(clip.max_y, window.height);
    if (max_x <= clip.min_x || max_y <= clip.min_y) return std::nullopt;
    return VkRect2D{{static_cast<i32>(clip.min_x), static_cast<i32>(clip.min_y)},
                    {max_x - clip.min_x, max_y - clip.min_y}};
}

} // namespace

// The pipeline comes last because its layout is built from `set_layout`.
base::Result<void> OverlayPainter::create(const PresentTarget& target) {
    TRY(vk_step("creating the overlay descriptor layout",
                create_descriptor_set_layout(set_layout, device, 1)));
    TRY(vk_step("creating an overlay sampler", nearest.create(device, sampler_with(VK_FILTER_NEAREST))));
    TRY(vk_step("creating an overlay sampler", linear.create(device, sampler_with(VK_FILTER_LINEAR))));
    return create_overlay_pipeline(target);
}

base::Result<void> OverlayPainter::create_overlay_pipeline(const PresentTarget& target) {
    // The locations 0 to 2 must agree with the vertex shader's inputs. The four colour bytes reach
    // it as numbers from 0 to 1.
    constexpr VkVertexInputAttributeDescription attributes[] = {
        {0, 0, VK_FORMAT_R32G32_SFLOAT, offsetof(OverlayVertex, x)},
        {1, 0, VK_FORMAT_R32G32_SFLOAT, offsetof(OverlayVertex, u)},
        {2, 0, VK_FORMAT_R8G8B8A8_UNORM, offsetof(OverlayVertex, color)}};
    // Both modules are needed only until the pipeline is made, and are destroyed on return.
    const auto vertex = load_present_shader(device, embedded::overlay_vertex_spirv);
    TRY(vertex);
    const auto fragment = load_present_shader(device, embedded::overlay_fragment_spirv);
    TRY(fragment);
    TRY(vk_step("creating the overlay pipeline layout",
                create_pipeline_layout(layout, device, *set_layout, {&size_range, 1})));
    const PresentPipeline wanted{.target = target,
                                 .layout = *layout,
                                 .vertex = **vertex,
                                 .fragment = **fragment,
                                 .vertex_size = sizeof(OverlayVertex),
                                 .attributes = attributes,
                                 .blends = true};
    return vk_step("creating the overlay pipeline", create_present_pipeline(pipeline, device, wanted));
}

// Sets never go back to their pool; a retired texture's set is used again through `spare_sets`.
// Without a spare one, the 257th set opens a second pool. The count falls only after an allocation
// has succeeded, so a failure uses up no place.
base::Result<VkDescriptorSet> OverlayPainter::take_descriptor_set() {
    VkDescriptorSet set = VK_NULL_HANDLE;
    if (!spare_sets.empty()) {
        set = spare_sets.back();
        spare_sets.pop_back();
        return set;
    }
    if (left_in_last_pool == 0) {
        Owned<VkDescriptorPool> pool;
        TRY(vk_step("creating the overlay descriptor pool",
                    create_descriptor_pool(pool, device, sets_per_pool, sets_per_pool)));
        pools.push_back(std::move(pool));
        left_in_last_pool = sets_per_pool;
    }
    TRY(vk_step("allocating an overlay descriptor",
                allocate_descriptor_set(set, device, *pools.back(), *set_layout)));
    --left_in_last_pool;
    return set;
}

// Does nothing for an unknown id, so new textures and repeated frees may come through here. The
// texture is set aside rather than destroyed, as the GPU may still be reading it.
void OverlayPainter::retire_texture(u64 id) {
    if (auto entry = textures.extract(id)) retired.push_back(std::move(entry.mapped()));
}

// All that can fail comes before the old texture is retired, so after a failure the id still has
// its old picture.
base::Result<void> OverlayPainter::replace_texture(const OverlayTextureUpdate& update) {
    auto texture = create_texture(device, {update.width, update.height}, texture_steps);
    TRY(texture);
    const auto set = take_descriptor_set();
    TRY(set);
    const VkSampler sampler = update.filter == OverlayFilter::nearest ? *nearest : *linear;
    // A set must not be written while the GPU uses it. One from `spare_sets` got there only after
    // its slot's frame was done.
    write_descriptor(device, *set, 0, {sampler, *texture->view, VK_IMAGE_LAYOUT_SHADER_READ_ONLY_OPTIMAL});
    // Must come before `emplace`, which changes nothing for an id that is still in the map.
    retire_texture(update.id);
    textures.emplace(update.id, OverlayTexture{std::move(*texture), *set});
    return {};
}

// Takes the list away first, so each free is applied once. Waiting updates go too, or
// `stage_updates` would bring a freed texture back.
void OverlayPainter::apply_frees() {
    for (const u64 id : std::exchange(pending_frees, {})) {
        std::erase_if(pending_updates, [&](const OverlayTextureUpdate& update) { return update.id == id; });
        retire_texture(id);
    }
}

void OverlayPainter::take_textures(const OverlayFrame& frame) {
    // Frames that were not drawn leave updates behind. Updates of textures that were freed or replaced since
    // are dropped.
    apply_frees();
    for (const OverlayTextureUpdate& update : frame.texture_updates) {
        // An update that is refused here is dropped for good, but does not fail the frame or the
        // other updates.
        const bool usable = update.width != 0 && update.height != 0 &&
                            fits_device(device, {update.width, update.height}) &&
                            holds_picture(update.rgba.size(), update.width, update.height);
        if (!usable) continue;
        // A whole picture makes all that waits for its id pointless, parts included. A part is
        // only added, behind the picture it lies on.
        if (!update.position)
            std::erase_if(pending_updates, [&](const auto& earlier) { return earlier.id == update.id; });
        pending_updates.push_back(update);
        // Cuts off bytes past the picture, since `stage_updates` adds up and copies whole vectors.
        // A picture of 2 by 3 keeps 24 bytes.
        pending_updates.back().rgba.resize(size_t{update.width} * update.height * 4);
    }
    // Put off until `submitted` or the next `take_textures`, because this frame's meshes may still
    // draw with them. The list was emptied above, so nothing is overwritten.
    pending_frees = frame.textures_to_free;
}

// Goes through the updates in order, so that a part finds the texture that an earlier whole
// picture has just made.
base::Result<void> OverlayPainter::stage_updates() {
    // Must come before the early return, or `record_uploads` would repeat an older frame's copies.
    uploads.clear();
    BufferRecord& staging = slots[slot].staging;
    u64 size = 0, offset = 0;
    // Counts updates that are skipped below as well, so the buffer can be too large but not too
    // small.
    for (const OverlayTextureUpdate& update : pending_updates) size += update.rgba.size();
    if (size == 0) return {};
    TRY(create_overlay_buffer(staging, device, size, VK_BUFFER_USAGE_TRANSFER_SRC_BIT));

    for (const OverlayTextureUpdate& update : pending_updates) {
        if (!update.position) TRY(replace_texture(update));
        const auto found = textures.find(update.id);
        // A part may name a texture that is not there. It is left out, like one that reaches over
        // the edge.
        if (found == textures.end()) continue;
        const Texture& texture = found->second.texture;
        if (update.position && !lies_inside(update, texture.size)) continue;

        const auto [x, y] = update.position.value_or(std::array<u32, 2>{});
        // A part goes onto an image that has been filled, if only by an earlier entry of this
        // list. A whole picture goes into an image that was just made. The entry takes `offset`
        // before `append` moves it on.
        uploads.push_back(
            {.image = *texture.image,
             .area = {{static_cast<i32>(x), static_cast<i32>(y)}, {update.width, update.height}},
             .was_filled = update.position.has_value(),
             .source = *staging.buffer,
             .offset = offset});
        append(staging, offset, update.rgba);
    }
    return {};
}

base::Result<void> OverlayPainter::fill_geometry(std::span<const OverlayMesh> meshes) {
    FrameSlot& frame = slots[slot];
    u64 vertex_bytes = 0, index_bytes = 0;
    for (const OverlayMesh& mesh : meshes) {
        vertex_bytes += std::span(mesh.vertices).size_bytes();
        index_bytes += std::span(mesh.indices).size_bytes();
    }
    // A slot keeps its buffer until a frame needs more. Rounding up to a power of two spares
    // slowly growing menus a new buffer each time: 70000 bytes get 131072, and 100 get 65536.
    if (const u64 size = vertex_bytes + index_bytes; size > frame.geometry.bytes.size())
        TRY(create_overlay_buffer(frame.geometry, device, std::bit_ceil(std::max(size, min_geometry_size)),
                                  VK_BUFFER_USAGE_VERTEX_BUFFER_BIT | VK_BUFFER_USAGE_INDEX_BUFFER_BIT));

    // `record_draws` binds the index buffer even when there are no indices, and the offset must
    // lie inside the buffer. 65536 bytes of vertices alone would fill the buffer and put it just
    // past the end.
    frame.index_offset = index_bytes == 0 ? 0 : vertex_bytes;
    // Meshes are packed without gaps, in their order. With 80 and 60 bytes of vertices, these go
    // to 0 and 80, and the indices start at 140.
    u64 next_vertex = 0, next_index = vertex_bytes;
    for (const OverlayMesh& mesh : meshes) {
        append(frame.geometry, next_vertex, mesh.vertices);
        append(frame.geometry, next_index, mesh.indices);
    }
    return {};
}

base::Result<void> OverlayPainter::prepare(size_t frame_slot, std::span<const OverlayMesh> meshes) {
    slot = frame_slot;
    FrameSlot& frame = slots[slot];
    // The old list lives until the loop ends, and its textures are destroyed with it. Their sets
    // remain, and come before `stage_updates` so that it can take them.
    for (const OverlayTexture& texture : std::exchange(frame.released, {})) spare_sets.push_back(texture.set);
    // Lets go of the last upload's memory even if this frame uploads nothing.
    frame.staging = {};
    TRY(stage_updates());
    return fill_geometry(meshes);
}

// The order of the list matters, since a part may lie on a picture that is copied in the same
// frame.
void OverlayPainter::record_uploads(VkCommandBuffer commands) const {
    for (const TextureUpload& upload : uploads) record_upload(device, commands, upload);
}

// Needs the same meshes that `prepare` was given, as each mesh is found by counting through those
// before it.
void OverlayPainter::record_draws(VkCommandBuffer commands, VkExtent2D window,
                                  std::span<const OverlayMesh> meshes) const {
    const FrameSlot& frame = slots[slot];
    // A slot that has only seen empty meshes has no buffer to bind.
    if (meshes.empty() || !frame.geometry.buffer) return;
    const Size size{static_cast<f32>(window.width), static_cast<f32>(window.height)};
    const VkViewport viewport{0, 0, size[0], size[1], 0, 1};
    const VkDeviceSize vertex_offset = 0;

    const VolkDeviceTable& vk = device.vk;
    vk.vkCmdBindPipeline(commands, VK_PIPELINE_BIND_POINT_GRAPHICS, *pipeline);
    vk.vkCmdSetViewport(commands, 0, 1, &viewport);
    vk.vkCmdPushConstants(commands, *layout, size_range.stageFlags, 0, size_range.size, &size);
    vk.vkCmdBindVertexBuffers(commands, 0, 1, frame.geometry.buffer.address(), &vertex_offset);
    vk.vkCmdBindIndexBuffer(commands, *frame.geometry.buffer, frame.index_offset, VK_INDEX_TYPE_UINT32);

    u32 first_index = 0;
    i32 first_vertex = 0;
    for (const OverlayMesh& mesh : meshes) {
        const auto index_count = static_cast<u32>(mesh.indices.size());
        const auto scissor = scissor_for(mesh.clip, window);
        const auto texture = textures.find(mesh.texture);
        if (scissor && index_count != 0 && texture != textures.end()) {
            vk.vkCmdSetScissor(commands, 0, 1, &*scissor);
            vk.vkCmdBindDescriptorSets(commands, VK_PIPELINE_BIND_POINT_GRAPHICS, *layout, 0, 1,
                                       &texture->second.set, 0, nullptr);
            vk.vkCmdDrawIndexed(commands, index_count, 1, first_index, first_vertex, 0);
        }
        // Skipped meshes count too, since `fill_geometry` packed them. Indices count from their
        // own mesh's first vertex, which the draw adds: after a mesh of 4 vertices and 6 indices,
        // the next starts at vertex 4 and index 6.
        first_index += index_count;
        first_vertex += static_cast<i32>(mesh.vertices.size());
    }
}

// Call it only after the queue has taken the frame. The frees come before the hand-over, so that
// their textures also wait for this frame to finish. `prepare` emptied `released`, so the
// assignment loses nothing.
void OverlayPainter::submitted() {
    pending_updates.clear();
    apply_frees();
    slots[slot].released = std::exchange(retired, {});
}

} // namespace display
