// The pictures of a texture pack on the GPU. A draw never waits for one: until its picture has been read, and
// a batch has had time to upload it, a texture is drawn as the title made it. Emulation thread.
#pragma once

#include <chrono>
#include <unordered_map>

#include "display/hardware/batch/submissions.h"
#include "gpu/pack/entry.h"

namespace display {

class PackPictures {
public:
    PackPictures(const Device& on, const RendererSettings& chosen, Submissions& recorder)
        : device(on), settings(chosen), submissions(recorder) {}

    /// Null while the title's own texture has to do. May end the open render pass.
    const ImageRecord* image_of(const std::shared_ptr<gpu::PackEntry>& entry);

    /// Lets go of the pictures that nobody waits for any longer, and of old images when memory is short.
    void trim();

private:
    struct Awaited {
        std::shared_ptr<gpu::PackEntry> entry;
        u64 last_used = 0;
    };
    struct Resident {
        ImageRecord image;
        u64 bytes = 0;
        u64 last_used = 0;
    };
    /// The picture that found no room. Until there is some, no other is asked for.
    struct Refused {
        u64 hash = 0;
        u64 bytes = 0;
        u64 batch = 0;
    };
    /// What one batch has spent on uploads.
    struct Spent {
        u64 batch = 0;
        u64 bytes = 0;
        std::chrono::steady_clock::duration time{};
    };

    u32 max_side() const;
    bool can_ever_hold(const gpu::PackPicture& picture) const;
    bool has_room_for(u64 bytes) const;
    bool has_time_now();
    void wait_for_room(const gpu::PackEntry& entry, u64 bytes);
    const ImageRecord* upload(gpu::PackEntry& entry, const gpu::PackPicture& picture);
    bool fills_more_than(u64 eighths) const;
    void evict();
    void say_once_if_too_large();

    const Device& device;
    const RendererSettings& settings;
    Submissions& submissions;
    /// Both by texture hash.
    std::unordered_map<u64, Awaited> awaited;
    std::unordered_map<u64, Resident> resident;
    u64 texture_bytes = 0;
    std::optional<Refused> refused;
    bool said_too_large = false;
    Spent spent;
};

} // namespace display
