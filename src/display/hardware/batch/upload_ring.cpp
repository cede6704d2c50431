/*
 * Makes the single buffer behind a batch's ring, with a usage flag for each way its ranges may be
 * bound, and builds the error for a reservation that does not fit.
 */
#include "display/hardware/batch/upload_ring.h"

namespace display {

base::Result<UploadRing> UploadRing::create(const Device& device) {
    auto buffer = create_buffer(device, capacity,
                                VK_BUFFER_USAGE_TRANSFER_SRC_BIT | VK_BUFFER_USAGE_UNIFORM_BUFFER_BIT |
                                    VK_BUFFER_USAGE_STORAGE_BUFFER_BIT | VK_BUFFER_USAGE_INDEX_BUFFER_BIT |
                                    VK_BUFFER_USAGE_VERTEX_BUFFER_BIT);
    TRY(buffer);
    UploadRing ring;
    // `fill` is still 0, so the first reservation starts at offset 0.
    ring.record = std::move(*buffer);
    return ring;
}

base::Error UploadRing::no_room(u64 size) {
    return base::fail("a draw needs {} more bytes than a batch has", size);
}

} // namespace display
