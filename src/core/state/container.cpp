/*
 * Writes and checks the header at the start of a state, and carries a decoded state into the
 * console. The header's magic tells whether the memory regions are compressed or raw. Unpacking
 * turns the block into a MachineState, which install_state checks and puts in place together with
 * the regions. Until its checks have passed, nothing in the console changes.
 */
#include "core/state/container.h"

#include "base/text.h"
#include "core/state/packed_block.h"
#include "core/version.h"

#include "core/system.h"

namespace core {

namespace {

constexpr std::string_view compressed_magic = "MORVEKST", raw_magic = "MORVEKRW";

/// The player is shown the version that a file states. In a damaged file it can have any length.
constexpr size_t max_version_shown = 64;

} // namespace

std::vector<u8> state_header(const System& system, StateRegions regions) {
    const std::string_view magic = regions == StateRegions::compressed ? compressed_magic : raw_magic;
    std::vector<u8> header(magic.begin(), magic.end());
    // The length stands before the text, so that the reader knows where the version ends and the
    // id begins.
    base::append(header, static_cast<u32>(version.size()));
    header.insert(header.end(), version.begin(), version.end());
    base::append(header, system.kernel.program_id);
    return header;
}

base::Result<StateRegions> read_state_header(const System& system, base::ByteReader& reader) {
    // Both magics have eight characters, so the size of one serves for either.
    const std::string_view magic = base::text_of(reader.take(raw_magic.size()));
    if (!reader.ok()) return state_ends_early();
    if (magic != compressed_magic && magic != raw_magic) return base::fail("it is not a saved state");

    // The length comes from the file and may exceed what is left, so the reader is asked whether
    // it succeeded before the text is used.
    const std::string_view saved_version = base::text_of(reader.take(reader.read<u32>()));
    if (!reader.ok()) return state_ends_early();
    if (saved_version != version) {
        return base::fail("it was saved by Morvek {}, and this is {}",
                          base::lossy_utf8(saved_version.substr(0, max_version_shown)), version);
    }

    const u64 program_id = reader.read<u64>();
    if (!reader.ok()) return state_ends_early();
    if (program_id != system.kernel.program_id) return base::fail("it was saved from another game");
    return magic == compressed_magic ? StateRegions::compressed : StateRegions::raw;
}

base::Result<MachineState> unpack_machine_state(std::span<const u8> block) {
    const auto bytes = unpack_block(block, max_machine_state_size);
    TRY(bytes);
    return decode_machine_state(bytes->span());
}

base::Result<void> install_state(System& system, MachineState state, const RegionViews& regions,
                                 const std::function<void()>& last_moment) {
    // The copy below pairs the regions by index, so their sizes must agree before anything else.
    if (region_sizes_differ(regions, system.memory.physical)) return other_memory_size();
    TRY(check_machine_state(system, state));
    // Runs only once nothing can be refused any more, and before the first change to the console.
    last_moment();

    const auto live = regions_of(system.memory.physical);
    // Memory goes first, because restoring the machine state looks through it for recompiled code
    // that no longer matches.
    for (size_t i = 0; i < live.size(); ++i) copy_changed_pages_parallel(live[i], regions[i]);
    restore_machine_state(system, std::move(state));
    return {};
}

base::Error state_ends_early() {
    return base::fail("the state ends early");
}

} // namespace core
