// A title may hand a service a block that lies across two allocations of its heap. The heap grows upwards
// while its pages are taken downwards, so what follows the first half in physical memory is something else.
#include <doctest/doctest.h>

#include "support/bare_console.h"
#include "support/svc_numbers.h"

using namespace core;

namespace {

using Bytes = std::vector<u8>;

struct SplitBlock : BareConsole {
    static constexpr u32 page = memory::page_size, size = 0x100;

    u32 allocate_page() { return svc_value(svc_number::control_memory, {3, 0, 0, page, 3}); }

    /// A block with `before_seam` bytes in the first allocation, and the rest in the second.
    Handle make_block(u32 before_seam) {
        return svc_value(svc_number::create_memory_block, {0, seam - before_seam, size});
    }

    bool bystander_is_untouched() { return read_bytes(bystander, page) == Bytes(page); }

    const u32 bystander = allocate_page();
    const u32 first_half = allocate_page();
    const u32 seam = allocate_page();
};

} // namespace

TEST_CASE_FIXTURE(SplitBlock, "the microphone fills a block across two allocations") {
    request("mic:u", {0x00010042, size, 0, make_block(2)});
    request("mic:u", {0x00030140, 0, 0, 0, 4, 0});
    cpu.cycles += 4 * 8192;
    mic_sample_tick(system);
    CHECK(read_bytes(seam - 2, 5) == Bytes{0x80, 0x80, 0x80, 0x80, 0});
    CHECK(read_bytes(seam - 2 + size - 4, 4) == Bytes{4, 0, 0, 0});
    CHECK(bystander_is_untouched());
}

TEST_CASE_FIXTURE(SplitBlock, "the keyboard reads and answers in a block across two allocations") {
    write_bytes(seam - 2, {'A', 0, 'l', 0});
    keyboard_applet_start(system, {}, kernel.resolve_handle(make_block(2)));
    CHECK(system.apt.keyboard->request.text == "Al");
    keyboard_applet_answer(system, "Kim", 0);
    CHECK(read_bytes(seam - 2, 8) == Bytes{'K', 0, 'i', 0, 'm', 0, 0, 0});
    CHECK(bystander_is_untouched());
}

TEST_CASE_FIXTURE(SplitBlock, "the Circle Pad Pro reports in a block across two allocations") {
    const auto block_after_two_reports = [&](u32 before_seam) {
        write_bytes(seam - before_seam, Bytes(size));
        request("ir:USER", {0x00180182, size, 0x80, 4, 0x40, 4, 4, 0, make_block(before_seam)});
        request("ir:USER", {0x00060040, 1});
        write_bytes(scratch, {1, 8});
        request("ir:USER", {0x000D0042, 2, static_buffer_descriptor(2, 0), scratch});
        for (int report = 0; report < 2; ++report) {
            cpu.cycles += ms_to_ticks(8);
            ir_user_periodic(system);
        }
        REQUIRE(system.ir_user.receive_buffer->count == 2);
        return read_bytes(seam - before_seam, size);
    };
    const Bytes in_one_allocation = block_after_two_reports(size);
    CHECK(block_after_two_reports(0x24) == in_one_allocation);
    CHECK(bystander_is_untouched());
}
