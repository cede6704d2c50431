// The renderer's work on its way to the GPU. All of it is recorded into one batch at a time; four command
// buffers take turns, each with an upload ring of its own. Whoever keeps something for the time of a batch
// compares `serial()` with the one that it saw last. Emulation thread.
#pragma once

#include <functional>
#include <variant>

#include "display/hardware/batch/gpu_times.h"
#include "display/hardware/batch/images.h"
#include "display/hardware/batch/upload_ring.h"

namespace display {

/// An image that no batch has used for so long is freed.
inline constexpr u64 max_idle_batches = 600;

class Submissions {
public:
    explicit Submissions(const RendererDevice& on) : device(on), image_memory(on) {}
    /// Must be called before anything else.
    base::Result<void> set_up(const RendererSettings& settings);

    /// The number of the batch that is being recorded.
    u64 serial() const { return next_serial; }
    UploadRing& ring() { return current().ring; }
    /// Valid only while a batch is being recorded.
    VkCommandBuffer commands() { return current().commands; }
    BatchCounts& counts() { return current().counts; }

    /// Whether the GPU can no longer be used. Then everything here fails at once.
    bool lost() const { return loss.has_value(); }

    /// Makes sure that a batch is being recorded. A new one has nothing bound.
    base::Result<void> begin_commands();

    /// For anything but a draw: ends the open render pass, and makes what is recorded next see all that was
    /// recorded before.
    base::Result<VkCommandBuffer> record(Work work);

    /// Makes what the batch has written so far readable for the processor once the batch is done.
    void publish_to_host();

    /// Says to the timing what is recorded next.
    void mark_pass(Work work) {
        if (times) times->mark(commands(), work);
    }

    /// Called to end the open render pass, and to record the draws that wait for that.
    std::function<void()> flush_render_passes;

    /// Call this after recording anything that writes, so that a barrier follows.
    void owe_barrier() { barrier_pending = true; }
    void emit_pending_barrier();

    /// The image is in the general layout from here on. Ends the open render pass.
    base::Result<ImageRecord> create_image(const ImageShape& shape);

    base::Result<BufferRecord> create_buffer(u64 size, VkBufferUsageFlags usage, bool prefer_cached = false);

    /// Whether `create_image` or `create_buffer` has found no memory since the last call.
    bool take_refusal() { return std::exchange(refused, false); }

    /// Room for texels: in the ring, or in a buffer of their own when they are many.
    base::Result<UploadSpace> stage(u64 size);

    /// Destroys the object once the GPU has finished all that was recorded until now.
    void discard(ImageRecord image);
    void discard(BufferRecord buffer);

    /// Whether the batch has grown so large that it should be submitted before more is added.
    bool crowded() const;

    /// Does nothing when nothing was recorded. Ranges that were reserved in the ring are no longer valid
    /// afterwards.
    base::Result<void> submit_commands();
    /// Whether the batch is known to be done, without asking the GPU.
    bool is_done(u64 batch) const { return batch < retired; }
    /// Submits the batch first if it is still being recorded.
    base::Result<void> wait_submission(u64 batch);
    /// Waits for all that was submitted.
    base::Result<void> wait_idle_submissions();

private:
    struct Submission {
        VkCommandBuffer commands = VK_NULL_HANDLE;
        Owned<VkFence> fence;
        UploadRing ring;
        std::vector<std::variant<ImageRecord, BufferRecord>> discarded;
        BatchCounts counts;
        u64 staged_bytes = 0; ///< outside the ring
    };
    static constexpr u64 slot_count = 4;

    Submission& current() { return slots[next_serial % slot_count]; }
    Submission& oldest() { return slots[retired % slot_count]; }
    base::Result<void> check(base::Result<void> step);
    base::Result<void> make_room();
    base::Result<void> retire_submission();
    base::Result<void> retire_before(u64 batch, WaitReason reason);

    const RendererDevice& device;
    ImageMemory image_memory;
    Owned<VkCommandPool> pool;
    std::array<Submission, slot_count> slots;
    std::optional<GpuTimes> times;

    /// Batches below `retired` are done; those from there up to `next_serial` are in flight.
    u64 retired = 0;
    u64 next_serial = 0;
    bool recording = false;
    bool barrier_pending = true;
    bool refused = false;
    std::optional<base::Error> loss;
};

} // namespace display
