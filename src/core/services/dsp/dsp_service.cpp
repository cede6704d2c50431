/*
 * Answers a title's commands to the sound processor and keeps their effects in DspState, which the
 * audio frame shares. A message to the audio pipe changes whether frames run, and on a start
 * leaves the list of shared structures in that pipe; one to the binary pipe is decoded as AAC at
 * once, and its reply waits there. Both then raise an interrupt, which signals the title's events,
 * and the title fetches the answer with a read of the same pipe.
 */
#include "core/services/dsp/dsp_service.h"

#include <algorithm>

#include <fmt/ranges.h>

#include "base/bytes.h"
#include "base/log/log.h"
#include "core/gpu_view.h"
#include "core/ipc/answers.h"
#include "core/services/dsp/dsp_aac.h"

#include "core/system.h"

namespace core {

namespace {

constexpr base::Log logger{"morvek_core::services::dsp"};

// One audio frame must last exactly one service period; if one of these constants changes alone,
// the build stops here.
static_assert(dsp_sample_rate == f64{cycles_per_second} * dsp_frame_length / service_period);

constexpr u32 max_pipe_write_length = 4096;
constexpr size_t max_bytes_logged = 32;

// The first byte of a message to the audio pipe is one of these, so their order matters: sleep is
// 3.
enum class StateChange : u8 { initialize, shut_down, wake_up, sleep };

/// What the audio pipe says once it is started: where the structures lie that the title shares. Our audio
/// frame uses none of those without a name here.
std::vector<u8> structure_list() {
    using namespace dsp_word;
    // Addresses in words of region 0, which convert_address turns into guest addresses: 0x8540
    // gives 0x1FF50A80. With their count in front, the 15 make 32 bytes.
    constexpr u16 addresses[] = {frame_counter, voice_configs, voice_statuses, adpcm_coefficients,
                                 mixer_config,  0x8400,        output_samples, aux_samples,
                                 0x8710,        0x8410,        0xA912,         0xAA12,
                                 0xAAD2,        0xAC52,        0xAC5C};
    std::vector<u8> bytes;
    base::append(bytes, u16{std::size(addresses)});
    for (const u16 address : addresses) base::append(bytes, address);
    return bytes;
}

void change_state(DspState& dsp, StateChange change) {
    switch (change) {
    case StateChange::initialize:
    case StateChange::wake_up:
        // Drops what the title has not read, so that the list is the first thing it finds in the
        // audio pipe.
        dsp.pipes = {};
        dsp.pipes[audio_pipe] = structure_list();
        dsp.running = true;
        logger.debug("dsp: initialized");
        break;
    case StateChange::shut_down:
        dsp.pipes = {};
        dsp.running = false;
        logger.debug("dsp: shut down");
        break;
    // Keeps the pipes, unlike a shutdown.
    case StateChange::sleep: dsp.running = false; break;
    default: logger.debug("dsp: unknown audio pipe state change {}", static_cast<u8>(change));
    }
}

void write_pipe(System& system, CommandBuffer request) {
    const u32 pipe = request[1], size = request[2];
    // The title chooses the size, so the copy is limited; the rest of a longer message is ignored.
    const auto message = read_buffer(system.memory, request[4], std::min(size, max_pipe_write_length));
    logger.debug("dsp: pipe {} got {} bytes, {:02X}", pipe, size,
                 fmt::join(std::span(message).first(std::min(message.size(), max_bytes_logged)), " "));
    // An empty message has no first byte to act on, so it is answered without an interrupt.
    if (size != 0 && pipe == audio_pipe) {
        change_state(system.dsp, StateChange{message[0]});
        raise_dsp_interrupt(system, pipe);
    } else if (size != 0 && pipe == binary_pipe) {
        const auto answer = decode_aac_frame(system, message);
        // The answer replaces what was left in the pipe, and is there before the interrupt tells
        // the title to read it.
        system.dsp.pipes[pipe].assign(answer.begin(), answer.end());
        raise_dsp_interrupt(system, pipe);
    }
    reply_success(request);
}

// Gives the oldest bytes, fewer when the pipe holds fewer, and removes them, so the next read goes
// on from there: after 2 bytes of the structure list, 30 are left.
std::vector<u8> take_from_pipe(DspState& dsp, u32 pipe, size_t most) {
    if (pipe >= dsp.pipes.size()) return {};
    auto& bytes = dsp.pipes[pipe];
    const auto end = bytes.begin() + static_cast<ptrdiff_t>(std::min(most, bytes.size()));
    std::vector<u8> taken(bytes.begin(), end);
    bytes.erase(bytes.begin(), end);
    return taken;
}

void read_pipe(System& system, CommandBuffer request) {
    const u32 pipe = request[1], size = bits(request[3], 0, 16);
    const u32 address = static_buffer(system.memory, request.tls, 0).address;
    const auto bytes = take_from_pipe(system.dsp, pipe, size);
    const auto count = static_cast<u32>(bytes.size());
    if (address != 0) write_bytes_coherent(system, address, bytes);
    logger.debug("dsp: pipe {} gave {} of {} bytes to 0x{:08X}", pipe, count, size, address);
    reply(request, {}, {count}, {static_buffer_descriptor(count, 0), address});
}

void get_pipe_size(System& system, CommandBuffer request) {
    const u32 pipe = request[1];
    reply_words(request,
                {pipe < system.dsp.pipes.size() ? static_cast<u32>(system.dsp.pipes[pipe].size()) : 0});
}

void is_stopped(System& system, CommandBuffer request) {
    reply_words(request, {!system.dsp.running});
}

void convert_address(System&, CommandBuffer request) {
    reply_words(request, {dsp_word_to_guest_address(request[1])});
}

// Runs nothing of the component; frames start later, with a message to the audio pipe.
void load_component(System& system, CommandBuffer request) {
    constexpr u32 buffer_descriptor = 0x0100000A;
    system.dsp.component_loaded = true;
    logger.info("dsp: the title uploaded a firmware component; using the HLE audio path");
    reply(request, {}, {true}, {buffer_descriptor, 0});
}

void unload_component(System& system, CommandBuffer request) {
    system.dsp.component_loaded = false;
    system.dsp.running = false;
    reply_success(request);
}

// Keeps each event once in the list, so an interrupt signals it once. One registered for the audio
// pipe and then for the binary pipe listens to any pipe from then on. A handle that does not
// resolve adds nothing.
void register_interrupt_event(System& system, CommandBuffer request) {
    auto& listeners = system.dsp.listeners;
    // Other pipe numbers count as any pipe.
    const u32 pipe = request[2] == audio_pipe || request[2] == binary_pipe ? request[2] : any_pipe;
    if (const auto event = system.kernel.resolve_handle(request[4])) {
        const auto known = std::ranges::find(listeners, *event, &DspListener::event);
        if (known == listeners.end()) {
            // The list holds its own reference, so the event outlives the title's handle.
            system.kernel.objects.retain(*event);
            listeners.push_back({*event, pipe});
        } else if (known->pipe != pipe) {
            known->pipe = any_pipe;
        }
    }
    reply_success(request);
}

void get_semaphore_event(System& system, CommandBuffer request) {
    constexpr const char* name = "DSP:semaphore";
    auto& event = system.dsp.semaphore_event;
    // Made at the first request; later ones get a handle to the same event.
    if (!event) event = system.kernel.create_service_event(ResetType::one_shot, name);
    reply_new_handle(system.kernel, request, *event, name);
    logger.debug("dsp: the semaphore event in handle 0x{:X}", request[3]);
}

void get_semaphore(System& system, CommandBuffer request) {
    reply_words(request, {system.dsp.semaphore_value});
}

void set_semaphore_mask(System& system, CommandBuffer request) {
    // This is the value that the next interrupt puts into the semaphore.
    system.dsp.semaphore_mask = request[1];
    reply_success(request);
}

// clang-format off
constexpr Command commands[] = {
    {0x0001, "IsStopped",              is_stopped},
    {0x0002, {},                       answer<1>},
    {0x0003, {},                       acknowledge},
    {0x0004, {},                       answer<1>},
    {0x0005, {},                       acknowledge},
    {0x0006, {},                       answer<0>},
    {0x0007, {},                       acknowledge},
    {0x0008, "GetSemaphore",           get_semaphore},
    {0x0009, {},                       acknowledge},
    {0x000A, {},                       acknowledge},
    {0x000B, {},                       answer<1>},
    {0x000C, "ConvertAddress",         convert_address},
    {0x000D, "WritePipe",              write_pipe},
    {0x000E, "ReadPipe",               read_pipe},
    {0x000F, "GetPipeSize",            get_pipe_size},
    {0x0010, "ReadPipe",               read_pipe},
    {0x0011, "LoadComponent",          load_component},
    {0x0012, "UnloadComponent",        unload_component},
    {0x0013, {},                       acknowledge},
    {0x0014, {},                       acknowledge},
    {0x0015, "RegisterInterruptEvent", register_interrupt_event},
    {0x0016, "GetSemaphoreEvent",      get_semaphore_event},
    {0x0017, "SetSemaphoreMask",       set_semaphore_mask},
    {0x001F, {},                       answer<0>},
    {0x0020, {},                       acknowledge},
    {0x0021, {},                       answer<0>},
};
// clang-format on

} // namespace

bool dsp_service(System& system, CommandBuffer request, u32 header) {
    return run_command(commands, system, request, header);
}

void raise_dsp_interrupt(System& system, u32 pipe) {
    DspState& dsp = system.dsp;
    // Set before the events are signalled, so a title that wakes finds the value in place.
    dsp.semaphore_value = dsp.semaphore_mask;
    if (dsp.semaphore_event) system.kernel.signal_event(*dsp.semaphore_event);
    for (const DspListener& listener : dsp.listeners)
        if (listener.pipe == pipe || listener.pipe == any_pipe) system.kernel.signal_event(listener.event);
}

} // namespace core
