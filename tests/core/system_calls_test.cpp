// What system calls answer and cost, above all to a title that gets them wrong.
#include <doctest/doctest.h>

#include <random>

#include <fmt/ranges.h>

#include "support/bare_console.h"
#include "support/log_capture.h"
#include "support/svc_numbers.h"

using namespace core;

namespace {

using namespace svc_number;

constexpr u32 scratch = BareConsole::scratch;
constexpr u32 invalid_handle = 0xD8E007F7;
constexpr u32 invalid_operation = 0xD8E00405;
constexpr u32 out_of_memory = 0xD86007F3;
constexpr u32 unmapped_address = 0xE0E01BF5;
constexpr u32 huge = 0xFFFFFFFF;

/// Checks that every live object has one reference for each handle, wait and kernel entry that names it, and
/// that nobody waits for what is there to take.
void check_books(const Kernel& kernel) {
    std::vector<u32> holders(kernel.objects.slots.size());
    for (const auto& [handle, id] : kernel.handles.targets) ++holders.at(id);
    for (const auto& [slot, id] : kernel.thread_objects) ++holders.at(id);
    if (kernel.process_object) ++holders.at(*kernel.process_object);
    for (const ThreadRecord& thread : kernel.threads) {
        for (const ObjectId id : thread.waiting_on) ++holders.at(id);
        if (thread.state == ThreadState::waiting)
            REQUIRE_FALSE(kernel.signaled_position(thread.waiting_on, thread.wait_all, thread.slot));
    }
    for (ObjectId id = 0; id < holders.size(); ++id) {
        REQUIRE(kernel.objects.references(id) == holders[id]);
        REQUIRE(kernel.objects.live(id) == (holders[id] > 0));
    }
    REQUIRE(kernel.valid());
}

} // namespace

TEST_CASE("wrong handles, sizes and counts get their result and change nothing") {
    BareConsole console;
    const Handle event = console.svc_value(create_event);
    const Handle block = console.svc_value(create_memory_block, {0, 0, 0x2000});
    const Handle unknown = 0x1234;
    console.write_words(scratch, {event, unknown});
    const auto regions = console.memory.regions;
    const auto pages = console.memory.physical.fcram_pages;

    const auto check = [&](u32 number, std::initializer_list<u32> arguments, u32 result) {
        INFO(fmt::format("svc 0x{:02X} ({:X})", number, fmt::join(arguments, ", ")));
        CHECK(console.svc(number, arguments) == result);
    };
    for (const Handle handle : {unknown, event, current_process_handle}) {
        for (const u32 number : {get_thread_priority, set_thread_priority, get_thread_id, release_mutex,
                                 release_semaphore, set_timer, map_memory_block, send_sync_request}) {
            check(number, {handle, handle}, invalid_handle);
        }
        for (const u32 number : {cancel_timer, clear_timer, unmap_memory_block}) check(number, {handle}, 0);
    }
    for (const u32 number : {signal_event, clear_event, arbitrate_address, wait_one, duplicate_handle}) {
        check(number, {unknown, unknown}, invalid_handle);
    }
    for (const u32 number : {signal_event, clear_event, wait_one}) check(number, {block}, 0);
    check(close_handle, {unknown}, 0);
    check(wait_many, {0, scratch, 2}, invalid_handle);
    check(wait_many, {0, scratch, huge}, invalid_handle);
    check(wait_many, {0, scratch, 0, 0}, 0x09401BFE);
    check(wait_many, {0, scratch, 0, 1}, 0);
    check(arbitrate_address, {unknown, scratch, 5}, invalid_operation);

    check(control_memory, {3, 0, 0, 0x1800, 3}, 0xE0E01BF2);
    check(control_memory, {0, 0, 0, 0x1000, 3}, invalid_operation);
    check(control_memory, {7, 0, 0, 0x1000, 3}, invalid_operation);
    check(control_memory, {3, 0, 0, 0xFFFFF000, 3}, out_of_memory);
    check(control_memory, {0x10003, 0, 0, 0xFFFFF000, 3}, out_of_memory);
    check(control_memory, {3, 0xFFFFF000, 0, 0x2000, 3}, out_of_memory);
    check(control_memory, {3, scratch, 0, 0, 3}, 0);
    check(control_memory, {3, scratch - 0x1000, 0, 0x2000, 3}, out_of_memory);
    check(control_memory, {4, 0x0E000000, 0x5000, 0x1000, 3}, unmapped_address);
    check(control_memory, {4, 0x0E000000, scratch, 0xF0000000, 3}, unmapped_address);
    check(control_memory, {6, scratch, 0, 0x1000, 1}, 0);
    check(create_memory_block, {0, 0, huge}, out_of_memory);
    check(create_memory_block, {0, 0x5000, 0x1000}, unmapped_address);
    check(create_memory_block, {0, scratch, huge}, unmapped_address);
    check(map_memory_block, {block, 0xFFFFF000, 3}, out_of_memory);
    check(0x50, {}, 0xD8C003FF);
    check(0xFFFFFF, {}, 0xD8C003FF);

    CHECK((console.memory.regions == regions));
    CHECK((console.memory.physical.fcram_pages == pages));
    CHECK(console.kernel.handles.targets.size() == 2);
    CHECK(console.kernel.current_thread()->state == ThreadState::running);
    CHECK(console.system.svc.unimplemented == std::set<u32>{0x50, 0xFFFFFF});
}

TEST_CASE("a thread is told the processor that it was made for") {
    BareConsole console;
    CHECK(console.svc(get_processor_number) == 0);
    console.svc(create_thread, {0, scratch, 0, 0, 1});
    console.svc(sleep_thread, {1000});
    reschedule(console.system);
    CHECK(console.svc(get_processor_number) == 1);
}

TEST_CASE("only its owner releases a mutex, as often as it has locked it") {
    BareConsole console;
    const Handle mutex = console.svc_value(create_mutex, {0, 1});
    console.svc(create_thread, {0, scratch});
    reschedule(console.system);
    REQUIRE(console.kernel.current == 1);
    CHECK(console.svc(release_mutex, {mutex}) == 0xD8E0041F);
    console.svc(exit_thread);
    reschedule(console.system);
    CHECK(console.svc(release_mutex, {mutex}) == 0);
    CHECK(console.svc(release_mutex, {mutex}) == 0xD8E0041F);
}

TEST_CASE("times come in the register pairs of each call, and calls cost what they should") {
    // 5.5 seconds in nanoseconds, which need both registers.
    constexpr u32 low = 0x47D35700, high = 1;
    constexpr u64 start = u64{7} << 32, ticks = 1'474'615'208;
    const auto deadline_after = [&](u32 number, std::initializer_list<u32> arguments) {
        BareConsole console;
        console.cpu.cycles = start;
        console.write_words(scratch, {console.svc_value(create_event)});
        console.svc_value(connect_to_port, {0, scratch + 4});
        console.svc(number, arguments);
        return console.kernel.next_deadline().value_or(start - 1) - start;
    };
    constexpr Handle event = 0x10000, port = 0x10001;
    constexpr u64 never = end_of_time;
    CHECK(deadline_after(sleep_thread, {low, high}) == ticks);
    CHECK(deadline_after(wait_one, {event, 0, low, high}) == ticks);
    CHECK(deadline_after(wait_many, {low, scratch, 1, 0, high}) == ticks);
    CHECK(deadline_after(arbitrate_address, {event, scratch + 4, 3, 1, low, high}) == ticks);
    CHECK(deadline_after(arbitrate_address, {event, scratch + 4, 1, 1, low, high}) == never);
    CHECK(deadline_after(wait_one, {event, 0, 0, 0x80000000}) == never);
    CHECK(deadline_after(send_sync_request, {port}) == 10'456);
    CHECK(deadline_after(sleep_thread, {1}) == 250);
    CHECK(deadline_after(sleep_thread, {huge - 1, huge}) == 250);
    CHECK(deadline_after(wait_one, {event, 0, 1}) == 250);

    BareConsole console;
    console.cpu.cycles = start;
    CHECK(console.svc(get_system_tick) == 0);
    CHECK(console.cpu.r[1] == 7);
    CHECK(console.svc(get_system_tick) == 150);

    const Handle timer = console.svc_value(create_timer);
    console.svc(set_timer, {timer, low, huge, huge, high});
    CHECK(console.kernel.resolve<Timer>(timer)->deadline == console.cpu.cycles);
    CHECK(console.kernel.resolve<Timer>(timer)->interval == ticks);

    console.svc(create_thread, {63, scratch});
    console.svc(sleep_thread);
    CHECK(console.kernel.next_deadline() == console.cpu.cycles + 20'000);
}

TEST_CASE("objects live as long as something names them; ids come back, handles never") {
    BareConsole console;
    Kernel& kernel = console.kernel;
    const Handle first = console.svc_value(create_event);
    const Handle waited_for = console.svc_value(create_event);
    const Handle last = console.svc_value(create_event);
    CHECK(first == 0x10000);
    console.svc(wait_one, {waited_for, 0, 1000});
    for (const Handle handle : {first, waited_for, last}) console.svc(close_handle, {handle});
    CHECK(console.svc_value(create_mutex) == 0x10003);
    CHECK(kernel.resolve_handle(0x10003) == 2);
    CHECK(kernel.objects.live(1));
    console.cpu.cycles = 1000;
    reschedule(console.system);
    CHECK(!kernel.objects.live(1));

    const Handle self = console.svc_value(duplicate_handle, {0, current_thread_handle});
    CHECK(console.svc_value(get_thread_priority, {0, self}) == BareConsole::main_priority);
    check_books(kernel);

    kernel.resolve<Thread>(self)->slot = 1;
    CHECK(!kernel.valid());
}

TEST_CASE("a thread's slot is used again only once nobody can ask about it; its storage at once") {
    BareConsole console;
    Kernel& kernel = console.kernel;
    const Handle first = console.svc_value(create_thread, {63, scratch + 1});
    CHECK(kernel.threads[1].context.cpsr.thumb);
    kernel.exit_thread(1);
    console.svc(create_thread, {63, scratch});
    CHECK(kernel.threads.at(2).tls_address == 0x1FF82200);

    console.svc(close_handle, {first});
    console.svc(create_thread, {63, scratch});
    CHECK(kernel.threads[1].name == "thread3");
    for (u32 more = 0; more < 6; ++more) console.svc(create_thread, {63, scratch});
    CHECK(kernel.threads.back().tls_address == 0x1FF83000);
    CHECK(console.memory.query(0x1FF83000) ==
          memory::MemoryInfo{0x1FF83000, 0x1000, 3, memory::MemoryState::Locked});
}

TEST_CASE("nothing that a title repeats or exaggerates grows without end") {
    BareConsole console;
    console.memory.write_bytes(scratch, std::vector<u8>(0x2000, 0xFF));
    const LogCapture log;
    for (u32 line = 0; line < 2000; ++line) console.svc(output_debug_string, {scratch, huge});
    CHECK(log.count("[guest]") < 1400);
    CHECK(log.has("the title has printed 16 MiB, the log ends here for it"));
    const std::string& output = console.system.svc.debug_output;
    CHECK(output.size() < 0x120000);
    CHECK(output.find('\n') == 4096 * std::string_view{"\uFFFD"}.size());

    const Handle arbiter = console.svc_value(create_address_arbiter);
    for (u32 wait = 0; wait < 5000; ++wait) {
        console.svc(arbitrate_address, {arbiter, scratch + 4 * wait, 3, 1});
        reschedule(console.system);
    }
    CHECK(console.kernel.resolve<AddressArbiter>(arbiter)->waiters.size() <= 1024);

    const Handle semaphore = console.svc_value(create_semaphore, {0, 0x7FFFFFF0, 0x7FFFFFFF});
    console.svc(release_semaphore, {0, semaphore, 0x7FFFFFFF});
    CHECK(console.svc_value(release_semaphore, {0, semaphore, 0}) == 0x7FFFFFFF);

    CHECK(console.svc(get_resource_limits, {scratch, 0, scratch + 0x8000, huge}) == 0);
    CHECK(read_word(console.memory, scratch, 126) == 24);
    CHECK(read_word(console.memory, scratch, 128) == huge);
}

TEST_CASE("a title that goes on using closed sessions is reported once for each") {
    BareConsole console;
    const LogCapture log;
    for (u32 frame = 0; frame < 5; ++frame)
        for (const Handle closed : {0x20000u, 0x20001u})
            CHECK(console.svc(send_sync_request, {closed}) == invalid_handle);
    CHECK(log.count("svcSendSyncRequest on invalid handle") == 2);
}

TEST_CASE("a title learns how much is used of each memory region, and of all") {
    BareConsole console;
    const auto used = [&](u32 region) { return console.svc_value(get_system_info, {0, 0, region}); };
    const std::array before = {used(0), used(1), used(2), used(3)};
    CHECK(before[0] == before[1] + before[2] + before[3]);
    console.svc(control_memory, {3, 0x08000000, 0, 0x5000, 3});
    console.svc(create_memory_block, {0, 0, 0x3000});
    CHECK(std::array{used(0), used(1), used(2), used(3)} ==
          std::array{before[0] + 0x8000, before[1] + 0x5000, before[2], before[3] + 0x3000});
    CHECK(used(4) == 0);
}

TEST_CASE("a service's block smaller than a page is mapped and unmapped whole, and the service hears of it") {
    BareConsole console;
    const auto block = create_service_block(console.kernel.objects, console.memory, "GSP", 0x2B0).value();
    const Handle handle = console.kernel.create_handle(block.id, "block");
    console.svc(control_memory, {3, 0x10000000, 0, 0x1000, 3});
    console.svc(map_memory_block, {handle, 0, 3});
    CHECK(console.system.gsp.shared_memory_address == 0x10001000);
    CHECK(find_region(console.memory, 0x10001000)->physical_address == block.physical_address);

    console.svc(unmap_memory_block, {handle, 0x10001000});
    CHECK(!console.memory.is_mapped(0x10001000));
    CHECK(console.memory.query(0x10001FFF).state == memory::MemoryState::Free);
}

TEST_CASE("a block over two allocations shows both, and is unmapped only where it is") {
    constexpr u32 heap = 0x08000000, view = 0x10000000;
    BareConsole console;
    for (const u32 address : {heap, heap + 0x1000}) console.svc(control_memory, {3, address, 0, 0x1000, 3});
    console.write_words(heap + 0xFFC, {1, 2});
    const Handle block = console.svc_value(create_memory_block, {0, heap, 0x2000, 3});
    console.svc(map_memory_block, {block, view, 3});
    CHECK(console.read_words(view + 0xFFC, 2) == std::vector<u32>{1, 2});

    for (const u32 address : {scratch, heap, 0u}) console.svc(unmap_memory_block, {block, address});
    CHECK(console.memory.is_mapped(scratch));
    CHECK(console.memory.is_mapped(heap));
    CHECK(!console.memory.is_mapped(view + 0x1000));
}

TEST_CASE("a memory block gives back its pages once it is closed and nobody has it mapped") {
    BareConsole console;
    constexpr u32 view = 0x10000000;
    const auto use = [&] { return console.svc_value(get_system_info, {0, 0, 3}); };
    const u32 before = use();
    const Handle block = console.svc_value(create_memory_block, {0, 0, 0x1800});
    const Handle second = console.svc_value(duplicate_handle, {0, block});
    const Handle mapped = console.svc_value(create_memory_block, {0, 0, 0x1000});
    const Handle own = console.svc_value(create_memory_block, {0, scratch, 0x1000});
    console.svc(map_memory_block, {block, view, 3});
    console.svc(map_memory_block, {mapped, view + 0x10000, 3});
    console.svc(unmap_memory_block, {block, view});
    for (const Handle handle : {block, mapped, own}) console.svc(close_handle, {handle});
    CHECK(use() == before + 0x3000);
    console.svc(close_handle, {second});
    CHECK(use() == before + 0x1000);
}

TEST_CASE("heap memory may come from pieces, and linear memory from one alone") {
    constexpr u32 heap = 0x08000000, linear = 0x10003, page = 0x1000;
    BareConsole console;
    const auto use = [&] { return console.svc_value(get_system_info, {0, 0, 1}); };
    const u32 unused = 0x4000000 - use();
    REQUIRE(console.svc(control_memory, {3, heap, 0, unused, 3}) == 0);
    for (const u32 hole : {1, 4, 5, 9}) console.svc(control_memory, {1, heap + hole * page, 0, page});

    CHECK(console.svc(control_memory, {3, heap + unused, 0, 5 * page, 3}) == out_of_memory);
    CHECK(console.svc(control_memory, {linear, 0, 0, 3 * page, 3}) == out_of_memory);
    CHECK(use() == 0x4000000 - 4 * page);
    REQUIRE(console.svc(control_memory, {3, heap + unused, 0, 3 * page, 3}) == 0);
    CHECK(console.svc(control_memory, {linear, 0, 0, page, 3}) == 0);
    CHECK(use() == 0x4000000);

    const std::vector<u8> pattern(3 * page, 7);
    console.write_bytes(heap + unused, pattern);
    CHECK(console.read_bytes(heap + unused, 3 * page) == pattern);
    CHECK(console.read_bytes(heap + unused - page, page) == std::vector<u8>(page));
}

TEST_CASE("random calls with random arguments keep the kernel's books right") {
    for (u32 seed = 0; seed < 4; ++seed) {
        CAPTURE(seed);
        BareConsole console;
        Kernel& kernel = console.kernel;
        std::mt19937 random(seed);
        const auto argument = [&]() -> u32 {
            constexpr u32 special[] = {scratch,    0x1000,     0x08000000, 0x10003,
                                       0xFFFF8000, 0xFFFF8001, huge,       0x7FFFFFFF};
            switch (random() % 8) {
            case 0: return random();
            case 1:
            case 2: return special[random() % std::size(special)];
            case 3:
            case 4: return random() % 6;
            default: return kernel.handles.next_handle - 1 - random() % 12;
            }
        };
        for (u32 step = 0; step < 20'000; ++step) {
            const u32 number = random() % 4 ? random() % 0x40 : u32{close_handle};
            if (number == exit_process) continue;
            console.write_words(scratch, {argument(), argument(), argument()});
            console.svc(number, {argument(), argument(), argument(), argument(), argument(), argument()});
            console.cpu.cycles += random() % 30'000;
            if (kernel.threads.size() > 40) kernel.exit_thread(random() % kernel.threads.size());
            reschedule(console.system);
            if (!kernel.current && step % 4 == 0) console.svc(create_thread, {argument()});
            if (step % 2000 == 0) check_books(kernel);
        }
        check_books(kernel);
    }
}
