/*
 * Applies BPS and IPS patches in memory, building the result in a new vector and leaving the
 * source alone. `apply_bps` compares the checksums first, then lets `BpsDecoder` perform actions,
 * which append to the output until the body is used up. `apply_ips` parses the whole patch into
 * records, takes the output's size from where they end, and writes them over a copy of the source.
 * Both get their buffer from `reserve_output`, which bounds what a patch can ask for.
 */
#include "fs/patch.h"

#include <zlib.h>

#include "fs/region.h"

namespace fs {

namespace {

using Bytes = std::span<const u8>;

/// A few bytes of a damaged patch can ask for gigabytes of filling. No mod needs more than this on top of
/// the patch's own bytes and a second copy of the file.
constexpr u64 max_filling = 64 << 20;

FsError malformed(std::string_view reason) {
    return {fs_error::MalformedPatch{reason}};
}

FsError cut_short() {
    return malformed("the patch is cut short");
}

FsError missed_target() {
    return malformed("the BPS patch made something other than its target");
}

/// An empty buffer with room for `size` bytes.
FsResult<std::vector<u8>> reserve_output(u64 size, Bytes patch, Bytes source) {
    const FsError too_large = malformed("the patched file would be too large");
    // For a source of 1 MiB and a patch of 1 KiB the limit is 66 MiB and 1 KiB.
    if (size > 2 * source.size() + patch.size() + max_filling) return too_large;
    try {
        std::vector<u8> output;
        output.reserve(size);
        return output;
    } catch (const std::bad_alloc&) {
        return too_large;
    }
}

u32 checksum(Bytes bytes) {
    // `crc32_z` takes a `size_t`, so the length of a file beyond 4 GiB isn't cut to 32 bits.
    return crc32_z(0, bytes.data(), bytes.size());
}

// Loaded straight from the patch's last 12 bytes, so the order and widths of the fields are those
// of the format.
struct BpsFooter {
    u32 source_checksum;
    u32 target_checksum;
    u32 patch_checksum;
};

// The values are the low two bits of an action's word, so their order matters.
enum class BpsAction : u8 { source_read, target_read, source_copy, target_copy };

// The output doesn't grow past `target_size`: `append` and `copy_from_output` check before they
// add, which also keeps `target_size - output.size()` from wrapping. Both cursors last from one
// action to the next, and a copy states its start relative to where the last copy of its kind
// ended.
struct BpsDecoder {
    base::ByteReader& actions;
    Bytes source;
    u64 target_size;
    std::vector<u8>& output;
    u64 source_cursor = 0;
    u64 target_cursor = 0;

    FsResult<void> perform_next() {
        const auto word = read_bps_varint(actions);
        TRY(word);
        // The length is stored less one. A word of 14 is 3 * 4 + 2, a `source_copy` of 4 bytes.
        const u64 length = (*word >> 2) + 1;
        switch (static_cast<BpsAction>(*word & 3)) {
        // Reads the source at the output's own position, for stretches that are the same in both
        // files.
        case BpsAction::source_read: return append(base::slice(source, output.size(), length));
        case BpsAction::target_read: return copy_from_patch(length);
        case BpsAction::source_copy: return copy_from_source(length);
        case BpsAction::target_copy: break;
        }
        return copy_from_output(length);
    }

    FsResult<void> copy_from_patch(u64 length) {
        if (length > actions.remaining()) return cut_short();
        return append(actions.take(length));
    }

    FsResult<void> copy_from_source(u64 length) {
        TRY(move_cursor(source_cursor));
        TRY(append(base::slice(source, source_cursor, length)));
        // The slice fitted, so the sum stays within the source.
        source_cursor += length;
        return {};
    }

    FsResult<void> copy_from_output(u64 length) {
        TRY(move_cursor(target_cursor));
        // Nothing has been written at the cursor yet. This also keeps `filled - target_cursor`
        // above zero, without which the loop below would not end.
        if (target_cursor >= output.size()) return cut_short();
        if (length > target_size - output.size()) return missed_target();
        // A copy that runs into its own result repeats it, so each pass can copy all that is there by then.
        u64 filled = output.size();
        output.resize(filled + length);
        while (filled < output.size()) {
            // With `AB` written, the cursor at 0 and a length of 6, the passes copy 2 and then 4
            // bytes and leave `ABABABAB`. The count is at most the distance between the two
            // places, so the ranges don't overlap, as `memcpy` requires.
            const u64 count = std::min(filled - target_cursor, output.size() - filled);
            std::memcpy(&output[filled], &output[target_cursor], count);
            filled += count;
        }
        target_cursor += length;
        return {};
    }

    FsResult<void> move_cursor(u64& cursor) {
        const auto word = read_bps_varint(actions);
        TRY(word);
        // The lowest bit is the direction and the rest the distance: from 10, a word of 7 leads
        // back to 7 and a word of 6 on to 13.
        const u64 distance = *word >> 1;
        const bool backwards = (*word & 1) != 0;
        if (backwards && distance > cursor) return cut_short();
        // A saturated cursor lies past the end of both buffers, so the bounds checks in the
        // callers refuse it.
        cursor = backwards ? cursor - distance : saturating_add(cursor, distance);
        return {};
    }

    // Takes what `base::slice` gives, where nothing means that the range didn't fit.
    FsResult<void> append(std::optional<Bytes> bytes) {
        if (!bytes) return cut_short();
        if (bytes->size() > target_size - output.size()) return missed_target();
        output.insert(output.end(), bytes->begin(), bytes->end());
        return {};
    }
};

struct BpsSizes {
    u64 source = 0;
    u64 target = 0;
    u64 metadata = 0;
};

/// Leaves the reader at the first action.
FsResult<BpsSizes> read_bps_sizes(base::ByteReader& body) {
    BpsSizes sizes;
    for (u64* size : {&sizes.source, &sizes.target, &sizes.metadata}) {
        const auto number = read_bps_varint(body);
        TRY(number);
        *size = *number;
    }
    // The metadata is skipped unread.
    body.take(sizes.metadata);
    if (!body.ok()) return cut_short();
    return sizes;
}

// `data` borrows from the patch's bytes, which must outlive the record.
struct IpsRecord {
    u64 offset = 0;
    u64 size = 0;
    Bytes data; ///< Empty for a run of `fill`.
    u8 fill = 0;
};

struct IpsPatch {
    std::vector<IpsRecord> records;
    std::optional<u64> truncate_to;
};

u64 big_endian(Bytes digits) {
    u64 value = 0;
    for (const u8 digit : digits) value = value << 8 | digit;
    return value;
}

IpsRecord read_ips_record(base::ByteReader& reader, u64 offset) {
    const u16 size = reader.read_big_endian<u16>();
    // A size of zero marks a run, for which a 16-bit count and the byte to repeat follow.
    if (size != 0) return {.offset = offset, .size = size, .data = reader.take(size)};
    // Initialisers in braces are evaluated from left to right, so the count is read before the
    // fill byte.
    return {.offset = offset, .size = reader.read_big_endian<u16>(), .fill = reader.read<u8>()};
}

FsResult<IpsPatch> parse_ips(Bytes bytes) {
    base::ByteReader reader(bytes);
    const std::string_view magic = base::text_of(reader.take(5));
    const bool wide = magic == "IPS32";
    if (!wide && magic != "PATCH") return malformed("not an IPS patch");

    // The end marker stands where the next record's offset would, and is as long.
    const std::string_view end_marker = wide ? "EEOF" : "EOF";
    IpsPatch patch;
    for (;;) {
        const Bytes offset = reader.take(end_marker.size());
        if (base::text_of(offset) == end_marker) break;
        patch.records.push_back(read_ips_record(reader, big_endian(offset)));
        // A patch without an end marker stops here once its bytes run out.
        if (!reader.ok()) return cut_short();
    }
    // The 24-bit form may state a final length after the marker. Fewer than three bytes there are
    // ignored.
    if (!wide && reader.remaining() >= 3) patch.truncate_to = big_endian(reader.take(3));
    return patch;
}

} // namespace

// Seven bits a byte, lowest first, with the high bit set on the last one. Going on to another byte
// also adds that byte's weight, so a number has a single encoding: 0x80 is 0, 0xFF is 127, and
// 0x00 0x80 is 128.
FsResult<u64> read_bps_varint(base::ByteReader& reader) {
    u64 value = 0;
    for (u64 weight = 1;;) {
        const u8 byte = reader.read<u8>();
        u64 digit = 0;
        if (!reader.ok() || __builtin_mul_overflow(bits(byte, 0, 7), weight, &digit) ||
            __builtin_add_overflow(value, digit, &value))
            return cut_short();
        if (bit(byte, 7)) return value;
        if (__builtin_mul_overflow(weight, 128, &weight) || __builtin_add_overflow(value, weight, &value))
            return cut_short();
    }
}

FsResult<std::vector<u8>> apply_bps(Bytes patch, Bytes source) {
    constexpr std::string_view magic = "BPS1";
    // The length is checked first, so that magic and footer can't overlap and the subtractions
    // below can't wrap.
    if (patch.size() < magic.size() + sizeof(BpsFooter) || !has_magic(patch, 0, magic))
        return malformed("not a BPS patch");
    const auto footer = base::load<BpsFooter>(patch.last(sizeof(BpsFooter)).data());
    // The patch's checksum covers everything before itself, the other two checksums included.
    if (checksum(patch.first(patch.size() - sizeof footer.patch_checksum)) != footer.patch_checksum)
        return malformed("the BPS patch is damaged");
    // Asked after the patch is known to be intact, so a mismatch points to the source file.
    if (checksum(source) != footer.source_checksum) return FsError{fs_error::PatchWrongVersion{}};

    base::ByteReader body(patch.first(patch.size() - sizeof footer).subspan(magic.size()));
    const auto sizes = read_bps_sizes(body);
    TRY(sizes);
    if (sizes->source != source.size()) return FsError{fs_error::PatchWrongVersion{}};

    auto output = reserve_output(sizes->target, patch, source);
    TRY(output);
    BpsDecoder decoder{body, source, sizes->target, *output};
    while (body.remaining() > 0) TRY(decoder.perform_next());
    // The actions may run out before the target is full, hence the test of the size.
    if (output->size() != sizes->target || checksum(*output) != footer.target_checksum)
        return missed_target();
    return output;
}

FsResult<std::vector<u8>> apply_ips(Bytes patch, Bytes source) {
    const auto parsed = parse_ips(patch);
    TRY(parsed);
    u64 size = source.size();
    // Offsets have at most 32 bits and sizes 16, so the sum can't overflow.
    for (const IpsRecord& record : parsed->records) size = std::max(size, record.offset + record.size);

    auto output = reserve_output(size, patch, source);
    TRY(output);
    output->assign(source.begin(), source.end());
    // Zeros fill the gap between the source's end and a record that lies beyond it.
    output->resize(size);
    // Records are written in the patch's order, so a later one wins where two overlap. `size`
    // covers the furthest end, so the subspans fit.
    for (const IpsRecord& record : parsed->records) {
        const auto place = std::span(*output).subspan(record.offset, record.size);
        if (record.data.empty())
            std::fill(place.begin(), place.end(), record.fill);
        else
            std::copy(record.data.begin(), record.data.end(), place.begin());
    }
    // The stated length can shorten the file but not extend it.
    output->resize(std::min(size, parsed->truncate_to.value_or(size)));
    return output;
}

} // namespace fs
