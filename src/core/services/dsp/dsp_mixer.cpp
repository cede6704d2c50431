/*
 * Turns the voices' three buses into the frame that is heard. Changed settings are applied first,
 * so they count from this very frame; then the auxiliary buses that are on are exchanged with the
 * title's memory, and the buses are scaled by their volumes and summed with saturation. The frame
 * goes to the title's other region as well as to the caller. Settings live on in DspMixer, since
 * only announced changes are read.
 */
#include "core/services/dsp/dsp_mixer.h"

#include <fmt/ranges.h>

#include "base/log/log.h"
#include "base/sat.h"
#include "memory/memory.h"

namespace core {

namespace {

constexpr base::Log logger{"morvek_core::services::dsp_mixer"};

/// A field of the mixer's configuration, and the bit of its first word that announces a change.
struct Setting {
    u32 offset;
    unsigned changed_bit;
};
// With 0x01010000 as the first word, bits 16 and 24 are set, so the volumes of the main bus and of
// the first auxiliary one are read anew, from bytes 4 and 8.
constexpr Setting volume_settings[] = {{4, 16}, {8, 24}, {12, 25}};
constexpr Setting aux_settings[] = {{40, 8}, {42, 9}};
constexpr Setting output_setting = {22, 26};

void apply_mixer_config(DspMixer& mixer, memory::Memory& memory, u32 config) {
    const u32 changes = bus_read32(memory, config);
    if (changes == 0) return;
    const auto before = std::tuple(mixer.volumes, mixer.aux_enabled, mixer.output);
    const auto changed = [&](Setting setting) { return bit(changes, setting.changed_bit); };
    const auto is_on = [&](Setting setting) { return bus_read16(memory, config + setting.offset) != 0; };

    for (size_t bus = 0; bus < mixer.volumes.size(); ++bus)
        if (changed(volume_settings[bus]))
            mixer.volumes[bus] = read_dsp_gain(memory, config + volume_settings[bus].offset);
    for (size_t aux = 0; aux < mixer.aux_enabled.size(); ++aux)
        if (changed(aux_settings[aux])) mixer.aux_enabled[aux] = is_on(aux_settings[aux]);
    if (changed(output_setting)) mixer.output = is_on(output_setting) ? DspOutput::Stereo : DspOutput::Mono;

    if (before != std::tie(mixer.volumes, mixer.aux_enabled, mixer.output))
        logger.debug("dsp: mixer volumes {}, aux buses {}, {} output", mixer.volumes, mixer.aux_enabled,
                     mixer.output == DspOutput::Mono ? "Mono" : "Stereo");
    // Marks the changes as taken; otherwise the same settings would be read again each frame.
    bus_write32(memory, config, 0);
}

/// Hands the bus to the title at one address and takes its processed samples from the other.
void exchange_with_title(DspBus& bus, memory::Memory& memory, u32 fresh, u32 processed) {
    // Counts through the channels one after another, so channel 1 starts at word 160.
    u32 index = 0;
    for (DspChannel& channel : bus) {
        for (i32& sample : channel) {
            // The fresh sample must go out before the processed one overwrites it.
            write_word(memory, fresh, index, sample);
            sample = static_cast<i32>(read_word(memory, processed, index++));
        }
    }
}

i16 add_saturated(i16 sum, f32 value) {
    // Both steps saturate: 30000 and 40000 give 30000 + 32767, then 32767.
    return base::sat<i16>(sum + base::sat<i16>(value));
}

void add_bus(DspFrame& frame, const DspBus& bus, f32 volume, DspOutput output) {
    for (size_t n = 0; n < dsp_frame_length; ++n) {
        const auto channel = [&](size_t index) { return static_cast<f32>(bus[index][n]) * volume; };
        f32 left = channel(0) + channel(2), right = channel(1) + channel(3);
        // Mono is half the sum of all four channels: at volume 1, 1000 on channel 0 and 3000 on
        // channel 1 give 2000 on both sides.
        if (output == DspOutput::Mono)
            left = right = (channel(0) + channel(1) + channel(2) + channel(3)) * 0.5f;
        frame[n] = {add_saturated(frame[n].left, left), add_saturated(frame[n].right, right)};
    }
}

} // namespace

DspFrame mix_dsp_output(DspMixer& mixer, memory::Memory& memory, DspRegion region, const DspMixes& voices) {
    apply_mixer_config(mixer, memory, region.at(dsp_word::mixer_config));

    mixer.mix = voices;
    for (u32 aux = 0; aux < mixer.aux_enabled.size(); ++aux)
        if (mixer.aux_enabled[aux])
            exchange_with_title(mixer.mix[aux + 1], memory, region.other().aux_samples(aux),
                                region.aux_samples(aux));

    DspFrame frame{};
    for (size_t bus = 0; bus < dsp_bus_count; ++bus)
        if (mixer.volumes[bus] != 0) add_bus(frame, mixer.mix[bus], mixer.volumes[bus], mixer.output);

    for (u32 n = 0; n < dsp_frame_length; ++n)
        write_word(memory, region.other().at(dsp_word::output_samples), n, std::bit_cast<u32>(frame[n]));
    return frame;
}

} // namespace core
