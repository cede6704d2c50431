/*
 * Finds a buffer's samples in guest memory and widens them to 16-bit stereo. A read starts at the
 * reader's position and moves it on. PCM can begin at any sample, while ADPCM also carries its
 * history from one read to the next, so skipping has to decode. A part that cannot be found
 * becomes silence without stopping the rest.
 */
#include "core/services/dsp/dsp_reader.h"

#include <algorithm>

#include "base/bytes.h"
#include "memory/memory.h"

namespace core {

namespace {

/// The bytes that lie `offset` behind the buffer's first one; null unless all are in memory.
const u8* find_bytes(const SampleReader& reader, u64 offset, u64 size) {
    // Added in 64 bits, so an address past 4 GiB is refused and does not wrap to a low one.
    const u64 address = reader.buffer.data_address() + offset;
    return address <= UINT32_MAX ? reader.physical.host_pointer(static_cast<u32>(address), size) : nullptr;
}

i16 widened(i16 sample) {
    return sample;
}

i16 widened(i8 sample) {
    return static_cast<i16>(sample * 256);
}

template <class T, u32 channels> void read_pcm(const SampleReader& reader, std::span<StereoSample> samples) {
    constexpr u32 size = sizeof(T) * channels;
    // The first and the last value of a sample are its two sides; in mono they are the same one.
    const auto sample_at = [](const u8* bytes) {
        return StereoSample{widened(base::load<T>(bytes)), widened(base::load<T>(bytes + size - sizeof(T)))};
    };
    const u64 start = reader.position * size;
    // One lookup serves when the whole range is in memory; otherwise each sample is looked up by
    // itself, so that those present are still heard.
    if (const u8* bytes = find_bytes(reader, start, samples.size_bytes() / sizeof(StereoSample) * size)) {
        for (size_t i = 0; i < samples.size(); ++i) samples[i] = sample_at(bytes + i * size);
        return;
    }
    for (size_t i = 0; i < samples.size(); ++i) {
        const u8* bytes = find_bytes(reader, start + i * size, size);
        samples[i] = bytes ? sample_at(bytes) : StereoSample{};
    }
}

void read_adpcm(SampleReader& reader, std::span<StereoSample> samples) {
    for (u64 position = reader.position; !samples.empty();) {
        // Position 20 is sample 6 of the frame that begins at byte 8, so this part takes at most 8
        // samples.
        const u32 first = position % adpcm_frame_samples;
        const auto part = samples.first(std::min<size_t>(samples.size(), adpcm_frame_samples - first));
        if (const u8* frame =
                find_bytes(reader, position / adpcm_frame_samples * adpcm_frame_size, adpcm_frame_size))
            decode_adpcm(frame, first, reader.coefficients, reader.history, part);
        else
            std::ranges::fill(part, StereoSample{});
        position += part.size();
        samples = samples.subspan(part.size());
    }
}

} // namespace

void SampleReader::read(std::span<StereoSample> samples) {
    switch (buffer.format) {
    case SampleFormat::Pcm8:
        buffer.stereo ? read_pcm<i8, 2>(*this, samples) : read_pcm<i8, 1>(*this, samples);
        break;
    case SampleFormat::Pcm16:
        buffer.stereo ? read_pcm<i16, 2>(*this, samples) : read_pcm<i16, 1>(*this, samples);
        break;
    case SampleFormat::Adpcm: read_adpcm(*this, samples);
    }
    position += samples.size();
}

void SampleReader::skip(u32 count) {
    if (buffer.format == SampleFormat::Adpcm) {
        // A sample depends on all before it, but those of half a second ago no longer matter.
        constexpr u32 max_decoded = 1 << 14;
        // Of 20000 samples, 3616 are passed over and 16384 decoded.
        position += count - std::min(count, max_decoded);
        count = std::min(count, max_decoded);
        for (DspFrame unheard; count > 0;) {
            const auto part = std::span(unheard).first(std::min<size_t>(count, unheard.size()));
            read(part);
            count -= static_cast<u32>(part.size());
        }
    }
    // Here count is 0 for ADPCM, since read has moved the position already.
    position += count;
}

// The history is a copy: a caller that moves the cursor must store the reader's history back in
// the voice.
SampleReader reader_of(const DspVoice& voice, const memory::PhysicalMemory& physical) {
    // Static, because the reader keeps a reference to it.
    static constexpr QueuedBuffer nothing;
    return {physical, voice.adpcm_coefficients, voice.current ? *voice.current : nothing,
            voice.samples_played(), voice.adpcm_history};
}

} // namespace core
