/*
 * Collects GPU commands into batches, submits them and frees what each batch used once its fence
 * shows that the GPU is done. Batches are numbered: those below `retired` are finished, those from
 * there up to `next_serial` are in flight, and `next_serial` itself is the one being recorded, in
 * slot `next_serial % slot_count`. The first use of a batch begins its command buffer,
 * `submit_commands` sends it, and batches retire strictly in order. An error on this path is
 * stored as the loss of the GPU, and later calls that would record, submit or wait return it.
 */
#include "display/hardware/batch/submissions.h"

#include "base/text.h"
#include "display/hardware/log.h"

namespace display {

namespace {

/// Texels beyond this many bytes get a buffer of their own.
constexpr u64 max_ring_upload = 4 << 20;
// A copy from a buffer needs an offset that is a multiple of the texel size; 16 serves texels of
// 1, 2, 4, 8 and 16 bytes.
constexpr u64 texel_alignment = 16;

/// A title that never shows a picture would otherwise fill one command buffer for ever.
constexpr u64 max_commands_in_batch = 1 << 16;

// Makes all earlier writes visible to the given stage and access. It names no image, which is
// enough because images never change layout after creation.
void record_barrier(const Device& device, VkCommandBuffer commands, VkPipelineStageFlags2 stage,
                    VkAccessFlags2 access) {
    const VkMemoryBarrier2 barrier{.sType = VK_STRUCTURE_TYPE_MEMORY_BARRIER_2,
                                   .srcStageMask = VK_PIPELINE_STAGE_2_ALL_COMMANDS_BIT,
                                   .srcAccessMask = VK_ACCESS_2_MEMORY_WRITE_BIT,
                                   .dstStageMask = stage,
                                   .dstAccessMask = access};
    const VkDependencyInfo dependency{
        .sType = VK_STRUCTURE_TYPE_DEPENDENCY_INFO, .memoryBarrierCount = 1, .pMemoryBarriers = &barrier};
    device.vk.vkCmdPipelineBarrier2(commands, &dependency);
}

} // namespace

base::Result<void> Submissions::set_up(const RendererSettings& settings) {
    // The flag lets `retire_submission` reset one command buffer while others from this pool are
    // in flight.
    TRY(hw_step("create a command pool",
                pool.create(device, {.sType = VK_STRUCTURE_TYPE_COMMAND_POOL_CREATE_INFO,
                                     .flags = VK_COMMAND_POOL_CREATE_RESET_COMMAND_BUFFER_BIT,
                                     .queueFamilyIndex = device.queue_family})));
    for (Submission& slot : slots) {
        const VkCommandBufferAllocateInfo one{.sType = VK_STRUCTURE_TYPE_COMMAND_BUFFER_ALLOCATE_INFO,
                                              .commandPool = *pool,
                                              .commandBufferCount = 1};
        TRY(hw_step("allocate a command buffer",
                    device.vk.vkAllocateCommandBuffers(device.handle, &one, &slot.commands)));
        // The fence starts unsignaled, as submitting requires.
        TRY(hw_step("create a fence",
                    slot.fence.create(device, {.sType = VK_STRUCTURE_TYPE_FENCE_CREATE_INFO})));
        auto ring = UploadRing::create(device);
        TRY(ring);
        slot.ring = std::move(*ring);
    }
    if (settings.gpu_times) times.emplace(device);
    return {};
}

/// If one of these steps fails, nobody knows what has reached the GPU, so it counts as lost.
base::Result<void> Submissions::check(base::Result<void> step) {
    // Kept from here on, and returned by `begin_commands`, `submit_commands` and `retire_before`.
    if (!step) loss = step.error();
    return step;
}

base::Result<void> Submissions::begin_commands() {
    if (loss) return *loss;
    // The batch is already open, so callers may ask before every command.
    if (recording) return {};
    const VkCommandBufferBeginInfo once{.sType = VK_STRUCTURE_TYPE_COMMAND_BUFFER_BEGIN_INFO,
                                        .flags = VK_COMMAND_BUFFER_USAGE_ONE_TIME_SUBMIT_BIT};
    TRY(check(hw_step("begin a command buffer", device.vk.vkBeginCommandBuffer(commands(), &once))));
    if (times) TRY(check(times->begin(commands())));
    recording = true;

    // Earlier batches and the presenter may still use what this one writes.
    owe_barrier();
    emit_pending_barrier();
    return {};
}

// Render passes gathered so far go in first, to keep the order of the calls. The barrier that
// earlier work owes is then recorded, and a new one is owed for what the caller is about to
// record. So two successive calls have a barrier between them, while the last one costs none until
// something follows.
base::Result<VkCommandBuffer> Submissions::record(Work work) {
    TRY(begin_commands());
    flush_render_passes();
    mark_pass(work);
    emit_pending_barrier();
    owe_barrier();
    return commands();
}

void Submissions::emit_pending_barrier() {
    // Clearing the flag here means that several debts in a row are paid with one barrier.
    if (!std::exchange(barrier_pending, false)) return;
    ++counts().barriers;
    // The barrier is timed as a kind of its own, after which the interrupted kind goes on.
    const Work before = times ? times->mark(commands(), Work::barrier) : Work::other;
    record_barrier(device, commands(), VK_PIPELINE_STAGE_2_ALL_COMMANDS_BIT,
                   VK_ACCESS_2_MEMORY_READ_BIT | VK_ACCESS_2_MEMORY_WRITE_BIT);
    mark_pass(before);
}

// Waiting for a fence does not by itself make GPU writes visible to the host, so this must be
// recorded after the writes and before the batch is submitted.
void Submissions::publish_to_host() {
    record_barrier(device, commands(), VK_PIPELINE_STAGE_2_HOST_BIT, VK_ACCESS_2_HOST_READ_BIT);
}

base::Result<ImageRecord> Submissions::create_image(const ImageShape& shape) {
    const u32 max_side = device.properties.limits.maxImageDimension2D;
    // Checked before anything is recorded, so an oversized image neither opens a batch nor sets
    // `refused`.
    if (shape.width > max_side || shape.height > max_side)
        return base::fail("an image of {}x{} is more than the GPU takes", shape.width, shape.height);
    TRY(begin_commands());
    flush_render_passes();
    auto image = display::create_image(device, image_memory, commands(), shape);
    refused |= !image;
    return image;
}

base::Result<BufferRecord> Submissions::create_buffer(u64 size, VkBufferUsageFlags usage,
                                                      bool prefer_cached) {
    auto buffer = display::create_buffer(device, size, usage, prefer_cached);
    refused |= !buffer;
    return buffer;
}

// Small uploads share the batch's ring. One of more than 4 MiB, or one that would push the ring
// past its crowded mark, gets its own buffer. The batch is opened first, so that the space belongs
// to the batch that will read it.
base::Result<UploadSpace> Submissions::stage(u64 size) {
    TRY(begin_commands());
    if (size <= max_ring_upload && ring().used() + size <= UploadRing::crowded)
        return ring().reserve(size, texel_alignment);

    auto own = create_buffer(size, VK_BUFFER_USAGE_TRANSFER_SRC_BIT);
    TRY(own);
    const UploadSpace space{*own->buffer, 0, own->bytes};
    current().staged_bytes += size;
    // The buffer is handed over at once but lives until this batch retires, so the returned space
    // stays valid for the copy. Its handle is taken above because the move empties the record.
    discard(std::move(*own));
    return space;
}

void Submissions::discard(ImageRecord image) {
    // Batches in flight may still use the image, so it waits in the current batch's list until
    // that batch retires. Empty records are ignored.
    if (image) current().discarded.emplace_back(std::move(image));
}

void Submissions::discard(BufferRecord buffer) {
    if (buffer.buffer) current().discarded.emplace_back(std::move(buffer));
}

// Looks at the batch being recorded. Uploads with their own buffers count along with the ring, so
// many large ones also make a batch crowded.
bool Submissions::crowded() const {
    const Submission& batch = slots[next_serial % slot_count];
    return batch.ring.used() + batch.staged_bytes > UploadRing::crowded ||
           batch.counts.draws + batch.counts.barriers > max_commands_in_batch;
}

base::Result<void> Submissions::submit_commands() {
    if (loss) return *loss;
    if (!recording) return {};
    flush_render_passes();
    if (times) times->end(commands());
    // Frees the slot after this one, because raising `next_serial` below makes that slot the
    // current one.
    TRY(make_room());

    TRY(check(hw_step("end a command buffer", device.vk.vkEndCommandBuffer(commands()))));
    const VkSubmitInfo batch{.sType = VK_STRUCTURE_TYPE_SUBMIT_INFO,
                             .commandBufferCount = 1,
                             .pCommandBuffers = &current().commands};
    TRY(check(hw_step("submit", device.vk.vkQueueSubmit(device.queue, 1, &batch, *current().fence))));
    // Reached only when the submit succeeded; after a failure the stored loss stops further
    // recording.
    recording = false;
    ++next_serial;
    return {};
}

/// Afterwards the next batch's slot is free. The host waits only when all three others are still in flight.
base::Result<void> Submissions::make_room() {
    // First retires whatever has finished, without waiting. It stops at the first unfinished
    // batch, since retiring goes in order.
    while (retired < next_serial) {
        const VkResult status = device.vk.vkGetFenceStatus(device.handle, *oldest().fence);
        if (status == VK_NOT_READY) break;
        TRY(check(hw_step("ask the GPU", status)));
        TRY(check(retire_submission()));
    }
    // With four slots, `retired` 4 and `next_serial` 7, batches 4 to 6 are in flight and the
    // difference is 3. Batch 8 will need slot 0, so batch 4 must finish first.
    if (next_serial - retired < slot_count - 1) return {};
    return retire_before(retired + 1, WaitReason::room);
}

base::Result<void> Submissions::retire_submission() {
    Submission& done = oldest();
    // Everything below relies on the GPU being done with the batch: only then may its command
    // buffer be reset, its ring reused and its discarded objects destroyed.
    TRY(hw_step("wait for the GPU",
                device.vk.vkWaitForFences(device.handle, 1, done.fence.address(), VK_TRUE, UINT64_MAX)));
    TRY(hw_step("reset a fence", device.vk.vkResetFences(device.handle, 1, done.fence.address())));
    TRY(hw_step("reset a command buffer", device.vk.vkResetCommandBuffer(done.commands, 0)));
    // The times live in query pools, so resetting the command buffer does not lose them. The
    // counts must be read before they are cleared below.
    if (times) TRY(times->collect(done.commands, done.counts));

    done.ring.clear();
    done.discarded.clear();
    done.counts = {};
    done.staged_bytes = 0;
    ++retired;
    return {};
}

base::Result<void> Submissions::retire_before(u64 batch, WaitReason reason) {
    if (loss) return *loss;
    // Nothing to wait for, so no wait is counted either.
    if (retired >= batch) return {};
    const auto start = std::chrono::steady_clock::now();
    while (retired < batch) TRY(check(retire_submission()));

    const auto waited = std::chrono::steady_clock::now() - start;
    if (times) times->add_wait(reason, waited);
    if (waited > std::chrono::milliseconds(1))
        hardware_log.debug("waited {} for {}", base::duration_text(waited, 1),
                           reason == WaitReason::room ? "a free command buffer" : "the GPU to finish");
    return {};
}

base::Result<void> Submissions::wait_submission(u64 batch) {
    // A batch still being recorded has to be submitted first, or its fence would never signal.
    if (batch == next_serial) TRY(submit_commands());
    // If nothing was recorded, the submit did nothing and `next_serial` still equals `batch`. The
    // limit then keeps the host from waiting without end for a batch that was never sent.
    return retire_before(std::min(batch + 1, next_serial), WaitReason::work_done);
}

base::Result<void> Submissions::wait_idle_submissions() {
    // Covers only submitted batches; one that is still being recorded stays open.
    return retire_before(next_serial, WaitReason::work_done);
}

} // namespace display
