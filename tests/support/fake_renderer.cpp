/*
 * Stands in for a real renderer by turning requests into lines of text in `calls`. The methods
 * here pass through `note`, which also decides whether they fail; after that come the hooks
 * `on_draw` and `on_write_back`, or the fixed answers that a test has set. A test installs it,
 * runs the GPU and then compares the lines.
 */
#include "support/fake_renderer.h"

#include "gpu/transfer/copies.h"
#include "gpu/transfer/display_transfer.h"

namespace {

std::string text(gpu::GuestRange range) {
    return fmt::format("{:08X}+{:X}", range.address, range.size);
}

} // namespace

// The `Gpu` owns the renderer, so the reference lasts until that one is replaced or destroyed.
FakeRenderer& FakeRenderer::install(gpu::Gpu& gpu) {
    gpu.renderer = std::make_unique<FakeRenderer>();
    return static_cast<FakeRenderer&>(*gpu.renderer);
}

// The call is written down even when it then fails, so a test sees what was tried.
base::Result<void> FakeRenderer::note(std::string call) {
    calls.push_back(std::move(call));
    if (failing) return base::fail("out of order");
    return {};
}

std::vector<std::string> FakeRenderer::main_calls() const {
    std::vector<std::string> kept = calls;
    // The space at the end of the prefix keeps "write_back_all" in the list.
    std::erase_if(kept, [](const std::string& call) { return call.starts_with("write_back "); });
    return kept;
}

base::Result<void> FakeRenderer::draw(gpu::GpuMemoryView&, const gpu::HardwareDrawInput& input) {
    // On failure this returns before the hook runs. Without a hook, drawing succeeds.
    TRY(note("draw"));
    return on_draw ? on_draw(input) : base::Result<void>{};
}

base::Result<void> FakeRenderer::write_back(gpu::GpuMemoryView& view, gpu::GuestRange range) {
    TRY(note("write_back " + text(range)));
    if (on_write_back) on_write_back(view, range);
    return {};
}

base::Result<void> FakeRenderer::write_back_all(gpu::GpuMemoryView&) {
    return note("write_back_all");
}

base::Result<void> FakeRenderer::before_fill(gpu::GpuMemoryView&, gpu::GuestRange range, u32 value_width) {
    return note(fmt::format("before_fill {} by {}", text(range), value_width));
}

// Only the last byte is noted, so `filled` must not be empty.
base::Result<void> FakeRenderer::fill(gpu::GuestRange range, std::span<const u8> filled) {
    return note(fmt::format("fill {} ending in {:02X}", text(range), filled.back()));
}

base::Result<bool> FakeRenderer::transfer(gpu::GpuMemoryView&, const gpu::DisplayTransfer& request) {
    TRY(note(fmt::format("transfer {:08X} to {:08X}, {}x{}", request.input.address, request.output.address,
                         request.count_w, request.count_h)));
    return takes_transfers;
}

base::Result<bool> FakeRenderer::copy(gpu::GpuMemoryView&, const gpu::TextureCopy& request) {
    TRY(note(fmt::format("copy {} of {:X} every {:X} to every {:X}", request.lines, request.line,
                         request.source_step, request.destination_step)));
    return takes_copies;
}

base::Result<std::optional<gpu::RendererImage>> FakeRenderer::screen(const gpu::ScreenLocation& location,
                                                                     bool inbetween) {
    TRY(note(inbetween ? "screen in between" : "screen"));
    // The image carries the key of the location, which shows a test which screen was asked for.
    return gpu::RendererImage{.view = location.key};
}
