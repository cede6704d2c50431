/*
 * Converts a module between its file form, with offsets, and its loaded form, with addresses, by
 * adding the base or its negative to the same words. The order matters: tables are found through
 * the header, so the header is shifted first on the way in and last on the way back. Segments are
 * placed before the internal relocations, which need their final addresses. `trim_module` comes
 * after all linking, as it empties tables that linking walks.
 */
#include "core/cro/rebase.h"

#include <algorithm>

#include "core/cro/log.h"
#include "core/cro/relocate.h"
#include "memory/memory.h"

namespace core {

namespace {

/// 0 stands for "none", as an offset and as an address.
void shift_word(memory::Memory& memory, u32 address, u32 distance) {
    if (const u32 word = bus_read32(memory, address); word != 0)
        bus_write32(memory, address, word + distance);
}

// Must run once in each direction. A second shift by the base would lead out of the module.
void rebase_header(const CroImage& image, u32 distance) {
    for (const u32 offset : {fs::cro::name_at, fs::cro::code_bytes.offset_at, fs::cro::data_bytes.offset_at})
        shift_word(image.memory, image.base + offset, distance);
    for (const fs::cro::Table table : fs::cro::tables)
        shift_word(image.memory, image.base + table.offset_at, distance);
}

void rebase_table_fields(CroImage& image, fs::cro::Table table, std::initializer_list<u32> fields,
                         u32 distance) {
    for (const u32 entry : image.entries(table))
        for (const u32 field : fields) shift_word(image.memory, entry + field, distance);
}

void rebase_tables(CroImage& image, u32 distance) {
    // The first word of named entries and of import modules is the place of a name. For indexed
    // and tag imports it is an index or a tag, which does not move with the module, so only their
    // batch is shifted.
    constexpr u32 name = 0;
    rebase_table_fields(image, fs::cro::named_exports, {name}, distance);
    rebase_table_fields(image, fs::cro::import_modules,
                        {name, fs::cro::imported_indices_at, fs::cro::imported_tags_at}, distance);
    rebase_table_fields(image, fs::cro::named_imports, {name, fs::cro::import_batch_at}, distance);
    rebase_table_fields(image, fs::cro::indexed_imports, {fs::cro::import_batch_at}, distance);
    rebase_table_fields(image, fs::cro::tag_imports, {fs::cro::import_batch_at}, distance);
}

void log_layout(const CroImage& image) {
    constexpr u32 max_shown = 8;
    // Leaves early so that guest memory is not read for a message nobody sees. The header must be
    // rebased by now, but when variables are given the segments still show their offsets from the
    // file.
    if (!cro_log.enabled(base::LogLevel::debug)) return;
    const auto word = [&](u32 offset) { return cro_read_word(image, offset); };
    cro_log.debug("CRO 0x{:08X}: file size 0x{:X}, {} segments at 0x{:08X}, code 0x{:08X}+0x{:X}, data "
                  "0x{:08X}+0x{:X}",
                  image.base, word(fs::cro::file_size_at), word(fs::cro::segments.count_at()),
                  word(fs::cro::segments.offset_at), word(fs::cro::code_bytes.offset_at),
                  word(fs::cro::code_bytes.count_at()), word(fs::cro::data_bytes.offset_at),
                  word(fs::cro::data_bytes.count_at()));
    for (u32 index = 0; index < max_shown; ++index) {
        if (const auto segment = cro_segment(image, index))
            cro_log.debug("  segment {}: {} at 0x{:08X}, 0x{:X} bytes", index, kind_name(segment->kind),
                          segment->offset, segment->size);
    }
}

std::optional<u32> place_in_buffer(const CroImage& image, const CroSegment& segment, std::string_view what,
                                   CroBuffer buffer) {
    // An exact fit is accepted: 0x1000 bytes go into a buffer of 0x1000, while 0x1001 give an
    // error.
    if (segment.size <= buffer.size) return buffer.address;
    cro_log.error("CRO at 0x{:08X}: {} is 0x{:X} bytes but only 0x{:X} were provided", image.base, what,
                  segment.size, buffer.size);
    return std::nullopt;
}

/// The segment's address; nothing, with an error in the log, when it does not fit.
std::optional<u32> place_segment(const CroImage& image, u32 index, const CroSegment& segment,
                                 const CroVariables& variables) {
    // Variables live in memory that the title provides, not in the image. An empty segment needs
    // no buffer and is treated below like any other.
    if (segment.size != 0 && segment.kind == SegmentKind::Data)
        return place_in_buffer(image, segment, "data segment", variables.data);
    if (segment.size != 0 && segment.kind == SegmentKind::Bss)
        return place_in_buffer(image, segment, "BSS", variables.bss);
    // A segment may start exactly at the end of the image. Offset 0 stays 0, for "none"; with the
    // base at 0x00500000, offset 0x180 becomes 0x00500180.
    if (segment.offset <= image.size) return segment.offset == 0 ? 0 : segment.offset + image.base;
    cro_log.error(
        "CRO at 0x{:08X}: segment {} ({}) starts at 0x{:08X}, past the end of the 0x{:X}-byte module",
        image.base, index, kind_name(segment.kind), segment.offset + image.base, image.size);
    return std::nullopt;
}

/// Gives the place in the image of the data segment's initial values.
base::Result<u32, CroError> place_segments(CroImage& image, const CroVariables& variables) {
    // Stays 0 when the module has no data segment with content.
    u32 data_in_image = 0;
    u32 index = 0;
    for (const CroSegment& segment : cro_segments(image)) {
        const auto address = place_segment(image, index, segment, variables);
        if (!address) return CroError::BadSegment;
        // The offset is noted now because the write below replaces it with the buffer's address,
        // and the image's copy of the data could not be found from that.
        if (segment.size != 0 && segment.kind == SegmentKind::Data)
            data_in_image = image.base + segment.offset;
        cro_write_segment(image, index++, *address);
    }
    return data_in_image;
}

// The product is computed in 64 bits, so a large count from the header cannot wrap round to a
// small end.
u64 end_of(const CroImage& image, fs::cro::Table table) {
    return cro_read_word(image, table.offset_at) +
           u64{cro_read_word(image, table.count_at())} * table.entry_size;
}

} // namespace

bool is_rebased(const CroImage& image) {
    const u32 segments = cro_read_word(image, fs::cro::segments.offset_at);
    // Offsets in a file are smaller than the image, addresses lie within it once the base is taken
    // off. With base 0x00100000 and size 0x4000, 0x00100138 passes both tests and 0x138 fails the
    // first. A value below the base wraps to a large number and fails the second.
    return fs::cro::is_magic(cro_read_word(image, fs::cro::magic_at)) && segments > image.size &&
           segments - image.base < image.size;
}

base::Result<void, CroError> rebase_segments(CroImage& image, std::optional<CroVariables> variables) {
    // Tested before the first write, so memory that holds no module is left unchanged.
    if (!fs::cro::is_magic(cro_read_word(image, fs::cro::magic_at))) return CroError::NotACro;
    rebase_header(image, image.base);
    log_layout(image);

    if (variables) {
        const auto placed = place_segments(image, *variables);
        TRY(placed);
        // Needed by the internal relocations below, which write words of the data segment into the
        // image's copy.
        image.data_in_image = *placed;
    }
    rebase_tables(image, image.base);
    apply_internal_relocations(image);
    return {};
}

void undo_rebasing(CroImage& image) {
    // Unsigned addition wraps, so adding this subtracts the base: for 0x00100000 it is 0xFFF00000,
    // and 0x00100340 becomes 0x340.
    const u32 back = 0u - image.base;
    rebase_tables(image, back);
    u32 index = 0;
    for (const CroSegment& segment : cro_segments(image)) {
        // A BSS segment has no place in the file, so it gets 0. A 0 elsewhere means "none" and
        // must not be shifted.
        const bool is_stored = segment.kind != SegmentKind::Bss && segment.offset != 0;
        cro_write_segment(image, index++, is_stored ? segment.offset + back : 0);
    }
    rebase_header(image, back);
    cro_write_word(image, fs::cro::trimmed_size_at, 0);
}

u32 trim_module(CroImage& image, u32 level) {
    constexpr fs::cro::Table first_given_up[] = {fs::cro::static_symbols, fs::cro::import_modules,
                                                 fs::cro::named_exports};
    if (level < 1 || level > std::size(first_given_up)) return 0;
    // The position of a table's words in the header serves as the border: tables described from
    // there on are given up, those before it are kept.
    const u32 limit = first_given_up[level - 1].offset_at;

    // The code always stays, even if no table lies behind it. Starting from the base at least
    // keeps the subtraction below from going negative.
    u64 end = std::max<u64>(image.base, end_of(image, fs::cro::code_bytes));
    for (const fs::cro::Table table : fs::cro::tables) {
        if (table.offset_at < limit && cro_read_word(image, table.count_at()) != 0)
            end = std::max(end, end_of(image, table));
    }
    // With pages of 0x1000 bytes, an end 0x2340 past the base keeps 0x3000. The cap matters when
    // the image does not fill its last page.
    const auto kept =
        static_cast<u32>(std::min<u64>(align_up(end - image.base, memory::page_size), image.size));

    for (const fs::cro::Table table : fs::cro::tables) {
        if (table.offset_at < limit) continue;
        // The tables given up become empty ones at the end of what is kept, so that later walks
        // over them find no entries in memory the title may reuse.
        cro_write_word(image, table.offset_at, image.base + kept);
        cro_write_word(image, table.count_at(), 0);
    }
    cro_write_word(image, fs::cro::trimmed_size_at, kept);
    return kept;
}

} // namespace core
