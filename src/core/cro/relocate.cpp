/*
 * Computes and writes the words that relocation records ask for. `apply_relocation` does the write
 * for internal relocations, for batches of imports and for the reset to the handler alike. A word
 * of the data segment has two places, the title's buffer and its initial value in the image, and
 * the functions differ in which of them they write. The flag in a batch's first record tells the
 * linker whether that import is resolved.
 */
#include "core/cro/relocate.h"

#include <algorithm>

#include "core/cro/log.h"
#include "fs/cro_relocation.h"
#include "memory/memory.h"

namespace core {

namespace {

using fs::cro::RelocationType;

constexpr u32 record_size = fs::cro::import_patches.entry_size;
constexpr u32 max_batch_length = 4097;

// The type comes from a byte in the module, so it can hold values outside this list.
bool is_known(RelocationType type) {
    using enum RelocationType;
    constexpr RelocationType known[] = {Nothing,   AbsoluteAddress, RelativeAddress,       ThumbBranch,
                                        ArmBranch, ModifyArmBranch, AlignedRelativeAddress};
    return std::ranges::count(known, type) != 0;
}

/// Nothing when the record's word lies in no segment.
std::optional<CroRelocation> read_relocation(const CroImage& image, u32 record) {
    const auto target = resolve_tag(image, bus_read32(image.memory, record));
    if (!target) return std::nullopt;
    return CroRelocation{
        .type = fs::cro::relocation_type(bus_read8(image.memory, record + fs::cro::relocation_type_at)),
        .addend = bus_read32(image.memory, record + fs::cro::addend_at),
        .write_address = *target,
        .target_address = *target};
}

/// For a word of the data segment: its place in the image, from which the title copies that segment later.
std::optional<u32> place_in_image(const CroImage& image, u32 record) {
    // Has a value once `rebase_segments` has placed the segments. Without it, a word is written at
    // its running address alone.
    if (!image.data_in_image) return std::nullopt;
    const u32 tag = bus_read32(image.memory, record);
    const auto segment = cro_segment(image, fs::cro::tag_segment(tag));
    if (!segment || segment->kind != SegmentKind::Data) return std::nullopt;
    // With the initial values at 0x00103000, a tag for offset 0x20 gives 0x00103020.
    return *image.data_in_image + fs::cro::tag_offset(tag);
}

void apply_record(const CroImage& image, u32 record, u32 symbol) {
    auto relocation = read_relocation(image, record);
    if (!relocation) return;
    apply_relocation(image.memory, *relocation, symbol);
    // The title copies the initial values over its buffer later, which would undo the write above
    // if the image's copy lacked the symbol. `target_address` is left alone, so relative words are
    // still computed for the place where they run.
    if (const auto place = place_in_image(image, record)) {
        relocation->write_address = *place;
        apply_relocation(image.memory, *relocation, symbol);
    }
}

} // namespace

void apply_relocation(memory::Memory& memory, const CroRelocation& relocation, u32 symbol) {
    const auto& [type, addend, write_address, target_address] = relocation;
    if (type == RelocationType::Nothing) return;
    if (!is_known(type))
        return cro_log.warn("CRO relocation type Unknown({}) is not implemented", static_cast<u32>(type));

    // An unmapped place is read as 0 here and reported below, when the write fails.
    const u32 old_word = memory.is_mapped(write_address) ? bus_read32(memory, write_address) : 0;
    // `symbol + addend` may wrap, which lets an addend act as a negative distance.
    const auto word = fs::cro::relocated_word(type, old_word, symbol + addend, target_address);
    if (!word)
        cro_log.warn("CRO relocation at 0x{:08X} cannot lead to 0x{:08X}", write_address, symbol);
    else if (!memory.invalidate_word(write_address, *word))
        cro_log.warn("CRO relocation targets unmapped 0x{:08X}", write_address);
}

void apply_internal_relocations(CroImage& image) {
    for (const u32 record : image.entries(fs::cro::internal_relocations)) {
        const auto source = cro_segment(image, bus_read8(image.memory, record + fs::cro::source_segment_at));
        auto relocation = read_relocation(image, record);
        if (!relocation || !source) continue;
        // Unlike in `apply_record`, a data word goes to the image alone, since the title has yet
        // to copy it into the buffer.
        relocation->write_address = place_in_image(image, record).value_or(relocation->write_address);
        // The source segment's address plays the symbol's part: a segment at 0x00100180 with
        // addend 0x40 leads to 0x001001C0.
        apply_relocation(image.memory, *relocation, source->offset);
    }
}

void apply_relocation_batch(CroImage& module, const CroImage& target, u32 batch, u32 symbol, bool resolved) {
    bool ended = false;
    for (u32 index = 0; index < max_batch_length && !ended; ++index) {
        // Leaves without touching the flag, so the batch keeps its former state.
        if (!module.may_walk(record_size)) return;
        const u32 record = batch + index * record_size;
        // The tag in the record is looked up among the segments of `target`, which is how a
        // module's batch can write into the executable.
        apply_record(target, record, symbol);
        // Read after the record was applied, because the marked record belongs to the batch too.
        ended = bus_read8(module.memory, record + fs::cro::ends_batch_at) != 0;
    }
    if (!ended) cro_log.warn("CRO relocation batch at 0x{:08X} has no end marker", batch);
    bus_write8(module.memory, batch + fs::cro::batch_resolved_at, resolved);
}

bool is_batch_resolved(memory::Memory& memory, u32 batch) {
    return bus_read8(memory, batch + fs::cro::batch_resolved_at) != 0;
}

u32 unresolved_handler(const CroImage& image) {
    return resolve_tag(image, cro_read_word(image, fs::cro::unresolved_handler_at)).value_or(0);
}

// Goes through the whole patch table record by record, without regard to batches, so the first
// record of a batch is cleared along with the rest. Without a handler the words are kept, but the
// imports still count as unresolved.
void reset_imports_to_unresolved(CroImage& image) {
    const u32 handler = unresolved_handler(image);
    for (const u32 record : image.entries(fs::cro::import_patches)) {
        if (handler != 0) apply_record(image, record, handler);
        bus_write8(image.memory, record + fs::cro::batch_resolved_at, 0);
    }
}

} // namespace core
