/*
 * Unpacks data that is compressed from its end towards its start. `blz_decode` reads the footer,
 * checks it, and prepares an output that begins as a copy of the input; `decode_stream` then fills
 * that output from the back. Input and output are separate buffers, so writing cannot destroy
 * bytes that are still to be read.
 */
#include "fs/blz.h"

#include "base/bytes.h"

namespace fs {

namespace {

constexpr size_t footer_size = 8;
constexpr size_t shortest_run = 3;
constexpr size_t nearest_source = 3;

/// Two bytes of the stream give 18 at most. Growth far beyond that would only be zeros: then the footer is
/// damaged, or these bytes are no footer.
u64 max_growth(u64 packed_length) {
    constexpr u64 slack = 1 << 20;
    return 9 * packed_length + slack;
}

/// Decodes `packed` from `read` down to `floor` into the end of `plain`.
base::Result<void, BlzFault> decode_stream(std::span<const u8> packed, size_t read, size_t floor,
                                           std::span<u8> plain) {
    size_t write = plain.size();
    while (read > floor) {
        const u8 flags = packed[--read];
        // Flags are used from bit 7 down: a clear bit stands for one literal byte, a set bit for a
        // two-byte reference. The bounds are tested for each token because the stream may end
        // partway through a group of eight.
        for (int token = 7; token >= 0 && read > floor && write > 0; --token) {
            if (!bit(flags, token)) {
                plain[--write] = packed[--read];
                continue;
            }
            if (read < 2) return BlzFault::reference_truncated;
            read -= 2;
            const u16 reference = base::load<u16>(&packed[read]);
            // A reference of 0x1002 means length 1 + 3 = 4 and distance 2 + 3 = 5. Lengths run
            // from 3 to 18, distances from 3 to 4098.
            const size_t length = bits(reference, 12, 4) + shortest_run;
            const size_t distance = bits(reference, 0, 12) + nearest_source;
            if (write < length) return BlzFault::run_underflows_output;
            // The first byte copied comes from `write - 1 + distance`, which must lie inside the
            // output. A reference thus fails until enough bytes stand behind it.
            if (write + distance > plain.size()) return BlzFault::run_reads_past_output;
            // Byte by byte: a run may copy what it has just written.
            for (const size_t end = write - length; write > end; --write)
                plain[write - 1] = plain[write - 1 + distance];
        }
    }
    return {};
}

std::string_view reason_of(BlzFault fault) {
    switch (fault) {
    case BlzFault::shorter_than_footer: return "buffer shorter than the footer";
    case BlzFault::footer_points_outside: return "footer points outside the buffer";
    case BlzFault::reference_truncated: return "back-reference truncated";
    case BlzFault::run_underflows_output: return "run underflows the output";
    case BlzFault::run_reads_past_output: break;
    }
    return "run reads past the output";
}

} // namespace

base::Result<std::vector<u8>, BlzFault> blz_decode(std::span<const u8> packed) {
    if (packed.size() < footer_size) return BlzFault::shorter_than_footer;
    base::ByteReader footer(packed.last(footer_size));
    const u32 lengths = footer.read<u32>();
    const u32 growth = footer.read<u32>();
    const size_t packed_length = bits(lengths, 0, 24);
    const size_t trailer_length = bits(lengths, 24, 8);
    // Keeps the subtractions below from wrapping, and limits the growth before memory is allocated
    // for it.
    if (std::max(packed_length, trailer_length) > packed.size() || growth > max_growth(packed_length))
        return BlzFault::footer_points_outside;

    std::vector<u8> plain(packed.size() + growth);
    std::ranges::copy(packed, plain.begin());
    // With 1000 bytes, a packed length of 256 and a trailer of 8, reading goes from 992 down to
    // 744. The first 744 bytes are the uncompressed start, already in place from the copy.
    TRY(decode_stream(packed, packed.size() - trailer_length, packed.size() - packed_length, plain));
    return plain;
}

FsResult<std::vector<u8>> blz_decompress(std::span<const u8> packed) {
    auto plain = blz_decode(packed);
    if (!plain) return FsError{fs_error::MalformedBlz{reason_of(plain.error())}};
    return std::move(*plain);
}

} // namespace fs
