// One picture of a texture pack, on its way from its file to a renderer. The renderer asks for it at every
// draw until it is there; meanwhile it is read on the packs' own threads. Any thread may call, and none
// waits.
#pragma once

#include <memory>

#include "base/guarded.h"
#include "gpu/pack/picture.h"

namespace gpu {

class PackEntry : public std::enable_shared_from_this<PackEntry> {
public:
    PackEntry(std::filesystem::path file, u64 texture_hash, bool bottom_up)
        : path(std::move(file)), hash(texture_hash), flip_on_read(bottom_up) {}

    /// Null until the picture has been read, which the first request starts, and always null if reading
    /// fails. While many other pictures wait for a renderer nothing is read, and a later request tries again.
    std::shared_ptr<const PackPicture> request_pack_picture(u32 max_side);

    /// The picture is dropped, now or when it arrives. The next request reads the file again.
    void release_pack_picture();

    /// The picture is dropped and never read again.
    void give_up_pack_picture();

    const std::filesystem::path path;
    const u64 hash;
    const bool flip_on_read;

private:
    enum class State : u8 { idle, reading, ready, failed };
    struct Progress {
        State state = State::idle;
        bool wanted = false;                        ///< whether to keep the picture that is being read
        std::shared_ptr<const PackPicture> picture; ///< only when ready
    };

    void start_reading(u32 max_side);
    void put_off();
    void complete(base::Result<PackPicture> result);

    base::Guarded<Progress> progress;
};

} // namespace gpu
