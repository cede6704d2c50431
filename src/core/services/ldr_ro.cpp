/*
 * Places, links and unloads a title's modules. LoadCRO copies the image from the buffer to pages
 * mapped at the wanted address, links it there, writes the result back and gives up the pages that
 * trimming freed; with no separate address it works in the buffer itself, and when pages run out
 * it tries a mirror. Unload goes the other way: unlink, write back, free. The map of copies, keyed
 * by the module's address, ties the two commands together, and translated code is told where a
 * module runs.
 */
#include "core/services/ldr_ro.h"

#include "base/log/log.h"
#include "core/kernel/page_pool.h"
#include "core/loader/library.h"

#include "core/system.h"

namespace core {

namespace {

constexpr base::Log logger{"morvek_core::services::ldr_ro"};

constexpr ResultCode load_failed{0xD9012402};

/// Where the title has an image, and where it wants the module to appear.
struct Placement {
    u32 buffer = 0;
    u32 wanted = 0;
    u32 size = 0;

    bool stays_in_buffer() const { return wanted == 0 || wanted == buffer; }
};

std::vector<u8> read_image(memory::Memory& memory, u32 address, u32 size) {
    std::vector<u8> image(size);
    memory.read_bytes(address, image);
    return image;
}

void map_copy(memory::Memory& memory, u32 address, const CroCopy& copy) {
    memory.map_physical(address, copy.physical_address, copy.mapped_length,
                        memory::permission::read_write | memory::permission::execute,
                        memory::MemoryState::Code);
}

// Copies no more than the mapped pages hold. During a load the size is still that of the whole
// image, and after shrink_copy it is what trimming left.
void write_back(memory::Memory& memory, u32 address, const CroCopy& copy) {
    memory.write_bytes(copy.buffer, read_image(memory, address, std::min(copy.size, copy.mapped_length)));
}

// The size is recorded even if no page becomes free. Trimming 0x3000 bytes to 0x1800 keeps 0x2000
// and gives back 0x1000: the whole range is unmapped, and the kept pages are mapped again.
void shrink_copy(memory::Memory& memory, u32 address, CroCopy& copy, u32 size) {
    copy.size = size;
    const u64 length = align_up(size, memory::page_size);
    if (length >= copy.mapped_length) return;
    memory.unmap(address, copy.mapped_length);
    const auto kept = static_cast<u32>(length);
    give_back_pages(memory, copy.physical_address + kept, copy.mapped_length - kept);
    copy.mapped_length = kept;
    map_copy(memory, address, copy);
}

CroCopy* find_copy(System& system, u32 address) {
    const auto found = system.ldr_ro.copies.find(address);
    return found == system.ldr_ro.copies.end() ? nullptr : &found->second;
}

// Takes the copy by value, because the callers pass the map's own entry and the last step erases
// it. Pointers from find_copy to that entry are dead afterwards.
void free_copy(System& system, u32 address, CroCopy copy) {
    system.memory.unmap(address, copy.mapped_length);
    give_back_pages(system.memory, copy.physical_address, copy.mapped_length);
    system.ldr_ro.copies.erase(address);
}

/// Tells the translated code where a module runs from now on; 0 is nowhere.
void move_recompiled_code(System& system, const CroModule& module, u32 base) {
    auto& code = system.recompiled.registry;
    if (code && mark_changed_stale(*code, module.name, base, system.memory)) tell_changed_code(system);
}

// The module is looked up before unload_cro, while the registry still has the name that
// move_recompiled_code needs.
void unlink_module(System& system, u32 address) {
    if (const CroModule* module = system.modules.find(address)) move_recompiled_code(system, *module, 0);
    unload_cro(system.modules, system.memory, address);
}

/// These two give the address at which the module is to run.
u32 place_by_mirror(memory::Memory& memory, const Placement& place) {
    if (place.stays_in_buffer()) return place.buffer;
    if (memory.mirror(place.wanted, place.buffer, place.size)) return place.wanted;
    logger.warn("ldr:ro: could not mirror 0x{:08X} at 0x{:08X}, using the buffer", place.buffer,
                place.wanted);
    return place.buffer;
}

u32 place_by_copy(System& system, const Placement& place) {
    if (place.stays_in_buffer()) return place.buffer;
    if (const CroCopy* earlier = find_copy(system, place.wanted)) {
        // The earlier module is not written back: its buffer may hold the new image by now.
        unlink_module(system, place.wanted);
        free_copy(system, place.wanted, *earlier);
    }

    memory::Memory& memory = system.memory;
    const auto pages = take_pages(memory, FcramRegion::system, place.size, PageSearch::upwards);
    if (!pages) {
        logger.warn("ldr:ro: no memory for a 0x{:X}-byte module, running it from its buffer", place.size);
        return place_by_mirror(memory, place);
    }
    // Written by physical address, as the pages are mapped for the title only afterwards.
    write_physical(memory, *pages, read_image(memory, place.buffer, place.size));
    const CroCopy copy{.buffer = place.buffer,
                       .physical_address = *pages,
                       .mapped_length = static_cast<u32>(align_up(place.size, memory::page_size)),
                       .size = place.size};
    map_copy(memory, place.wanted, copy);
    system.ldr_ro.copies[place.wanted] = copy;
    return place.wanted;
}

// Size and wanted address stand in the other order than in LoadCRO. The static module gets at most
// a mirror, not a copy, so nothing is entered into the map.
void initialize(System& system, CommandBuffer request) {
    const Placement place{.buffer = request[1], .wanted = request[3], .size = request[2]};
    const u32 address = place_by_mirror(system.memory, place);
    const auto registered = register_static_module(system.modules, system.memory, address, place.size);
    if (!registered) logger.error("ldr:ro Initialize failed: {}", error_name(registered.error()));
    reply_result(request, registered ? ResultCode{} : load_failed);
}

void refuse_load(CommandBuffer request, u32 buffer, CroError error) {
    if (error == CroError::NotACro)
        logger.error("ldr:ro: the buffer at 0x{:08X} is not a CRO", buffer);
    else
        logger.error("ldr:ro LoadCRO failed: {}", error_name(error));
    reply_result(request, load_failed);
}

void load_module(System& system, CommandBuffer request) {
    const Placement place{.buffer = request[1], .wanted = request[2], .size = request[3]};
    CroLoad load{.size = place.size,
                 .data = {request[4], request[6]},
                 .bss = {request[7], request[8]},
                 .auto_link = bits(request[9], 0, 8) != 0,
                 .trim_level = request[10]};
    logger.debug("ldr:ro LoadCRO: buffer 0x{:08X} -> 0x{:08X}, 0x{:X} bytes, data 0x{:08X}+0x{:X}, bss "
                 "0x{:08X}+0x{:X}, auto link {}",
                 place.buffer, place.wanted, place.size, load.data.address, load.data.size, load.bss.address,
                 load.bss.size, load.auto_link);

    // Has to come before linking, as load_cro works at the address this returns, which can be the
    // buffer.
    load.base = place_by_copy(system, place);
    const auto trimmed = load_cro(system.modules, system.memory, load);
    if (!trimmed) return refuse_load(request, place.buffer, trimmed.error());

    if (CroCopy* copy = find_copy(system, load.base)) {
        // The write-back comes before shrinking, so the buffer gets the full image, including what
        // is about to be cut off.
        write_back(system.memory, load.base, *copy);
        // A trimmed size of 0 stands for an uncut module, so the full size stays.
        shrink_copy(system.memory, load.base, *copy, *trimmed != 0 ? *trimmed : place.size);
    }
    // Relies on load_cro having put the new module at the end of the list.
    move_recompiled_code(system, system.modules.loaded.back(), load.base);
    reply_words(request, {*trimmed});
}

// Unlinking works on the module at its running address, so it precedes freeing the pages; the
// write-back between them carries the image to the buffer as unlinking left it. A module that runs
// from its buffer or a mirror has no copy and needs only the first step.
void unload_module(System& system, CommandBuffer request) {
    const u32 address = request[1];
    unlink_module(system, address);
    if (const CroCopy* copy = find_copy(system, address)) {
        write_back(system.memory, address, *copy);
        free_copy(system, address, *copy);
    }
    reply_success(request);
}

// clang-format off
constexpr Command commands[] = {
    {0x0001, "Initialize", initialize},
    {0x0002, "",           acknowledge},
    {0x0003, "",           acknowledge},
    {0x0004, "LoadCRO",    load_module},
    {0x0005, "Unload",     unload_module},
    {0x0006, "",           acknowledge},
    {0x0007, "",           acknowledge},
    {0x0008, "",           acknowledge},
    {0x0009, "LoadCRO",    load_module},
};
// clang-format on

} // namespace

bool ldr_ro_handle(System& system, CommandBuffer request, u32 header) {
    return run_command(commands, system, request, header);
}

} // namespace core
