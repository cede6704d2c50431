// Keeps surfaces and guest memory in step, so that a title cannot tell where its pictures are.
//
// The newest value of a guest byte lies in guest memory, or in the one surface that has it among its written
// rows. Those rows are watched: the processor's first access brings them back, and so does whoever else is
// about to use the bytes. The other way, a surface's rows are compared with guest memory before they are
// used, and trusted from then on until one of their pages changes or another surface writes there.
#pragma once

#include "display/hardware/surfaces/surface_copies.h"
#include "display/hardware/surfaces/surface_store.h"

namespace display {

class Coherence {
public:
    Coherence(SurfaceStore& surface_store, SurfaceCopies& copier) : store(surface_store), copies(copier) {}

    /// Makes the rows hold the newest bytes, which may submit the batch and wait for it.
    base::Result<void> validate(gpu::GpuMemoryView& view, Surface& surface, SurfaceRows rows);

    /// Validates rows that are about to be written, in one surface or in two that are used together.
    base::Result<void> validate_for_writing(gpu::GpuMemoryView& view, Surface& surface, SurfaceRows rows,
                                            Surface* partner = nullptr);

    /// Whether the rows hold the newest bytes as they are. Records nothing.
    bool is_current(gpu::GpuMemoryView& view, Surface& surface, SurfaceRows rows);

    /// Call this after `validate_for_writing`, for the work that writes the rows.
    void mark_written(gpu::GpuMemoryView& view, Surface& surface, SurfaceRows rows,
                      Surface* partner = nullptr);

    /// Whether a surface other than `except` holds newer bytes than guest memory anywhere in the range.
    bool is_owned(GuestBytes range, const Surface* except = nullptr);

    /// Afterwards guest memory holds the newest bytes of the range, but for those that `except` owns.
    base::Result<void> write_back(gpu::GpuMemoryView& view, GuestBytes range,
                                  const Surface* except = nullptr);
    base::Result<void> write_back_surfaces(gpu::GpuMemoryView& view, std::span<Surface* const> surfaces);
    /// Writes one or two of them back in each batch, and never waits for the GPU.
    base::Result<void> write_back_gradually(gpu::GpuMemoryView& view, std::span<Surface* const> surfaces);

    /// For a range that is replaced: the surfaces inside it drop what the GPU has written, and are loaded
    /// anew.
    void forget(GuestBytes range);

private:
    std::span<const u8> read(gpu::GpuMemoryView& view, GuestBytes range);
    base::Result<void> free_gap(gpu::GpuMemoryView& view, Surface& surface, SurfaceRows rows);
    SurfaceRows stale_rows(gpu::GpuMemoryView& view, const Surface& surface, SurfaceRows rows);
    base::Result<void> load(gpu::GpuMemoryView& view, Surface& surface, SurfaceRows rows);
    void write_surface_to_memory(gpu::GpuMemoryView& view, Surface& surface, const ImagePixels& pixels);
    void mark_overlapping_stale(const Surface& writer, SurfaceRows rows, Surface* partner);

    SurfaceStore& store;
    SurfaceCopies& copies;
    std::vector<u8> guest_copy; ///< of bytes that lie neither in VRAM nor in the linear heap
    std::vector<u8> drawn;      ///< written rows in the guest's format
};

} // namespace display
