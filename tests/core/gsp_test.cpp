/*
 * Drives the gsp::Gpu service as a title would, with requests and with raw reads and writes of the
 * shared page, and checks what the console answers, stores and reports. The fixture registers an
 * event and maps the page that the reply names, which puts the interrupt queue, the framebuffer
 * info and the command queue within reach. Most tests post a picture or queue commands there,
 * start the queue with a request, let cycles or frames pass and then drain the interrupts.
 * Draining moves the clock on and clears the event, so the order of posting, triggering and
 * draining is part of what is tested.
 */
#include <doctest/doctest.h>

#include "core/state/save_state.h"
#include "support/bare_console.h"
#include "support/command_list_builder.h"
#include "support/log_capture.h"
#include "support/svc_numbers.h"

using namespace memory;
using namespace core;

namespace {

using Words = std::vector<u32>;

constexpr u32 vram = vram_virtual_base;
// The interrupt queue lies at the start of the page, the top screen's framebuffer info at 0x200
// and the command queue at 0x800.
constexpr u32 page = 0x10002000, top_info = page + 0x200, queue = page + 0x800;

/// A title that has registered and mapped the shared page.
struct Gsp : BareConsole {
    // VRAM is mapped first because the tests pass virtual VRAM addresses to the service. The
    // block's handle is the last word of the registration's reply, so registering has to come
    // before mapping.
    Gsp() {
        memory.map_physical(vram, vram_base, vram_size, permission::read_write, MemoryState::Static);
        registration = register_event(event.handle);
        REQUIRE(svc(svc_number::map_memory_block, {registration.back(), page, 3, 3}) == 0);
    }

    Words ask(std::initializer_list<u32> words) { return request("gsp::Gpu", words); }
    Words register_event(Handle handle) { return ask({0x00130042, 1, 0, handle}); }
    void trigger() { CHECK(ask({0x000C0000}) == Words{0x000C0040, 0}); }
    // Gives a reference, so that a test can clear the flag as well as read it. The event is looked
    // up by its object id, not by a handle.
    bool& signaled() { return kernel.objects.get<Event>(event.id)->signaled; }

    void enqueue(std::initializer_list<u32> words) {
        // Byte 0 of the queue is the index of the next command to run and byte 1 the number
        // waiting. The new command goes behind those, modulo 15 slots of 32 bytes: with index 14
        // and one waiting it lands in slot 0. The count goes up only after the words are written.
        const u8 count = bus_read8(memory, queue + 1);
        write_words(queue + 0x20 + 32 * ((bus_read8(memory, queue) + count) % 15), words);
        bus_write8(memory, queue + 1, count + 1);
    }

    void post_top_framebuffer(u32 index, u32 left) {
        // An entry takes 28 bytes, of which the first five words are filled here. In the header
        // the low byte chooses the entry and byte 1 marks it as new. The upper half is filled with
        // ones so that a test can see it being cleared.
        write_words(top_info + 4 + 28 * index, {9, left, left + 8, 720, 0x41});
        bus_write32(memory, top_info, 0xFFFF0100 | index);
    }

    /// Lets time pass until no more interrupts are to come, and gives all that came.
    Words take_interrupts() {
        while (const auto next = kernel.next_deadline()) run_until(*next);
        return take_those_that_came();
    }

    void run_until(u64 cycle) {
        // The clock never goes back: a cycle that has already passed leaves it as it is, and only
        // the rescheduling takes place.
        cpu.cycles = std::max(cpu.cycles, cycle);
        reschedule(system);
    }

    // Empties the ring of 52 ids as a title does. With first 50 and count 4 it reads slots 50, 51,
    // 0 and 1, then stores 2 as the new first; the 16-bit write zeroes the count along with it. It
    // also checks that the event was signaled exactly when something had come, and clears it for
    // the next call.
    Words take_those_that_came() {
        Words ids;
        const u32 first = bus_read8(memory, page), count = bus_read8(memory, page + 1);
        for (u32 i = 0; i < count; ++i) ids.push_back(bus_read8(memory, page + 12 + (first + i) % 52));
        bus_write16(memory, page, static_cast<u16>((first + count) % 52));
        CHECK(std::exchange(signaled(), false) == (count != 0));
        return ids;
    }

    NewObject event = kernel.create_event(ResetType{}, "interrupts");
    Words registration;
};

} // namespace

TEST_CASE_FIXTURE(Gsp, "registering gives one shared page and holds the latest event") {
    CHECK(registration == Words{0x00130082, 0x2A07, 0, 0, registration.back()});
    const auto shared_page = kernel.resolve_handle(registration.back());
    REQUIRE(shared_page);
    // One reference belongs to the title's handle and one to the service. Registering another
    // event, or unregistering, must give the service's reference back, which leaves 1.
    CHECK(kernel.objects.references(event.id) == 2);

    const NewObject other = kernel.create_event(ResetType{}, "other");
    CHECK(kernel.resolve_handle(register_event(other.handle).back()) == shared_page);
    CHECK(kernel.objects.references(event.id) == 1);
    CHECK(ask({0x00140000}) == Words{0x00140040, 0});
    CHECK(kernel.objects.references(other.id) == 1);
}

TEST_CASE_FIXTURE(Gsp, "a title that closes its graphics keeps its memory, and can open them again") {
    // Registers and maps anew, then expects just the two interrupts of a single frame.
    const auto open_again = [&] {
        const Handle block = register_event(event.handle).back();
        REQUIRE(svc(svc_number::map_memory_block, {block, page, 3, 3}) == 0);
        end_of_frame(system);
        CHECK(take_interrupts() == Words{2, 3});
    };
    ask({0x00140000});
    // No event is registered during these forty frames. Had their interrupts been kept, they would
    // turn up in the first drain after reopening.
    for (u32 frame = 0; frame < 40; ++frame) end_of_frame(system);
    open_again();

    ask({0x00140000});
    constexpr u32 release = 1, allocate = 3;
    // Puts the title's own memory where the page was. The service must not write through the old
    // address, so a frame's end leaves it all zeros. It is released afterwards because the shared
    // page is mapped at that address again.
    svc(svc_number::unmap_memory_block, {registration.back(), page});
    svc(svc_number::control_memory, {allocate, page, 0, page_size, 3});
    end_of_frame(system);
    CHECK(read_bytes(page, page_size) == std::vector<u8>(page_size));
    svc(svc_number::control_memory, {release, page, 0, page_size});
    open_again();
}

TEST_CASE("without a free page registering fails, and nothing is queued") {
    BareConsole console;
    // Takes FCRAM in blocks of 1 MiB until none fits, then page by page, so that not a single page
    // is left for the shared page.
    while (take_pages(console.memory, FcramRegion::base, 1 << 20, PageSearch::upwards)) {
    }
    while (take_pages(console.memory, FcramRegion::base, page_size, PageSearch::upwards)) {
    }
    CHECK(console.request("gsp::Gpu", {0x00130042, 1, 0, 0}) == Words{0x00130040, 0xD86007F3});
    // Without a shared page, neither the trigger nor the frame's end may touch memory; an access
    // through a missing mapping would be counted here.
    console.request("gsp::Gpu", {0x000C0000});
    end_of_frame(console.system);
    CHECK(console.memory.unmapped_accesses.total == 0);
}

TEST_CASE_FIXTURE(Gsp, "plain commands are answered, and only two kinds are left to the dispatcher") {
    CHECK(ask({0x00120000, 7, 7}) == Words{0x00120080, 0, 0});
    for (const u32 id : {0x08, 0x0A, 0x16, 0x1F}) CHECK(ask({id << 16, 7}) == Words{id << 16 | 0x40, 0});
    CHECK(system.gsp.rights_held);
    CHECK(system.ipc.unhandled_commands.empty());
    for (const u32 id : {0x00, 0x1D, 0x20}) ask({id << 16});
    CHECK(system.ipc.unhandled_commands.size() == 3);

    ask({0x000B0040, 1});
    CHECK(system.screens.force_black);
    // 0x100 is not zero, yet it ends the black screen, so the word as a whole is not what is
    // tested.
    ask({0x000B0040, 0x100});
    CHECK(!system.screens.force_black);
}

TEST_CASE_FIXTURE(Gsp, "IO registers are written plainly, under a mask or repeatedly, and read back") {
    // The first two words are data, the last two are masks. The plain write puts 0x11111111 at
    // 0x400010 and 0x22222222 at 0x400014. The masked one then turns 0x400014 into 0x22221122
    // (mask 0xFF00) and 0x400018 into 0x22 (mask 0xFF). The repeated one sends both words to
    // 0x40001C, where the second stays, and leaves 0x400020 at 0.
    write_words(scratch, {0x11111111, 0x22222222, 0xFF00, 0xFF});
    ask({0x00010082, 0x400010, 8, 0, scratch});
    ask({0x00020084, 0x400014, 8, 0, scratch, 0, scratch + 8});
    ask({0x00030082, 0x40001C, 8, 0, scratch});

    const LogCapture log;
    // A write of 132 bytes is refused, but the reply still says success; the log is where the
    // refusal shows.
    CHECK(ask({0x00010082, 0x400010, 132, 0, scratch + 64}) == Words{0x00010040, 0});
    ask({0x00010082, 0x420000, 4, 0, scratch});
    CHECK(log.has("gsp WriteHWRegs out of range: offset 0x400010 size 0x84"));
    CHECK(log.messages().size() == 2);

    // The reply carries the size from bit 14 upwards in its descriptor, and the 20 bytes replace
    // the source words in scratch.
    set_receive_buffer(scratch, 20);
    CHECK(ask({0x00040080, 0x400010, 20}) == Words{0x00040042, 0, 20 << 14 | 2, scratch});
    Words read;
    for (u32 i = 0; i < 5; ++i) read.push_back(read_word(memory, scratch, i));
    CHECK(read == Words{0x11111111, 0x22221122, 0x22, 0x22222222, 0});
}

TEST_CASE_FIXTURE(Gsp, "a swap is stored physically and described virtually") {
    ask({0x00050200, 0, 1, vram, 0x14000100, 720, 0x41});
    // The 7 is word 10 of this request. It must be gone from the command buffer at the end, where
    // it would lie just behind the ten words of the last reply.
    ask({0x00050200, 1, 0, 0x14000200, 0, 480, 2, 0, 0, 0, 7});
    CHECK(system.gpu.screens[0].buffer1_right == 0x20000100);
    // The description gives the format before the stride, the other way round from the swap
    // request.
    CHECK(ask({0x00180000}) == Words{0x00180240, 0, vram, 0x14000100, 0x41, 720, 0x14000200, 0, 2, 480});
    CHECK(command_buffer()[10] == 0);
}

// The body runs once for each subcase, and the checks after them are shared: a request and its
// queued form must leave the same memory, registers and interrupts.
TEST_CASE_FIXTURE(Gsp, "each kind of work is done and raises its interrupt, asked for or queued") {
    const u32 list_size = CommandListBuilder{}.write(1, 77).store(memory, vram_base + 0x4000);
    constexpr u32 value = 0x44332211, last = vram + vram_size - 8;
    SUBCASE("asked for") {
        ask({0x000F0200, vram, value, vram + 256, last, value, last + 8, 0x200, 0x100});
        CHECK(ask({0x000D0140, vram, vram + 0x1000, 0x80008, 0x80008, 0x1000}) == Words{0x000D0040, 0});
        ask({0x000E0140, vram, vram + 0x2000, 4, 0, 0});
        ask({0x000700C0, last, scratch, 4});
        ask({0x00060080, vram + 0x4007, list_size + 3});
    }
    SUBCASE("queued") {
        // Starts at index 14, so the first command takes the last slot and the second wraps to
        // slot 0. After seven commands the index is (14 + 7) % 15 = 6. The whole word must equal
        // 6, so the count and the two bytes of ones are cleared too.
        bus_write32(memory, queue, 0xFFFF000E);
        // Only the low byte of the first word, 2, is the command; the 0xFF above it must not
        // matter. The controls of both fills share the last word, the first in its low half and
        // the second in its high half.
        enqueue({0xFF02, vram, value, vram + 256, last, value, last + 8, 0x01000300});
        enqueue({3, vram, vram + 0x1000, 0x80008, 0x80008, 0x1000});
        enqueue({4, vram, vram + 0x2000, 4, 0, 0});
        enqueue({5});
        enqueue({6});
        enqueue({0, last, scratch, 4});
        // Address and size are both off a multiple of 8 on purpose and must be rounded down, or
        // the list stored at 0x4000 would not set register 1 to 77.
        enqueue({1, vram + 0x4007, list_size + 3});
        const LogCapture log;
        trigger();
        CHECK(log.messages() == std::vector<std::string>{"unknown GX command 0x06"});
        CHECK(bus_read32(memory, queue) == 6);
    }
    CHECK(take_interrupts() == Words{0, 1, 4, 4, 6, 5});
    // The fill left the bytes 11 22 33 44 for each pixel. The transfer drops the first of each
    // four, so the output begins 22 33 44 22.
    CHECK(bus_read32(memory, vram + 0x1000) == 0x22443322);
    CHECK(bus_read32(memory, vram + 0x2000) == value);
    // The second fill repeats three bytes of its value, 11 22 33 11, which the copy then brought
    // to scratch.
    CHECK(bus_read32(memory, scratch) == 0x11332211);
    CHECK(system.gpu.registers[1] == 77);

    // The first fill starts at address 0 and the second ends where it starts. Neither may report
    // completion.
    ask({0x000F0200, 0, value, 8, vram, value, vram, 0, 0});
    CHECK(take_interrupts().empty());
}

TEST_CASE_FIXTURE(Gsp, "the log follows registrations, swaps and queued commands") {
    const LogCapture log(base::LogLevel::trace);
    // Registers a second time because the fixture did so before the log was captured.
    register_event(event.handle);
    ask({0x00050200, 0, 1, vram, 0x14000100, 720, 0x41});
    enqueue({5, 1, 2, 3, 4, 5, 6, 0xAB});
    trigger();
    CHECK(log.has("gsp: registered interrupt relay queue, slot 0"));
    CHECK(log.has(
        "gsp: SetBufferSwap screen 0 active 1 left 0x1F000000 right 0x14000100 stride 720 format 0x41"));
    CHECK(log.has("gx command 0x05: [00000001, 00000002, 00000003, 00000004, 00000005, 00000006, 000000AB]"));
}

TEST_CASE_FIXTURE(Gsp, "a full interrupt queue loses the next one and says so") {
    // First 10 and count 51 leave one free slot, (10 + 51) % 52 = 9. The next interrupt finds the
    // ring full: first and count stay, byte 2 of the page becomes 1, and the event is not
    // signaled.
    bus_write16(memory, page, 51 << 8 | 10);
    signal_gsp_interrupt(system, GspInterrupt::dma);
    CHECK(bus_read8(memory, page + 12 + 9) == 6);
    CHECK(std::exchange(signaled(), false));
    signal_gsp_interrupt(system, GspInterrupt::transfer);
    CHECK(bus_read32(memory, page) == (1 << 16 | 52 << 8 | 10));
    CHECK(!signaled());
}

TEST_CASE_FIXTURE(Gsp, "a title that has not looked for long still hears of the GPU's work") {
    for (u32 frame = 0; frame < 40; ++frame) {
        end_of_frame(system);
        run_until(cpu.cycles + frame_cycles);
    }
    enqueue({0});
    trigger();
    const Words interrupts = take_interrupts();
    // Two interrupts a frame would make eighty, more than the 52 slots. Those of the frames stop
    // at 32, which leaves room for the one that tells of finished work.
    CHECK(interrupts.size() == 33);
    CHECK(interrupts.back() == 6);
}

TEST_CASE_FIXTURE(Gsp, "work is reported one by one, 50 microseconds apart, to a title that could note it") {
    constexpr u64 turn = 13'405;
    // Steps from deadline to deadline, with the end excluded, and notes the cycles at which an
    // interrupt really came; other deadlines leave no entry.
    const auto reports_until = [&](u64 end) {
        std::vector<u64> times;
        for (auto next = kernel.next_deadline(); next && *next < end; next = kernel.next_deadline()) {
            run_until(*next);
            if (!take_those_that_came().empty()) times.push_back(*next);
        }
        return times;
    };
    for (u32 i = 0; i < 3; ++i) enqueue({0});
    trigger();
    CHECK(reports_until(end_of_time) == std::vector{turn, 2 * turn, 3 * turn});

    // A more urgent thread runs in the caller's place for a while.
    enqueue({0});
    trigger();
    // While this thread runs in its place, the caller could not note a report, so none may come.
    // Once the thread sleeps, the report follows within one turn of the caller's return, but not
    // at once.
    kernel.create_thread(memory, {.entry = scratch, .priority = 0});
    reschedule(system);
    CHECK(reports_until(10 * turn).empty());
    kernel.sleep(end_of_time, cpu.cycles);
    const u64 back = cpu.cycles;
    reschedule(system);
    const auto times = reports_until(end_of_time);
    REQUIRE(times.size() == 1);
    CHECK(times[0] - back > 2'681);
    CHECK(times[0] - back < turn);
}

TEST_CASE_FIXTURE(Gsp, "work at the very end of a frame is reported in the next, also after a load") {
    // Ten cycles are left in the frame, far fewer than a report takes. Interrupt 6 is therefore
    // still pending when the state is saved, and has to survive the load.
    cpu.cycles = frame_cycles - 10;
    enqueue({0});
    trigger();
    end_of_frame(system);
    CHECK(take_those_that_came() == Words{2});

    REQUIRE(load_state(system, *save_state(system, StateRegions::compressed)));
    CHECK(take_interrupts() == Words{6, 3});
}

TEST_CASE_FIXTURE(Gsp, "what the service writes to the page ends a title's exclusive access") {
    const auto ends_access = [&](auto action) {
        // Marks an exclusive access as LDREX does. If the service's write did not clear it, the
        // title's STREX would succeed and overwrite what the service had just stored.
        cpu.exclusive = page;
        action();
        return !cpu.exclusive;
    };
    CHECK(ends_access([&] { signal_gsp_interrupt(system, GspInterrupt::top_vblank); }));
    enqueue({5});
    CHECK(ends_access([&] { run_gx_command_queue(system); }));
    post_top_framebuffer(0, vram);
    CHECK(ends_access([&] { apply_framebuffer_info(system); }));
    // The entry was taken by the call before, so there is nothing new to write back and the access
    // goes on.
    CHECK_FALSE(ends_access([&] { apply_framebuffer_info(system); }));
}

TEST_CASE_FIXTURE(Gsp, "a second swap in one frame holds the queue until the first is shown") {
    post_top_framebuffer(0, vram);
    for (u32 round = 0; round < 2; ++round) {
        enqueue({0});
        trigger();
        CHECK(take_interrupts() == Words{6});
    }
    post_top_framebuffer(1, vram + 0x100);
    enqueue({0});
    trigger();
    trigger();
    // The first picture is accepted but not yet shown, so the second has to wait, and the queued
    // command with it. Triggering twice must not get round that.
    CHECK(take_interrupts().empty());
    CHECK(system.gpu.screens[0].shown_left() == 0);

    end_of_frame(system);
    // The held command runs at the frame's end, between the frame's own two interrupts.
    CHECK(take_interrupts() == Words{2, 6, 3});
    // Both pictures went to the second pair of addresses, where the later one replaced the
    // earlier; the first pair was never set.
    CHECK(std::bit_cast<std::array<u32, 7>>(system.gpu.screens[0]) ==
          std::array<u32, 7>{0, 0, vram_base + 0x100, vram_base + 0x108, 720, 0x41, 1});
    CHECK(bus_read32(memory, top_info) == 1);

    // Posts the picture that is shown already, and then another one twice.
    for (const u32 offset : {0x100, 0, 0}) {
        post_top_framebuffer(offset == 0, vram + offset);
        enqueue({0});
        trigger();
        CHECK(take_interrupts() == Words{6});
    }
}

TEST_CASE_FIXTURE(Gsp, "a title with one framebuffer is held to two pictures a frame too") {
    // Draws by a transfer into the given buffer, but posts vram each time, as a title with a
    // single framebuffer would.
    const auto draw_and_post = [&](u32 index, u32 buffer) {
        enqueue({3, vram + 0x10000, buffer, 8 << 16 | 8, 8 << 16 | 8, 0});
        trigger();
        post_top_framebuffer(index, vram);
        return take_interrupts();
    };
    post_top_framebuffer(1, vram);
    end_of_frame(system);
    take_interrupts();
    for (u32 frame = 0; frame < 2; ++frame) {
        CHECK(draw_and_post(0, vram) == Words{4});
        // This transfer goes elsewhere than the posted buffer and does not use up a picture. The
        // draws into vram before and after it are the frame's two, so the next one is held until
        // the frame ends.
        CHECK(draw_and_post(1, vram + 0x1000) == Words{4});
        CHECK(draw_and_post(0, vram) == Words{4});
        CHECK(draw_and_post(1, vram).empty());
        end_of_frame(system);
        CHECK(take_interrupts() == Words{2, 4, 3});
    }
}

TEST_CASE_FIXTURE(Gsp, "a command that queues itself again does not hang the console") {
    // As a queue header, 0x100 means index 0 with one command waiting. The command copies it over
    // the queue's own header and so is due again each time it runs. The repetition must come to an
    // end, here with the interrupt queue full at 52.
    write_words(scratch, {0x100});
    enqueue({0, scratch, queue, 4});
    trigger();
    CHECK(take_interrupts().size() == 52);
}
