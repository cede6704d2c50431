#include "support/titles.h"

#include <stdexcept>

#include "base/bytes.h"
#include "base/files.h"
#include "support/sandbox.h"

namespace {

constexpr u64 start_of_2020_ms = 3'786'825'600'000;

std::vector<u8> contents_of(const std::filesystem::path& path) {
    auto bytes = base::read_file(path);
    if (!bytes) throw std::runtime_error("could not read " + base::path_to_text(path));
    return std::move(*bytes);
}

u32 map_zeroed(Memory& memory, u32 address, u32 size, u32 permissions, MemoryState state) {
    const u32 pages = take_pages(memory, FcramRegion::application, size, PageSearch::downwards).value();
    memory.map_physical(address, pages, size, permissions, state);
    return pages;
}

/// Gives the entry point.
u32 map_elf(Memory& memory, std::span<const u8> file) {
    struct Segment {
        u32 type, offset, address, physical_address, file_size, size, flags, alignment;
    };
    base::ByteReader elf(file);
    elf.seek(elf.at<u32>(0x1C));
    for (u32 left = elf.at<u16>(0x2C); left > 0; --left) {
        const auto segment = elf.read<Segment>();
        const u32 permissions = permission::read | (segment.flags & permission::write);
        const u32 pages = map_zeroed(memory, segment.address, segment.size, permissions, MemoryState::Code);
        write_physical(memory, pages, elf.bytes_at(segment.offset, segment.file_size));
    }
    return elf.at<u32>(0x18);
}

} // namespace

std::unique_ptr<System> boot_title(std::string_view name, BootConfig config) {
    constexpr u32 stack_size = 0x10000;
    if (!config.clock) config.clock = start_of_2020_ms;
    auto system = std::make_unique<System>(std::move(config));
    Memory& memory = system->memory;
    const u32 entry = map_elf(memory, contents_of(title_file(fmt::format("{}.elf", name))));
    map_zeroed(memory, main_stack_top - stack_size, stack_size, permission::read_write, MemoryState::Locked);
    memory.map_physical(vram_virtual_base, vram_base, vram_size, permission::read_write, MemoryState::Static);
    system->kernel.create_thread(
        memory, {.name = "main", .entry = entry, .stack_top = main_stack_top, .priority = 0x30});
    return system;
}

StepOutcome run_frames(System& system, u32 frames) {
    StepOutcome outcome = StepOutcome::running;
    while (frames-- > 0 && outcome == StepOutcome::running) outcome = run_frame(system);
    return outcome;
}

std::string printed_text(const System& system) {
    std::string text = system.svc.debug_output;
    for (size_t at = text.find("\n\n"); at != text.npos; at = text.find("\n\n", at + 1)) text.erase(at, 1);
    return text;
}

std::string expected_text(std::string_view name) {
    return std::string{base::text_of(contents_of(source_file(fmt::format("titles/{}/expected.txt", name))))};
}
