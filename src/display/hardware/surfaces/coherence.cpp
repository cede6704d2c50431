#include "display/hardware/surfaces/coherence.h"

#include <cstring>

#include "gpu/formats/tiling.h"

namespace display {

namespace {

/// Validating one of two surfaces may write back the other, which then has to be validated again. A few
/// rounds are enough, since nothing is written back twice.
constexpr u32 max_validation_rounds = 8;

u64 offset_of(const Surface& surface, SurfaceRows rows) {
    return rows.first * surface.layout.row_bytes();
}

/// The written rows are kept as one run, which takes in everything between the old ones and the new.
SurfaceRows written_after(const Surface& surface, SurfaceRows rows) {
    return surface.written.hull(surface.layout.strips(rows));
}

bool is_validated(const gpu::GpuMemoryView& view, Surface& surface, SurfaceRows rows) {
    Validation& validated = surface.validated;
    if (!validated.rows.covers(rows)) return false;
    if (validated.page_changes == view.memory.watched_page_changes) return true;

    const gpu::GuestRange range = guest_range(surface.layout.bytes(validated.rows));
    if (!view.memory.pages_unchanged_since(*backing_address(view, range.address),
                                           static_cast<u32>(range.size), validated.watch_generation))
        return false;
    validated.page_changes = view.memory.watched_page_changes;
    return true;
}

/// Watches the rows' pages. Rows outside VRAM and the linear heap cannot be watched, and are compared at
/// every use.
void mark_validated(const gpu::GpuMemoryView& view, Surface& surface, SurfaceRows rows) {
    const gpu::GuestRange range = guest_range(surface.layout.bytes(rows));
    surface.validated = {};
    if (!direct_view(view, range)) return;
    const u64 generation =
        view.memory.watch_pages(*backing_address(view, range.address), static_cast<u32>(range.size));
    surface.validated = {rows, generation, view.memory.watched_page_changes};
}

/// Where guest memory differs from the shadow, the title has written there since the GPU drew, and its bytes
/// stay.
void keep_changed_bytes(std::span<u8> drawn, std::span<const u8> guest, std::span<u8> shadow) {
    if (std::memcmp(guest.data(), shadow.data(), guest.size()) == 0) {
        std::ranges::copy(drawn, shadow.begin());
        return;
    }
    for (size_t i = 0; i < drawn.size(); ++i)
        if (std::exchange(shadow[i], drawn[i]) != guest[i]) drawn[i] = guest[i];
}

} // namespace

std::span<const u8> Coherence::read(gpu::GpuMemoryView& view, GuestBytes bytes) {
    const gpu::GuestRange range = guest_range(bytes);
    if (const auto direct = direct_view(view, range)) return *direct;
    guest_copy.resize(range.size);
    view.memory.read_bytes(range.address, guest_copy);
    return guest_copy;
}

/// The rows from the first to the last strip in which guest memory has something that the picture lacks.
SurfaceRows Coherence::stale_rows(gpu::GpuMemoryView& view, const Surface& surface, SurfaceRows rows) {
    const SurfaceLayout& layout = surface.layout;
    if (!surface.shadow.known()) return layout.all_rows();

    SurfaceRows stale = layout.strips(surface.hole).common(rows);
    const std::span<const u8> guest = read(view, layout.bytes(rows));
    for (u32 row = rows.first; row < rows.end; row += gpu::tile_size) {
        const SurfaceRows strip{row, std::min(row + gpu::tile_size, rows.end)};
        const u64 offset = offset_of(surface, strip);
        const auto bytes = guest.subspan(offset - offset_of(surface, rows), layout.bytes(strip).size());
        if (!surface.shadow.holds(offset, bytes)) stale = stale.hull(strip);
    }
    return stale;
}

base::Result<void> Coherence::load(gpu::GpuMemoryView& view, Surface& surface, SurfaceRows rows) {
    const SurfaceLayout& layout = surface.layout;
    const std::span<const u8> guest = read(view, layout.bytes(rows));
    TRY(copies.upload(surface, rows, guest));
    surface.shadow.store(offset_of(surface, rows), guest, layout.bytes().size(),
                         layout.format.bytes_per_pixel);
    return {};
}

base::Result<void> Coherence::validate(gpu::GpuMemoryView& view, Surface& surface, SurfaceRows rows) {
    store.touch(surface);
    rows = surface.layout.strips(rows);
    if (is_validated(view, surface, rows)) return {};

    TRY(write_back(view, surface.layout.bytes(rows), &surface));
    SurfaceRows stale = stale_rows(view, surface, rows);
    if (stale.overlaps(surface.written)) {
        TRY(write_back_surfaces(view, std::array{&surface}));
        stale = stale_rows(view, surface, rows);
    }
    if (!stale.empty()) TRY(load(view, surface, stale));
    mark_validated(view, surface, rows);
    return {};
}

/// Rows between the written ones and these would count as written too. If they belong to another surface, the
/// two would take them from each other in every frame, so the written rows go back to guest memory first.
base::Result<void> Coherence::free_gap(gpu::GpuMemoryView& view, Surface& surface, SurfaceRows rows) {
    const SurfaceRows written = surface.written,
                      gap{std::min(written.end, rows.end), std::max(written.first, rows.first)};
    if (written.empty() || gap.empty() || !is_owned(surface.layout.bytes(gap), &surface)) return {};
    return write_back_surfaces(view, std::array{&surface});
}

base::Result<void> Coherence::validate_for_writing(gpu::GpuMemoryView& view, Surface& surface,
                                                   SurfaceRows rows, Surface* partner) {
    TRY(free_gap(view, surface, rows));
    if (partner) TRY(free_gap(view, *partner, rows));
    for (u32 round = 0; round < max_validation_rounds; ++round) {
        TRY(validate(view, surface, written_after(surface, rows)));
        const u64 generation = view.write_generation;
        if (partner) TRY(validate(view, *partner, written_after(*partner, rows)));
        if (view.write_generation == generation) return {};
    }
    return base::fail("its color and depth buffers keep overwriting each other");
}

bool Coherence::is_current(gpu::GpuMemoryView& view, Surface& surface, SurfaceRows rows) {
    rows = surface.layout.strips(rows);
    if (is_validated(view, surface, rows)) return true;
    if (is_owned(surface.layout.bytes(rows), &surface)) return false;
    if (stale_rows(view, surface, rows).empty()) {
        mark_validated(view, surface, rows);
        return true;
    }
    // Guest memory holds something else now. If the old picture were kept, every draw that uses these bytes
    // would compare them with it.
    if (surface.written.empty()) forget_contents(surface);
    return false;
}

void Coherence::mark_written(gpu::GpuMemoryView& view, Surface& surface, SurfaceRows rows, Surface* partner) {
    mark_changed(surface.main);
    const SurfaceRows written = written_after(surface, rows);
    if (written == surface.written) return;
    surface.written = written;

    // A watch ends at the first access to its pages, which also writes back all surfaces there. So rows that
    // count as written already are still watched.
    const gpu::GuestRange range = guest_range(surface.layout.bytes(written));
    for (const memory::WatchSet set : {memory::WatchSet::reads, memory::WatchSet::writes})
        add_watch_range(view.memory, set, range.address, static_cast<u32>(range.size));
    mark_overlapping_stale(surface, rows, partner);
}

/// The partner, which the same draw writes, stays trusted in the draw's rows. Where those overlap the
/// writer's, the console itself would make nonsense of both, and it is not worth a write-back between every
/// two draws.
void Coherence::mark_overlapping_stale(const Surface& writer, SurfaceRows rows, Surface* partner) {
    const GuestBytes written = writer.layout.bytes(writer.written);
    for (const auto& other : store) {
        SurfaceRows& trusted = other->validated.rows;
        if (other.get() == &writer || !other->layout.bytes(trusted).overlaps(written)) continue;
        trusted = other.get() == partner ? trusted.common(written_after(*partner, rows)) : SurfaceRows{};
    }
}

bool Coherence::is_owned(GuestBytes range, const Surface* except) {
    return std::ranges::any_of(
        store, [&](const auto& each) { return each.get() != except && each->owns_any(range); });
}

base::Result<void> Coherence::write_back(gpu::GpuMemoryView& view, GuestBytes range, const Surface* except) {
    std::vector<Surface*> owners;
    for (const auto& surface : store)
        if (surface.get() != except && surface->owns_any(range)) owners.push_back(surface.get());
    return write_back_surfaces(view, owners);
}

base::Result<void> Coherence::write_back_surfaces(gpu::GpuMemoryView& view,
                                                  std::span<Surface* const> surfaces) {
    // All copies go into one batch, so that the host waits once.
    for (Surface* surface : surfaces) TRY(copies.prepare_download(*surface, Work::download));
    for (Surface* surface : surfaces) {
        const auto pixels = copies.download(*surface);
        TRY(pixels);
        write_surface_to_memory(view, *surface, *pixels);
    }
    return {};
}

base::Result<void> Coherence::write_back_gradually(gpu::GpuMemoryView& view,
                                                   std::span<Surface* const> surfaces) {
    constexpr size_t max_in_batch = 2;
    for (Surface* surface : surfaces.first(std::min(surfaces.size(), max_in_batch))) {
        if (copies.has_arrived(*surface))
            TRY(write_back_surfaces(view, std::array{surface}));
        else
            TRY(copies.prepare_download(*surface, Work::download));
    }
    return {};
}

void Coherence::write_surface_to_memory(gpu::GpuMemoryView& view, Surface& surface,
                                        const ImagePixels& pixels) {
    const GuestBytes bytes = surface.layout.bytes(surface.written);
    drawn.resize(bytes.size());
    encode_rows(pixels, drawn);

    // The shadow gets the GPU's bytes and not the merged ones: it says what the picture holds.
    const std::span<const u8> guest = read(view, bytes);
    const std::span<u8> shadow = surface.shadow.expanded(surface.layout.bytes().size());
    keep_changed_bytes(drawn, guest, shadow.subspan(offset_of(surface, surface.written), bytes.size()));
    if (const GuestBytes hole = surface.hole.common(bytes); !hole.empty()) {
        std::copy_n(&guest[hole.first - bytes.first], hole.size(), &drawn[hole.first - bytes.first]);
        surface.shadow.forget();
    }

    ++view.write_generation;
    if (const auto direct = direct_view_for_write(view, guest_range(bytes)))
        std::ranges::copy(drawn, direct->begin());
    else
        view.memory.write_bytes(guest_range(bytes).address, drawn);
    surface.written = {};
    surface.hole = {};
}

void Coherence::forget(GuestBytes range) {
    for (const auto& surface : store)
        if (range.covers(surface->layout.bytes())) forget_contents(*surface);
}

} // namespace display
