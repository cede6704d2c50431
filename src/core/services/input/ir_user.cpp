/*
 * Answers the title's infrared commands as if a Circle Pad Pro were there. Initialising attaches
 * the title's memory block, RequireConnection connects the pad, and what is sent to it sets a
 * report period or asks for calibration. Answers and periodic reports take one path: frame_packet
 * wraps the payload, find_room looks for space, and push_receive_packet writes data, slot and
 * counters before it signals the receive event. The ring's counters live in system.ir_user and are
 * copied out to the block, while the slots are kept in the block alone.
 */
#include "core/services/input/ir_user.h"

#include <algorithm>

#include <fmt/ranges.h>

#include "base/log/log.h"
#include "core/ipc/answers.h"
#include "core/kernel/shared_block.h"
#include "core/services/input/input_ring.h"

#include "core/system.h"

namespace core {

namespace {

constexpr base::Log logger{"morvek_core::services::ir"};

constexpr ResultCode not_connected{0xC8A10C0D};
constexpr u32 circle_pad_pro_device = 1;
constexpr u32 max_request_length = 4096;
constexpr u8 status_connected = 2;

enum IrEvent : size_t { receive_event, send_event, connection_event };

ObjectId event(System& system, IrEvent which) {
    return events_on_demand(system.kernel, system.ir_user.events,
                            {"ir:USER:Receive", "ir:USER:Send", "ir:USER:ConnectionStatus"})[which];
}

/// Offsets in the title's block.
namespace field {
constexpr u32 connection_status = 0x08, trying_to_connect = 0x09, role = 0x0A, machine_id = 0x0B;
constexpr u32 connected = 0x0C, network_id = 0x0D, initialized = 0x0E, receive_info = 0x10, slots = 0x20;
} // namespace field

/// The title's block. What does not fit into it is not written, and reads as 0.
class Block {
public:
    explicit Block(System& system) : memory(system.memory) {
        const auto id = system.ir_user.shared_memory;
        if (const auto* found = id ? system.kernel.objects.get<SharedMemory>(*id) : nullptr) block = *found;
    }

    // Writes as many bytes as the value's own type has, so flags are passed as u8: an int would
    // run over the three fields behind it.
    template <class T> void write(u64 offset, const T& value) const {
        static_assert(std::has_unique_object_representations_v<T>, "padding would reach the title");
        write_block(memory, block, offset, std::bit_cast<std::array<u8, sizeof value>>(value));
    }

    template <class T> T read(u64 offset) const {
        return base::load<T>(read_block(memory, block, offset, sizeof(T)).data());
    }

private:
    memory::Memory& memory;
    /// Has no bytes while the title has given no block.
    SharedMemory block;
};

/// Where a packet lies in the data behind the slots.
struct Slot {
    u32 offset, length;
};

// With the capacity as index this gives the start of the packet data: for 10 slots of 8 bytes,
// 0x20 + 80 = 0x70.
u64 slot_offset(u64 index) {
    return field::slots + index * sizeof(Slot);
}

// The four words fill 0x10 to 0x1F, up to the first slot. The title sees these copies, so they
// must follow each change to the ring.
void write_receive_info(const Block& block, const IrReceiveBuffer& ring) {
    block.write(field::receive_info, std::array{ring.first, ring.next, ring.count, 0u});
}

// CRC-8 with polynomial 0x07, highest bit first, starting from 0. A single byte 0x01 is shifted up
// to 0x80 in seven steps, and the eighth drops that bit and leaves 0x07.
u8 crc8(std::span<const u8> bytes) {
    u8 crc = 0;
    for (const u8 byte : bytes) {
        crc ^= byte;
        for (int i = 0; i < 8; ++i) crc = static_cast<u8>(crc << 1 ^ (crc & 0x80 ? 0x07 : 0));
    }
    return crc;
}

// Mark, network id, length, payload, and a checksum over all that precedes it. A length below 64
// takes one byte; a longer one takes two, with 0x40 set in the first: 69 bytes give 0x40 0x45.
// That leaves six bits for the upper part, so a payload must stay below 0x4000 bytes.
std::vector<u8> frame_packet(u8 network_id, std::span<const u8> payload) {
    constexpr u8 start_mark = 0xA5, long_length = 0x40;
    std::vector<u8> packet = {start_mark, network_id};
    if (payload.size() >= long_length) packet.push_back(static_cast<u8>(long_length | payload.size() >> 8));
    packet.push_back(static_cast<u8>(payload.size()));
    packet.insert(packet.end(), payload.begin(), payload.end());
    packet.push_back(crc8(packet));
    return packet;
}

/// Where the next packet's data goes; nothing when the ring is full.
std::optional<u32> find_room(const Block& block, const IrReceiveBuffer& ring, u64 data_size, u64 length) {
    // Also catches a capacity of 0, so the remainders below and in push_receive_packet do not
    // divide by it.
    if (ring.count >= ring.capacity) return std::nullopt;
    if (ring.count == 0) return 0;
    const auto oldest = block.read<Slot>(slot_offset(ring.first));
    const auto newest = block.read<Slot>(slot_offset((u64{ring.next} + ring.capacity - 1) % ring.capacity));
    const u64 turn = std::max<u64>(data_size, 1), end = (u64{newest.offset} + newest.length) % turn;
    // Free bytes from the newest packet's end round to the oldest one's start: with 100 bytes,
    // oldest at 20 and end at 50, (100 + 20 - 50) % 100 = 70. A result of 0 means no room, since
    // the ring is known to hold a packet here.
    if ((turn + oldest.offset - end) % turn < length) return std::nullopt;
    return static_cast<u32>(end);
}

void push_receive_packet(System& system, std::span<const u8> payload) {
    if (!system.ir_user.receive_buffer) return;
    IrReceiveBuffer& ring = *system.ir_user.receive_buffer;
    const Block block(system);
    const auto packet = frame_packet(block.read<u8>(field::network_id), payload);
    const u64 data_size = ring.size - std::min<u64>(ring.size, ring.capacity * sizeof(Slot));

    const auto start = find_room(block, ring, data_size, packet.size());
    if (!start)
        return logger.warn("ir:USER: the receive buffer is full, a packet from the Circle Pad Pro is lost");
    // Needed for the empty ring, where find_room returns 0 without looking at the length. It also
    // keeps a data size of 0 away from the remainder below.
    if (data_size < packet.size()) return;

    // Byte by byte, because a packet may run over the end: with 120 data bytes and a start of 115,
    // a 10-byte packet puts its last five at 0 to 4.
    for (size_t i = 0; i < packet.size(); ++i)
        block.write(slot_offset(ring.capacity) + (*start + i) % data_size, packet[i]);
    block.write(slot_offset(ring.next), Slot{*start, static_cast<u32>(packet.size())});
    ring.next = (ring.next + 1) % ring.capacity;
    ++ring.count;
    write_receive_info(block, ring);
    // Signalled last, so that a title that wakes up finds the packet and the counters in place.
    system.kernel.signal_event(event(system, receive_event));
}

// The Circle Pad Pro. The first byte of a payload says what it is.

constexpr u8 report_period_request = 0x01, calibration_request = 0x02;
constexpr u8 input_report = 0x10, calibration_answer = 0x11;

// Each axis becomes 12 bits around 2048: 0 gives 2048, 1 gives 4045 and -1 gives 51. X takes the
// low 12 bits and Y the high ones, so a centred stick is 0x800800, sent as 00 08 80. With ZL held
// the status is 0xDF, with neither button 0xFF.
std::array<u8, 6> make_report(const PadInput& input) {
    const auto axis = [](f32 value) {
        return base::sat<u32>(std::round(std::clamp(value, -1.0f, 1.0f) * 1996.8f + 2048));
    };
    const u32 axes = axis(input.cstick_x) | axis(input.cstick_y) << 12;
    // A full battery, and R not held. A button's bit is clear while it is held.
    const u8 status =
        0x9F | (input.buttons & button::zl ? 0 : 0x20) | (input.buttons & button::zr ? 0 : 0x40);
    return {input_report,
            static_cast<u8>(axes),
            static_cast<u8>(axes >> 8),
            static_cast<u8>(axes >> 16),
            status,
            0};
}

void set_report_period(System& system, u8 milliseconds) {
    logger.debug("ir:USER: the Circle Pad Pro reports every {} ms", milliseconds);
    const u64 period = ms_to_ticks(milliseconds);
    // A period of 0 stops the reports; otherwise the first one comes a whole period from now.
    system.ir_user.report_period = period != 0 ? std::optional(period) : std::nullopt;
    system.ir_user.next_report = system.cpu.cycles + period;
}

void send_calibration(System& system, u16 offset, u16 size) {
    // The table is this row four times, and is read in whole rows.
    constexpr u8 row[] = {0x00, 0x00, 0x08, 0x80, 0x00, 0x00, 0x20, 0x3F,
                          0x00, 0x00, 0x20, 0x3F, 0xFF, 0xFF, 0xFF, 0x53};
    constexpr size_t row_count = 4;
    logger.debug("ir:USER: the Circle Pad Pro's calibration, 0x{:X} bytes at 0x{:X}", size, offset);
    // Counted in rows of 16 bytes: 0x20 bytes at 0x20 make 2 + 2 and pass, 0x20 at 0x30 make 3 + 2
    // and are refused.
    if (offset / sizeof row + size / sizeof row > row_count)
        return logger.warn("ir:USER: the Circle Pad Pro's calibration has nothing at 0x{:X}+0x{:X}", offset,
                           size);

    std::vector<u8> payload = {calibration_answer};
    base::append(payload, offset);
    base::append(payload, size);
    for (size_t i = 0; i < size / sizeof row; ++i)
        payload.insert(payload.end(), std::begin(row), std::end(row));
    push_receive_packet(system, payload);
}

void circle_pad_pro_request(System& system, std::span<const u8> payload) {
    if (payload.size() >= 2 && payload[0] == report_period_request) {
        set_report_period(system, payload[1]);
    } else if (payload.size() >= 6 && payload[0] == calibration_request) {
        send_calibration(system, base::load<u16>(&payload[2]), base::load<u16>(&payload[4]));
    } else {
        logger.warn("ir:USER: the Circle Pad Pro does not know the request [{:02X}]",
                    fmt::join(payload, ", "));
    }
}

// The commands.

void attach_block(System& system, std::optional<ObjectId> block, std::optional<IrReceiveBuffer> ring) {
    IrUserState& state = system.ir_user;
    // Retained before the old block is released: if the title passes the same block again, its
    // last reference must not vanish in between.
    if (block) system.kernel.objects.retain(*block);
    if (state.shared_memory) release_object(system.kernel.objects, system.memory, *state.shared_memory);
    state.shared_memory = block;
    state.receive_buffer = ring;
    state.connected = false;
    state.report_period.reset();
}

template <bool shared> void initialize(System& system, CommandBuffer request) {
    const Handle handle = request[normal_word_count(request[0]) + 2];
    const IrReceiveBuffer ring{.size = request[2], .capacity = request[3]};
    attach_block(system, system.kernel.resolve_handle(handle), shared ? std::optional(ring) : std::nullopt);
    const Block block(system);
    // Clears the 0x20 bytes ahead of the slots, so the initialized mark has to be set after it.
    block.write(0, std::array<u8, field::slots>{});
    block.write(field::initialized, u8{1});
    reply_success(request);
}

void finalize(System& system, CommandBuffer request) {
    attach_block(system, std::nullopt, std::nullopt);
    reply_success(request);
}

void clear_receive_buffer(System& system, CommandBuffer request) {
    if (auto& ring = system.ir_user.receive_buffer) {
        ring = {.size = ring->size, .capacity = ring->capacity};
        write_receive_info(Block(system), *ring);
    }
    reply_success(request);
}

void release_received_data(System& system, CommandBuffer request) {
    if (auto& ring = system.ir_user.receive_buffer) {
        // Frees no more than the ring holds. With 10 slots, first at 8 and 3 packets, a request
        // for 5 frees 3 and moves first to 1.
        const u32 released = std::min(request[1], ring->count);
        ring->count -= released;
        ring->first = static_cast<u32>((u64{ring->first} + released) % std::max(ring->capacity, 1u));
        write_receive_info(Block(system), *ring);
    }
    reply_success(request);
}

// Reports stop on each call, even when the pad was connected already, until it is asked for a
// period again. The event is signalled even when nothing changed.
void set_connected(System& system, bool connected) {
    system.ir_user.connected = connected;
    system.ir_user.report_period.reset();
    const Block block(system);
    const u8 status = connected ? status_connected : 0;
    block.write(field::connection_status, status);
    block.write(field::trying_to_connect, u8{0});
    block.write(field::role, status);
    block.write(field::connected, u8{connected});
    system.kernel.signal_event(event(system, connection_event));
}

void disconnect(System& system, CommandBuffer request) {
    logger.debug("ir:USER: command 0x{:04X}, nothing is connected", request.command);
    set_connected(system, false);
    reply_success(request);
}

void require_connection(System& system, CommandBuffer request) {
    // Without a shared ring there is nowhere to put the pad's packets, so the title is told that
    // nothing is connected.
    if (request[1] != circle_pad_pro_device || !system.ir_user.receive_buffer)
        return disconnect(system, request);
    logger.debug("ir:USER: a Circle Pad Pro is connected");
    set_connected(system, true);
    reply_success(request);
}

template <IrEvent which> void get_event(System& system, CommandBuffer request) {
    reply_new_handle(system.kernel, request, event(system, which), "ir:USER event");
}

void send_to_device(System& system, CommandBuffer request) {
    if (!system.ir_user.connected) return reply_result(request, not_connected);
    // The pad's answer is queued within this call, so the receive event can be signalled before
    // the send event. The title's length is cut to 4096 bytes ahead of the read.
    circle_pad_pro_request(system,
                           read_buffer(system.memory, request[3], std::min(request[1], max_request_length)));
    system.kernel.signal_event(event(system, send_event));
    reply_success(request);
}

// Serves the status and the role alike, as both are 2 while connected and 0 otherwise.
void get_connection_status(System& system, CommandBuffer request) {
    reply_words(request, {system.ir_user.connected ? status_connected : 0u});
}

void set_machine_id(System& system, CommandBuffer request) {
    Block(system).write(field::machine_id, static_cast<u8>(request[1]));
    reply_success(request);
}

// clang-format off
constexpr Command commands[] = {
    {0x0001, "InitializeIrNop",             initialize<false>},
    {0x0002, "FinalizeIrNop",               finalize},
    {0x0003, "ClearReceiveBuffer",          clear_receive_buffer},
    {0x0004, "ClearSendBuffer",             acknowledge},
    {0x0005, "WaitConnection",              disconnect},
    {0x0006, "RequireConnection",           require_connection},
    {0x0007, "AutoConnection",              disconnect},
    {0x0008, "AnyConnection",               disconnect},
    {0x0009, "Disconnect",                  disconnect},
    {0x000A, "GetReceiveEvent",             get_event<receive_event>},
    {0x000B, "GetSendEvent",                get_event<send_event>},
    {0x000C, "GetConnectionStatusEvent",    get_event<connection_event>},
    {0x000D, "SendIrNop",                   send_to_device},
    {0x000E, "SendIrNopLarge",              send_to_device},
    {0x0011, "GetLatestReceiveErrorResult", answer<0>},
    {0x0012, "GetLatestSendErrorResult",    answer<0>},
    {0x0013, "GetConnectionStatus",         get_connection_status},
    {0x0014, "GetTryingToConnectStatus",    answer<0>},
    {0x0015, "GetReceiveSizeFreeAndUsed",   answer_zeros<2>},
    {0x0016, "GetSendSizeFreeAndUsed",      answer_zeros<2>},
    {0x0017, "GetConnectionRole",           get_connection_status},
    {0x0018, "InitializeIrNopShared",       initialize<true>},
    {0x0019, "ReleaseReceivedData",         release_received_data},
    {0x001A, "SetOwnMachineId",             set_machine_id},
};
// clang-format on

} // namespace

bool ir_user_handle(System& system, CommandBuffer request, u32 header) {
    return run_command(commands, system, request, header);
}

void ir_user_periodic(System& system) {
    IrUserState& state = system.ir_user;
    if (state.connected && state.report_period &&
        take_turn(state.next_report, *state.report_period, system.cpu.cycles))
        push_receive_packet(system, make_report(system.hid.input));
}

} // namespace core
