// What the console does for a hardware renderer besides drawing with it.
#include <doctest/doctest.h>

#include "core/console.h"
#include "core/frame_end.h"
#include "core/hardware_renderer.h"
#include "core/kernel/page_pool.h"
#include "support/bare_console.h"
#include "support/fake_renderer.h"

using namespace core;

namespace {

// Members are set up before the constructor's body runs, so the reference is bound while the
// fixture still owns the renderer. Moving the pointer away doesn't move the object, and the
// reference stays good for as long as the system keeps the renderer.
struct Rendering : BareConsole {
    Rendering() : BareConsole({.hardware_rasterizer = true}) { attach_renderer(system, std::move(owned)); }

    std::unique_ptr<FakeRenderer> owned = std::make_unique<FakeRenderer>();
    FakeRenderer& renderer = *owned;
};

} // namespace

TEST_CASE_FIXTURE(Rendering, "what was drawn into freed pages arrives before they are given out anew") {
    u8* drawn = nullptr;
    renderer.on_write_back = [&](gpu::GpuMemoryView& view, gpu::GuestRange range) {
        drawn = &direct_view(view, range).value().back();
        *drawn = 1;
    };
    const u32 pages = take_pages(memory, FcramRegion::application, 0x2000, PageSearch::upwards).value();
    // The write-back left a 1 in the last byte of the two pages. That it reads 0 now shows that
    // the pages are cleared after the write-back, not before.
    REQUIRE(drawn == memory.physical.host_pointer(pages + 0x1FFF, 1));
    CHECK(*drawn == 0);
}

TEST_CASE_FIXTURE(Rendering, "a renderer that has lost its GPU goes at the frame's end") {
    end_of_frame(system);
    CHECK_FALSE(lacks_renderer(system));
    renderer.is_lost = true;
    end_of_frame(system);
    CHECK(lacks_renderer(system));
}

TEST_CASE_FIXTURE(Rendering,
                  "before its GPU's pictures can't be shown any more, what it drew goes to guest memory") {
    u64 written = 0;
    renderer.on_write_back = [&](gpu::GpuMemoryView&, gpu::GuestRange range) { written += range.size; };
    CHECK(drop_shared_renderer(system));
    CHECK(lacks_renderer(system));
    // The sizes of all ranges written back add up to this, so a single call for everything or
    // several parts would both do.
    CHECK(written == UINT32_MAX);
}
