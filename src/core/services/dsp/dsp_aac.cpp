/*
 * Answers the binary pipe's messages of 32 bytes that ask for AAC decoding. `decode_aac_frame`
 * looks at the codec and the command, and sends the message back with its result and, after
 * decoding, a new body. In between, `decode` copies the title's data out of FCRAM, `decode_frames`
 * goes through its ADTS frames, and the samples go to the two addresses in the request. The
 * decoder stays in `system.dsp.aac` from one message to the next, until a reset or a change of
 * format.
 */
#include "core/services/dsp/dsp_aac.h"

#include <algorithm>

#include "base/bytes.h"
#include "base/log/log.h"
#include "core/gpu_view.h"
#include "memory/gpu_addresses.h"

#include "core/system.h"

namespace core {

namespace {

constexpr base::Log logger{"morvek_core::services::dsp_aac"};

constexpr u16 aac_codec = 1, reset_command = 0, decode_command = 1;
constexpr u32 refused = 1;
// Bounds the copy that `decode` makes, since the title chooses the size.
constexpr u32 max_data_size = 0x100000;

// Cast bit by bit from and to the 32 bytes, so the fields' order and sizes are fixed.
// `DecodeRequest` and `DecodeReply` must likewise fill the 24 bytes of `body` exactly.
struct Message {
    u16 codec, command;
    u32 result;
    std::array<u32, 6> body;
};

/// The addresses are physical.
struct DecodeRequest {
    u32 data_address, size, left_address, right_address;
    u32 unused[2];
};

/// The defaults answer a request that gave no samples.
struct DecodeReply {
    u32 rate_code = 0, channel_count = 2, size = 0;
    u32 unused[2]{};
    u32 sample_count = 1024;
};

/// By a header's rate index, from 96000 Hz down to 7350 Hz. A rate without a code gets that of 48000 Hz.
constexpr u32 rate_codes[] = {0, 0, 0, 0, 1, 2, 3, 4, 5, 6, 7, 8, 0};

struct AdtsHeader {
    static constexpr size_t min_size = 7, checksum_size = 2;

    AacFormat format;
    size_t size = 0;
    /// Includes the header.
    size_t frame_size = 0;
};

/// Nothing unless the bytes begin with the sync word.
std::optional<AdtsHeader> read_adts_header(std::span<const u8> bytes) {
    // The caller must give at least `min_size` bytes, as the first six are read unchecked. The
    // sync word is twelve set bits: 0xFF and the upper half of the next byte.
    if (bytes[0] != 0xFF || bytes[1] < 0xF0) return std::nullopt;
    // Bytes 2 to 5 as one word. For 50 80 2E 7F the rate index is 4, the layout 2 and the frame
    // 371 bytes long.
    const u32 fields = base::ByteReader(bytes).big_endian_at<u32>(2);
    return AdtsHeader{.format = {.rate_index = bits(fields, 26, 4), .layout = bits(fields, 22, 3)},
                      .size = AdtsHeader::min_size + (bit(bytes[1], 0) ? 0 : AdtsHeader::checksum_size),
                      .frame_size = std::min<size_t>(bits(fields, 5, 13), bytes.size())};
}

/// Makes `decoder` one for the format. False, and no decoder, when there is none.
bool prepare_decoder(std::optional<AacDecoder>& decoder, AacFormat format) {
    // A decoder of the same format is kept, because an AAC frame's samples overlap with those of
    // the frame before.
    if (decoder && decoder->format() == format) return true;
    decoder.reset();
    if (auto made = AacDecoder::create(format))
        decoder = std::move(*made);
    else
        logger.warn("dsp: no AAC decoder for rate {} and layout {}, {}", format.rate_index, format.layout,
                    made.error());
    return decoder.has_value();
}

/// Decodes all frames up to the first whose header makes no sense. Gives the rate code of the last one before
/// it.
u32 decode_frames(std::optional<AacDecoder>& decoder, std::span<const u8> data, u32 requested_size,
                  DecodedSound& sound) {
    u32 rate_code = 0;
    // `at` cannot pass the end, since `frame_size` is limited to the bytes that are left; so the
    // subtraction does not wrap. A rest shorter than a header ends the loop.
    for (size_t at = 0; data.size() - at >= AdtsHeader::min_size;) {
        const auto header = read_adts_header(data.subspan(at));
        if (!header) logger.warn("dsp: no ADTS frame at {} of {} bytes", at, requested_size);
        // A rate index of 13 to 15 has no place in the table. A frame no longer than its header
        // would make the payload's size zero or wrap, and a length of 0 would keep the loop in
        // place.
        if (!header || header->format.rate_index >= std::size(rate_codes) ||
            header->frame_size <= header->size)
            break;
        rate_code = rate_codes[header->format.rate_index];
        if (!prepare_decoder(decoder, header->format)) break;

        const auto frame = data.subspan(at + header->size, header->frame_size - header->size);
        if (const auto decoded = decoder->decode(frame, sound); !decoded)
            logger.warn("dsp: an AAC frame did not decode, {}", decoded.error());
        // Moves on after a failed frame too, as the header has told where the next one starts.
        at += header->frame_size;
    }
    return rate_code;
}

/// Where the title sees a physical range, if all of it lies in FCRAM.
std::optional<u32> linear_address(const System& system, u32 address, u64 size) {
    // The first test keeps the subtraction from wrapping. `size` has 64 bits, so the sum does not
    // wrap either.
    if (address < memory::fcram_base ||
        address - memory::fcram_base + size > system.memory.physical.fcram.size())
        return std::nullopt;
    return memory::to_virtual_address(address, system.kernel.linear_base);
}

void write_samples(System& system, u32 physical_address, std::span<const i16> samples) {
    const std::span bytes(reinterpret_cast<const u8*>(samples.data()), samples.size_bytes());
    // Samples whose range is not wholly in FCRAM are dropped, and the reply does not show it. For
    // a mono stream `right` is empty, so there is nothing to write.
    if (const auto address = linear_address(system, physical_address, bytes.size()))
        write_bytes_coherent(system, *address, bytes);
}

DecodeReply decode(System& system, const DecodeRequest& request) {
    std::vector<u8> data(std::min(request.size, max_data_size));
    const auto address = linear_address(system, request.data_address, data.size());
    if (!address) {
        logger.warn("dsp: AAC data at 0x{:08X}, outside FCRAM", request.data_address);
        return {.size = request.size};
    }
    // Has to come before the read, which would otherwise miss bytes that are still to be written
    // back.
    write_back_drawn(system, *address, data.size());
    system.memory.read_bytes(*address, data);

    DecodedSound sound;
    const u32 rate_code = decode_frames(system.dsp.aac, data, request.size, sound);
    // No frame gave samples: the reply keeps its defaults of two channels and 1024 samples, though
    // nothing was written.
    if (sound.channel_count == 0) return {.size = request.size};
    write_samples(system, request.left_address, sound.left);
    write_samples(system, request.right_address, sound.right);
    // `size` repeats the request's number, even above the limit. `sample_count` is per channel:
    // two frames of 1024 give 2048.
    return {.rate_code = rate_code,
            .channel_count = sound.channel_count,
            .size = request.size,
            .sample_count = static_cast<u32>(sound.left.size())};
}

} // namespace

std::array<u8, 32> decode_aac_frame(System& system, std::span<const u8> request) {
    std::array<u8, 32> bytes{};
    // A shorter request is filled up with zeros, and a longer one is cut.
    std::copy_n(request.begin(), std::min(request.size(), bytes.size()), bytes.begin());
    auto message = std::bit_cast<Message>(bytes);

    // Stays 0 for a reset, for a command without a branch below, and when decoding fails. The
    // first two also return the body as it came.
    message.result = 0;
    if (message.codec != aac_codec) {
        logger.warn("dsp: the binary pipe got codec {}, not AAC decoding", message.codec);
        message.result = refused;
    } else if (message.command == reset_command) {
        system.dsp.aac.reset();
    } else if (message.command == decode_command) {
        const DecodeReply reply = decode(system, std::bit_cast<DecodeRequest>(message.body));
        message.body = std::bit_cast<decltype(message.body)>(reply);
    }
    return std::bit_cast<std::array<u8, 32>>(message);
}

} // namespace core
