// A sound processor with its memory, driven the way a title's sound library does it. The addresses are
// written out here, so that they check those of the code.
#pragma once

#include <vector>

#include "core/services/dsp/dsp_service.h"
#include "memory/memory.h"

struct SoundMemory {
    /// With equal frame counters region 1 is read and region 0 written.
    static constexpr u32 settings = 0x1FF70000, reports = 0x1FF50000;
    static constexpr u32 mixer_config = 0x2860, aux_samples = 0x2924, output_samples = 0x0A80;

    // The format word of a voice.
    static constexpr u16 pcm8 = 0, pcm16 = 4, adpcm = 8, stereo = 2;

    /// Running, with the main bus at full volume.
    SoundMemory();

    /// Writes values into a voice's record and announces the change.
    template <class T> void set(u32 voice, unsigned change_bit, u32 offset, std::initializer_list<T> values) {
        announce(settings + 0x3D24 + 192 * voice, change_bit, offset, std::as_bytes(std::span(values)));
    }
    template <class T> void set_mixer(unsigned change_bit, u32 offset, T value) {
        announce(settings + mixer_config, change_bit, offset, std::as_bytes(std::span(&value, 1)));
    }

    /// Copies samples into FCRAM and gives their physical address.
    template <class T> u32 upload(const std::vector<T>& samples) {
        return upload(std::as_bytes(std::span(samples)));
    }

    /// Switches a voice on, into the main bus's first two channels at full gain.
    void start(u32 voice, u16 format);
    /// Up to four between two frames.
    void queue(u32 voice, u16 id, u32 address, u32 length, bool looping = false);

    /// Runs one audio frame and gives its 160 samples.
    std::vector<core::StereoSample> frame();

    struct Status {
        bool on, changed;
        u32 position;
        u16 buffer, previous_buffer;

        bool operator==(const Status&) const = default;
    };
    Status status(u32 voice);

    memory::Memory memory;
    core::DspState dsp;

private:
    void announce(u32 record, unsigned change_bit, u32 offset, std::span<const std::byte> value);
    u32 upload(std::span<const std::byte> bytes);

    u32 next_upload = memory::fcram_base;
};
