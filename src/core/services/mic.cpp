/*
 * Records the microphone into the memory block that the title maps. StartSampling sets up the
 * sampling state, and mic_sample_tick then works out how many samples have fallen due, has them
 * read and encoded, appends them to the title's buffer, stores the new position in the last word
 * of the usable block and signals the event when the buffer's end is reached. Without a block the
 * writes are dropped, though time and position move on. Releasing the block ends the sampling.
 */
#include "core/services/mic.h"

#include <algorithm>
#include <cmath>

#include "base/bytes.h"
#include "base/log/log.h"
#include "base/sat.h"
#include "core/gpu_view.h"
#include "core/ipc/answers.h"
#include "core/kernel/shared_block.h"
#include "memory/gpu_addresses.h"

#include "core/system.h"

namespace core {

namespace {

constexpr base::Log logger{"morvek_core::services::mic"};

constexpr ResultCode unknown_block{0xD8E007F7};

/// Half a minute. Two ticks lie that far apart only in a forged state.
constexpr u64 max_samples_per_tick = 1 << 20;

// The values are the two bits the title sends, and they index the names below. Bit 0 alone tells
// 16 from 8 bits, which sample_size relies on.
enum class Encoding { unsigned_8, unsigned_16, signed_8, signed_16 };
constexpr const char* encoding_names[] = {"8 bits unsigned", "16 bits unsigned", "8 bits signed",
                                          "16 bits signed"};

u32 sample_size(const MicSampling& sampling) {
    return bit(sampling.encoding, 0) ? 2 : 1;
}

// Rates 0 to 3 give 8192, 16384, 24576 and 32768 cycles per sample.
u64 sample_period(const MicSampling& sampling) {
    return (bits(sampling.rate, 0, 2) + 1) * 8192;
}

f64 sample_rate(const MicSampling& sampling) {
    return cycles_per_second / static_cast<f64>(sample_period(sampling));
}

template <class Sample> void append_rounded(std::vector<u8>& bytes, f32 value) {
    base::append(bytes, base::sat<Sample>(std::round(value)));
}

std::vector<u8> record(System& system, const MicSampling& sampling, size_t count) {
    // Starts as zeros, so without a source the title records silence: 128 in 8 bits unsigned,
    // 32768 in 16.
    std::vector<f32> samples(count);
    if (system.sources.microphone) system.sources.microphone->read(sample_rate(sampling), samples);

    std::vector<u8> bytes;
    for (const f32 sample : samples) {
        const f32 level = std::clamp(sample, -1.0f, 1.0f);
        switch (static_cast<Encoding>(bits(sampling.encoding, 0, 2))) {
        case Encoding::unsigned_8: append_rounded<u8>(bytes, level * 127 + 128); break;
        case Encoding::unsigned_16: append_rounded<u16>(bytes, level * 32767 + 32768); break;
        case Encoding::signed_8: append_rounded<i8>(bytes, level * 127); break;
        case Encoding::signed_16: append_rounded<i16>(bytes, level * 32767); break;
        }
    }
    return bytes;
}

/// Null while the title has given none.
const SharedMemory* block_of(const System& system) {
    const auto id = system.mic.shared_memory;
    return id ? system.kernel.objects.get<SharedMemory>(*id) : nullptr;
}

/// As much of the block as the service may write to.
u32 usable_size(const System& system) {
    const SharedMemory* block = block_of(system);
    return block ? std::min(block->size, system.mic.shared_memory_size) : 0;
}

/// Nothing is written unless all of it fits.
void write_to_block(System& system, u64 offset, std::span<const u8> bytes) {
    const SharedMemory* block = block_of(system);
    // The sum is taken in 64 bits, so an offset near the top of the 32-bit range cannot wrap round
    // and pass.
    if (!block || offset + bytes.size() > usable_size(system)) return;
    for (const BlockRun& run : block_runs(system.memory, *block, offset, bytes.size()))
        write_back_drawn(system, memory::to_virtual_address(run.physical_address, system.kernel.linear_base),
                         run.size);
    write_block(system.memory, *block, offset, bytes);
}

void report_position(System& system, const MicSampling& sampling) {
    // Counted from the start of the block, not of the sampling buffer. With 0x1000 usable bytes
    // the word lies at 0xFFC.
    const auto word = std::bit_cast<std::array<u8, 4>>(sampling.offset + sampling.position);
    const u32 end = usable_size(system);
    if (end >= word.size()) write_to_block(system, end - word.size(), word);
}

/// Says whether the buffer's end was reached.
bool append_to_buffer(System& system, MicSampling& sampling, std::span<const u8> bytes) {
    // A size of 101 bytes ends at 100 for 16-bit samples. The position is then held to that end,
    // so that the subtraction below cannot go under zero.
    const auto end = static_cast<u32>(align_down(sampling.size, sample_size(sampling)));
    sampling.position = std::min(sampling.position, end);
    const auto append = [&](std::span<const u8> piece) {
        write_to_block(system, u64{sampling.offset} + sampling.position, piece);
        sampling.position += static_cast<u32>(piece.size());
    };

    const size_t fitting = std::min<size_t>(bytes.size(), end - sampling.position);
    append(bytes.first(fitting));
    if (sampling.position < end) return false;
    // One wrap is enough, because mic_sample_tick asks for at most one bufferful. With an end of
    // 100 and the position at 90, 20 bytes put 10 at the end and 10 at the start, leaving the
    // position at 10. Without looping the rest is dropped.
    if (sampling.looped) {
        sampling.position = 0;
        append(bytes.subspan(fitting));
    }
    return true;
}

ObjectId buffer_full_event(System& system) {
    auto& event = system.mic.buffer_full_event;
    if (!event) event = system.kernel.create_service_event(ResetType::one_shot, "MIC:BufferFull");
    return *event;
}

void end_sampling(System& system) {
    // The state is cleared before the source is updated, and the source is left alone if nothing
    // was running.
    if (std::exchange(system.mic.sampling, std::nullopt)) update_microphone_source(system);
}

void release_block(System& system) {
    end_sampling(system);
    if (const auto block = std::exchange(system.mic.shared_memory, std::nullopt))
        release_object(system.kernel.objects, system.memory, *block);
    system.mic.shared_memory_size = 0;
}

void map_block(System& system, CommandBuffer request) {
    // The old block goes first, so an unknown handle leaves the title with none.
    release_block(system);
    const auto block = system.kernel.resolve_handle(request[3]);
    if (!block) return reply_result(request, unknown_block);
    system.kernel.objects.retain(*block);
    system.mic.shared_memory = block;
    system.mic.shared_memory_size = request[1];
    reply_success(request);
}

void unmap_block(System& system, CommandBuffer request) {
    release_block(system);
    reply_success(request);
}

void set_rate(MicSampling& sampling, u32 word, u64 now) {
    sampling.rate = static_cast<u8>(bits(word, 0, 2));
    // The first sample falls due one whole period from now, also when the rate changes midway.
    sampling.next_sample = now + sample_period(sampling);
}

void start_sampling(System& system, CommandBuffer request) {
    MicSampling sampling{.encoding = static_cast<u8>(bits(request[1], 0, 2)),
                         .offset = request[3],
                         .size = request[4],
                         .looped = bits(request[5], 0, 8) != 0};
    set_rate(sampling, request[2], system.cpu.cycles);
    logger.debug("mic: sampling {} at {:.0f} Hz, {} bytes from 0x{:X}, {}", encoding_names[sampling.encoding],
                 sample_rate(sampling), sampling.size, sampling.offset,
                 sampling.looped ? "round and round" : "once through");

    system.mic.sampling = sampling;
    // Drops a signal left from an earlier run, so that the title does not wake before this buffer
    // is full.
    if (Event* event = system.kernel.objects.get<Event>(buffer_full_event(system))) event->signaled = false;
    report_position(system, sampling);
    update_microphone_source(system);
    reply_success(request);
}

void adjust_sampling(System& system, CommandBuffer request) {
    if (system.mic.sampling) set_rate(*system.mic.sampling, request[1], system.cpu.cycles);
    reply_success(request);
}

void stop_sampling(System& system, CommandBuffer request) {
    end_sampling(system);
    reply_success(request);
}

void is_sampling(System& system, CommandBuffer request) {
    reply_words(request, {system.mic.sampling.has_value()});
}

void get_event(System& system, CommandBuffer request) {
    reply_new_handle(system.kernel, request, buffer_full_event(system), "mic event");
}

// The member pointer picks the field of MicState, and the title's word is cut to its low byte.
template <auto field> void set_byte(System& system, CommandBuffer request) {
    system.mic.*field = static_cast<u8>(request[1]);
    reply_success(request);
}

template <auto field> void get(System& system, CommandBuffer request) {
    reply_words(request, {system.mic.*field});
}

void set_client_version(System& system, CommandBuffer request) {
    system.mic.client_version = request[1];
    reply_success(request);
}

// The words are copied out before the reply is written, because the two can overlap. With 3 normal
// and 2 translate words they are read from 4 and 5 and put back at 2 and 3, behind the header and
// the result.
void give_back_buffers(System&, CommandBuffer request) {
    const u32 first = 1 + normal_word_count(request[0]);
    std::vector<u32> words(translate_word_count(request[0]));
    for (u32 i = 0; i < words.size(); ++i) words[i] = request[first + i];
    request.write({ipc_header(request.command, 1, static_cast<u32>(words.size())), 0});
    for (u32 i = 0; i < words.size(); ++i) request.set(2 + i, words[i]);
}

// clang-format off
constexpr Command commands[] = {
    {0x0001, "MapBlock",         map_block},
    {0x0002, "UnmapBlock",       unmap_block},
    {0x0003, "StartSampling",    start_sampling},
    {0x0004, "AdjustSampling",   adjust_sampling},
    {0x0005, "StopSampling",     stop_sampling},
    {0x0006, "IsSampling",       is_sampling},
    {0x0007, "GetEvent",         get_event},
    {0x0008, "SetGain",          set_byte<&MicState::gain>},
    {0x0009, "GetGain",          get<&MicState::gain>},
    {0x000A, "SetPower",         set_byte<&MicState::power>},
    {0x000B, "GetPower",         get<&MicState::power>},
    {0x000C, {},                 give_back_buffers},
    {0x000D, "SetClamp",         set_byte<&MicState::clamp>},
    {0x000E, "GetClamp",         get<&MicState::clamp>},
    {0x000F, "AllowShellClosed", set_byte<&MicState::allowed_with_shell_closed>},
    {0x0010, "SetClientVersion", set_client_version},
};
// clang-format on

} // namespace

bool mic_service(System& system, CommandBuffer request, u32 header) {
    return run_command(commands, system, request, header);
}

void mic_sample_tick(System& system) {
    if (!system.mic.sampling) return;
    MicSampling& sampling = *system.mic.sampling;
    const u64 now = system.cpu.cycles, capacity = sampling.size / sample_size(sampling);
    if (now < sampling.next_sample || capacity == 0) return;

    // Samples for which the buffer has no room are lost, but their time has passed all the same.
    const u64 due = (now - sampling.next_sample) / sample_period(sampling) + 1;
    // Steps by whole periods, so no time is lost between ticks: with next 1000, period 8192 and
    // now 20000, three samples are due and the next falls at 25576.
    sampling.next_sample += due * sample_period(sampling);
    const auto bytes = record(system, sampling, std::min({due, capacity, max_samples_per_tick}));
    const bool filled = append_to_buffer(system, sampling, bytes);
    // Stored before the event is signalled, so a title that wakes up reads the new position.
    report_position(system, sampling);
    if (!filled) return;

    if (!sampling.looped) {
        logger.debug("mic: the buffer is full, sampling stops");
        // This destroys what the sampling reference points to, so it must not be used below.
        end_sampling(system);
    }
    system.kernel.signal_event(buffer_full_event(system));
}

} // namespace core
