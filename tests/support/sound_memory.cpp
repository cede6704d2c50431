/*
 * Plays the part of a title towards the sound processor: it writes settings into shared memory,
 * ticks the processor and reads its reports. Each write to a record also sets a change bit in the
 * record's first word. Samples are uploaded and then queued by address, `frame` lets the processor
 * act on them, and `status` shows the outcome.
 */
#include "support/sound_memory.h"

#include <bit>
#include <utility>

using namespace memory;

namespace {

std::span<const u8> plain(std::span<const std::byte> bytes) {
    return {reinterpret_cast<const u8*>(bytes.data()), bytes.size()};
}

} // namespace

SoundMemory::SoundMemory() {
    memory.map_physical(dsp_ram_base, dsp_ram_base, dsp_ram_size, permission::read_write,
                        MemoryState::Static);
    dsp.running = true;
    set_mixer(16, 4, 1.0f);
}

void SoundMemory::announce(u32 record, unsigned change_bit, u32 offset, std::span<const std::byte> value) {
    memory.write_bytes(record + offset, plain(value));
    // Or-ed in, so that earlier changes of the same frame stay announced.
    bus_write32(memory, record, bus_read32(memory, record) | 1u << change_bit);
}

u32 SoundMemory::upload(std::span<const std::byte> bytes) {
    write_physical(memory, next_upload, plain(bytes));
    return std::exchange(next_upload, next_upload + align_up(bytes.size(), 4));
}

void SoundMemory::start(u32 voice, u16 format) {
    set<u8>(voice, 16, 160, {1});
    set<f32>(voice, 25, 4, {1, 1, 0, 0});
    set<u16>(voice, 0, 180, {format});
    set<u16>(voice, 1, 180, {format});
}

void SoundMemory::queue(u32 voice, u16 id, u32 address, u32 length, bool looping) {
    const u16 mask = bus_read16(memory, settings + 0x3D24 + 192 * voice + 74);
    // The mask's low ones are the slots already filled: 0b0011 gives entry 2.
    const u32 entry = std::countr_one(mask);
    // Address and length lie with their upper half first, hence the turn by 16 bits.
    set<u32>(voice, 19, 76 + 20 * entry,
             {std::rotl(address, 16), std::rotl(length, 16), 0, u32{looping} << 24, id});
    set<u16>(voice, 19, 74, {static_cast<u16>(mask | 1 << entry)});
}

std::vector<core::StereoSample> SoundMemory::frame() {
    dsp_frame_tick(dsp, memory);
    return std::exchange(dsp.host_samples, {});
}

SoundMemory::Status SoundMemory::status(u32 voice) {
    const u32 at = reports + 0x0D00 + 12 * voice;
    return {bus_read8(memory, at) != 0, bus_read8(memory, at + 1) != 0,
            u32{bus_read16(memory, at + 4)} << 16 | bus_read16(memory, at + 6), bus_read16(memory, at + 8),
            bus_read16(memory, at + 10)};
}
