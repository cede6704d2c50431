// The sound processor's RAM as a title's sound library and the audio frame share it. There are two regions of
// one layout: each frame reads the title's settings from the newer one and reports into the other.
#pragma once

#include <array>

#include "base/types.h"
#include "core/stereo_sample.h"

namespace memory {
struct Memory;
}

namespace core {

inline constexpr size_t dsp_voice_count = 24;
/// Samples of one audio frame.
inline constexpr size_t dsp_frame_length = 160;
/// The main bus and the two auxiliary ones.
inline constexpr size_t dsp_bus_count = 3;
/// Channels 0 and 2 of a bus carry the left signal, 1 and 3 the right one.
inline constexpr size_t dsp_bus_channels = 4;

using DspFrame = std::array<StereoSample, dsp_frame_length>;
using DspChannel = std::array<i32, dsp_frame_length>;
using DspBus = std::array<DspChannel, dsp_bus_channels>;
using DspMixes = std::array<DspBus, dsp_bus_count>;

/// The sound processor counts in 16-bit words.
constexpr u32 dsp_word_to_guest_address(u32 word_address) {
    return 0x1FF40000 + 2 * word_address;
}

/// Where the structures of region 0 begin, in the sound processor's words.
namespace dsp_word {
inline constexpr u16 output_samples = 0x8540;
inline constexpr u16 voice_statuses = 0x8680;
inline constexpr u16 mixer_config = 0x9430;
inline constexpr u16 aux_samples = 0x9492;
inline constexpr u16 voice_configs = 0x9E92;
inline constexpr u16 adpcm_coefficients = 0xA792;
inline constexpr u16 frame_counter = 0xBFFF;
} // namespace dsp_word

/// One of the two regions; its functions give guest addresses.
struct DspRegion {
    u32 number = 0;

    constexpr DspRegion other() const { return {1 - number}; }
    constexpr u32 at(u16 word_address) const {
        return dsp_word_to_guest_address(word_address + 0x10000 * number);
    }

    constexpr u32 voice_config(u32 voice) const { return at(dsp_word::voice_configs) + 192 * voice; }
    constexpr u32 voice_status(u32 voice) const { return at(dsp_word::voice_statuses) + 12 * voice; }
    constexpr u32 coefficients(u32 voice) const { return at(dsp_word::adpcm_coefficients) + 32 * voice; }
    constexpr u32 aux_samples(u32 aux) const { return at(dsp_word::aux_samples) + u32{sizeof(DspBus)} * aux; }
};

/// The region that the title finished last, by the two frame counters.
DspRegion pick_dsp_region(memory::Memory& memory);

/// Addresses, lengths and positions are stored with their high half first.
u32 read_dsp_u32(memory::Memory& memory, u32 address);
void write_dsp_u32(memory::Memory& memory, u32 address, u32 value);

/// A gain or a volume; what is not a finite number counts as 0.
f32 read_dsp_gain(memory::Memory& memory, u32 address);

} // namespace core
