// After its header a file has five parts, each behind its length as a u64: the machine state, which is always
// compressed, and the four memories.
#include "core/state/save_state.h"

#include "core/state/container.h"
#include "core/state/packed_block.h"

#include "core/system.h"

namespace core {

namespace {

void state_write_lz4(std::vector<u8>& file, std::span<const u8> bytes) {
    base::append(file, u64{0});
    const size_t start = file.size();
    append_packed_block(file, bytes);
    base::store(&file[start - sizeof(u64)], u64{file.size() - start});
}

void state_write_bytes(std::vector<u8>& file, std::span<const u8> bytes) {
    base::append(file, u64{bytes.size()});
    file.insert(file.end(), bytes.begin(), bytes.end());
}

base::Result<std::span<const u8>> state_read_bytes(base::ByteReader& reader) {
    const auto bytes = reader.take(reader.read<u64>());
    if (!reader.ok()) return state_ends_early();
    return bytes;
}

/// A region that states another size than `live_size` is not unpacked. It comes back empty, and is refused
/// for its size once all four regions were read.
base::Result<base::ZeroedArray<u8>> unpack_region(std::span<const u8> block, size_t live_size) {
    const auto size = unpacked_size(block);
    TRY(size);
    if (*size != live_size) return base::ZeroedArray<u8>();
    return unpack_block(block, live_size);
}

} // namespace

base::Result<std::vector<u8>> save_state(System& system, StateRegions regions) {
    const auto machine_state = capture_machine_state(system);
    TRY(machine_state);
    const auto memories = regions_of(system.memory.physical);

    // Room for parts that do not compress at all. What stays unused of it takes no memory.
    size_t size = machine_state->size();
    for (const auto memory : memories) size += memory.size();
    std::vector<u8> file = state_header(system, regions);
    file.reserve(size + size / 128);
    base::prefer_large_pages({file.data(), file.capacity()});

    state_write_lz4(file, *machine_state);
    for (const auto memory : memories)
        (regions == StateRegions::compressed ? state_write_lz4 : state_write_bytes)(file, memory);
    return file;
}

base::Result<void> load_state(System& system, std::span<const u8> file,
                              const std::function<void()>& last_moment) {
    base::ByteReader reader(file);
    const auto form = read_state_header(system, reader);
    TRY(form);
    const auto block = state_read_bytes(reader);
    TRY(block);
    auto state = unpack_machine_state(*block);
    TRY(state);

    const auto live = regions_of(system.memory.physical);
    std::array<base::ZeroedArray<u8>, state_region_count> unpacked;
    RegionViews regions;
    for (size_t i = 0; i < regions.size(); ++i) {
        const auto stored = state_read_bytes(reader);
        TRY(stored);
        regions[i] = *stored;
        if (*form == StateRegions::raw) continue;
        auto region = unpack_region(*stored, live[i].size());
        TRY(region);
        unpacked[i] = std::move(*region);
        regions[i] = unpacked[i].span();
    }
    return install_state(system, std::move(*state), regions, last_moment);
}

bool is_namesakes_state(const System& system, std::span<const u8> file) {
    base::ByteReader reader(file);
    if (!read_state_header(system, reader)) return false;
    const auto block = state_read_bytes(reader);
    const auto state = block ? unpack_machine_state(*block) : block.error();
    return state && state->title_code != system.title.edition.code;
}

std::string name_among_namesakes(const System& system) {
    return fmt::format("{:016X}", system.title.edition.code);
}

} // namespace core
