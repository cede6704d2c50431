/*
 * Takes physical pages for the shared font, maps them read-only and registers them as a shared
 * memory object. The image is the user's dump if there is one and a generated font otherwise. The
 * caller gets the address together with the object's id.
 */
#include "core/services/apt/font_block.h"

#include "base/bytes.h"
#include "base/log/log.h"
#include "core/kernel/page_pool.h"
#include "core/services/shared_font/shared_font.h"

#include "core/system.h"

namespace core {

namespace {

constexpr base::Log logger{"morvek_core::services::apt"};

/// What the block's first word says.
constexpr u32 status_loaded = 2;

} // namespace

std::optional<MappedFont> map_shared_font(System& system) {
    const auto dump = read_font_dump(system.config.data_dir);
    if (!dump) logger.info("no shared font file found; using the generated stand-in");

    // The stand-in's pointers depend on its address, which is only known once its size is.
    auto image = dump ? *dump : shared_font_image(0);
    const auto physical = take_pages(system.memory, FcramRegion::base, image.size(), PageSearch::upwards);
    if (!physical) return std::nullopt;
    // The block sits as far into the linear region as its pages sit into FCRAM.
    const u32 address = system.kernel.linear_base + (*physical - memory::fcram_base);
    const auto size = static_cast<u32>(align_up(image.size(), memory::page_size));
    // This second image must be as long as the one built for address 0, because the pages were
    // taken for that size.
    if (!dump) image = shared_font_image(address);
    // Replaces the first word of a dump too, whatever it held.
    base::store(image.data(), status_loaded);

    const ObjectId id = system.kernel.create_service_object(
        SharedMemory{.name = "SharedFont", .address = address, .size = size, .physical_address = *physical});
    system.memory.map_physical(address, *physical, size, memory::permission::read,
                               memory::MemoryState::Shared);
    write_physical(system.memory, *physical, image);
    logger.info("mapped the shared font at 0x{:08X} ({} KiB)", address, image.size() / 1024);
    return MappedFont{address, id};
}

} // namespace core
