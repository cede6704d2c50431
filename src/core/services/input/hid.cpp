/*
 * Turns the front end's input into ring entries in a shared block once a frame, and signals events
 * for them. hid_update_frame drives this: update_pad and update_motion build entries, and
 * push_entry advances a ring and writes its header and entry. The request handlers work on the
 * same HidState: GetIPCHandles makes the block and the events on first use, and the enable and
 * disable commands count the users that decide whether update_motion writes a sensor. Frames
 * before the block has a physical address leave the rings, the buttons and the tilt as they were.
 */
#include "core/services/input/hid.h"

#include <algorithm>
#include <bit>
#include <utility>

#include "core/ipc/answers.h"
#include "core/kernel/page_pool.h"
#include "core/services/input/motion.h"

#include "core/system.h"

namespace core {

namespace {

constexpr u32 block_size = 0x2B0;

enum HidEvent : size_t { pad_or_touch_1, pad_or_touch_2, accelerometer_ready, gyroscope_ready };
// The order matters: a HidEvent is an index into the objects made from these names, and the
// handles are replied in the same order.
constexpr const char* event_names[hid_event_count] = {"HID:PadOrTouch1", "HID:PadOrTouch2",
                                                      "HID:Accelerometer", "HID:Gyroscope", "HID:DebugPad"};

/// One ring of the block. `current` is where its newest values stand a second time.
struct Section {
    // Picks the ring's times in HidState::section_ticks.
    size_t number;
    u32 header, current, entries, entry_count;
};
// The sections adjoin, so an entry cannot grow without moving what follows: eight pad entries of
// 16 bytes from 0x028 end at 0x0A8, where touch begins.
constexpr Section pad_section = {0, 0x000, 0x01C, 0x028, 8};
// Touch has no second copy of its newest values, so its `current` of 0 is not an offset to write
// to.
constexpr Section touch_section = {1, 0x0A8, 0, 0x0C8, 8};
constexpr Section accelerometer_section = {2, 0x108, 0x120, 0x128, 8};
constexpr Section gyroscope_section = {3, 0x158, 0x170, 0x178, 32};

/// ZL and ZR belong to the infrared services.
constexpr u32 own_buttons = 0xF0000FFF;
// Right, left, up and down land in bits 28 to 31.
constexpr unsigned circle_direction_shift = 28;
/// From a reading of 41 on, the stick counts as held in a direction, so a light push moves through menus.
constexpr f32 circle_direction_part = 40.5f / stick_range;

struct TouchEntry {
    u16 x, y;
    u32 touching;
};

// The index moves before the write, so it names the newest entry. Starting from 0, the first push
// fills entry 1; in a ring of 8 the eighth push wraps to entry 0, which is when the times in the
// header move on.
template <class Entry>
void push_entry(System& system, const Section& section, u32& index, const Entry& entry) {
    const u32 block = system.hid.shared_memory_physical;
    index = (index + 1) % section.entry_count;
    write_ring_header(system.memory, block + section.header, system.hid.section_ticks[section.number], index,
                      system.cpu.cycles);
    write_record(system.memory, block + section.entries + index * u32{sizeof entry}, entry);
}

// The list of events is empty until GetIPCHandles has filled it; a signal before that does
// nothing.
void signal(System& system, HidEvent event) {
    if (event < system.hid.event_objects.size()) system.kernel.signal_event(system.hid.event_objects[event]);
}

void update_pad(System& system) {
    HidState& hid = system.hid;
    const PadInput& input = hid.input;
    const u32 directions = stick_directions(input.circle_x, input.circle_y, circle_direction_part);
    const u32 held = (input.buttons & own_buttons) | directions << circle_direction_shift;

    // The pad moves in a round hole.
    const f32 x = std::clamp(input.circle_x, -1.0f, 1.0f), y = std::clamp(input.circle_y, -1.0f, 1.0f);
    // At least 1, so that a push inside the circle is not scaled up. The corner (1, 1) has length
    // 1.414: each axis becomes 0.707 and reads 110 instead of 156.
    const f32 reach = std::max(1.0f, vector_length(x, y));
    const ButtonEntry entry = next_button_entry(hid.previous_buttons, held, x / reach, y / reach);

    push_entry(system, pad_section, hid.pad_index, entry);
    // Two writes, because the pressed and released buttons lie between these fields in the entry
    // but are left out of the copy.
    write_record(system.memory, hid.shared_memory_physical + pad_section.current, entry.held);
    write_record(system.memory, hid.shared_memory_physical + pad_section.current + 4, entry.stick);
}

void update_sensor(System& system, const Section& section, u32& index, Vector3 reading, HidEvent event) {
    const std::array entry = {round_to_i16(reading[0]), round_to_i16(reading[1]), round_to_i16(reading[2])};
    push_entry(system, section, index, entry);
    write_record(system.memory, system.hid.shared_memory_physical + section.current, entry);
    signal(system, event);
}

void update_motion(System& system) {
    HidState& hid = system.hid;
    const Quaternion now = orientation_of_tilt(hid.input.tilt_x, hid.input.tilt_y);
    // The first frame has no earlier tilt and is compared with itself. The tilt is stored even
    // while the gyroscope has no users, so that its first reading after being enabled spans one
    // frame and not the whole time since it was last used.
    const Quaternion before = std::exchange(hid.previous_tilt, now).value_or(now);
    if (hid.accelerometer_users > 0)
        update_sensor(system, accelerometer_section, hid.accelerometer_index, accelerometer_reading(now),
                      accelerometer_ready);
    if (hid.gyroscope_users > 0)
        update_sensor(system, gyroscope_section, hid.gyroscope_index, gyroscope_reading(before, now),
                      gyroscope_ready);
}

bool create_objects(System& system) {
    Kernel& kernel = system.kernel;
    const auto block = create_service_block(kernel.objects, system.memory, "HID", block_size);
    // Nothing has been stored at this point, so the next GetIPCHandles tries again.
    if (!block) return false;
    system.hid.shared_memory = block->id;
    system.hid.event_objects.clear();
    for (const char* name : event_names)
        system.hid.event_objects.push_back(kernel.create_service_event(ResetType::one_shot, name));
    return true;
}

void get_ipc_handles(System& system, CommandBuffer request) {
    if (!system.hid.shared_memory && !create_objects(system)) return reply_out_of_memory(request);
    const Handle block = system.kernel.create_handle(*system.hid.shared_memory, "HID shared memory");
    std::array<Handle, hid_event_count> events{};
    for (size_t i = 0; i < events.size(); ++i)
        events[i] = system.kernel.create_handle(system.hid.event_objects.at(i), event_names[i]);
    reply(request, {}, {}, {copied_handles(6), block, events[0], events[1], events[2], events[3], events[4]});
}

// Users are counted, not flagged: after two enables and one disable the sensor is still written.
template <u32 HidState::*users> void enable_sensor(System& system, CommandBuffer request) {
    ++(system.hid.*users);
    reply_success(request);
}

template <u32 HidState::*users> void disable_sensor(System& system, CommandBuffer request) {
    // A disable too many must not wrap the unsigned count round to a huge number, which would keep
    // the sensor on.
    if (system.hid.*users > 0) --(system.hid.*users);
    reply_success(request);
}

/// For each axis, what the sensor reads at rest and at full speed either way.
void get_gyroscope_calibration(System&, CommandBuffer request) {
    constexpr i16 most = 6700;
    // Nine readings fill 18 bytes; the tenth stays 0 and makes up the five whole words that
    // bit_cast needs.
    constexpr std::array<i16, 10> readings = {0, most, -most, 0, most, -most, 0, most, -most};
    reply_words(request, std::bit_cast<std::array<u32, 5>>(readings));
}

constexpr u32 full_volume = 0x3F;

// clang-format off
constexpr Command commands[] = {
    {0x000A, "GetIPCHandles",                      get_ipc_handles},
    {0x0011, "EnableAccelerometer",                enable_sensor<&HidState::accelerometer_users>},
    {0x0012, "DisableAccelerometer",               disable_sensor<&HidState::accelerometer_users>},
    {0x0013, "EnableGyroscopeLow",                 enable_sensor<&HidState::gyroscope_users>},
    {0x0014, "DisableGyroscopeLow",                disable_sensor<&HidState::gyroscope_users>},
    {0x0015, "GetGyroscopeLowRawToDpsCoefficient", answer<std::bit_cast<u32>(gyroscope_steps_per_degree)>},
    {0x0016, "GetGyroscopeLowCalibrateParam",      get_gyroscope_calibration},
    {0x0017, "GetSoundVolume",                     answer<full_volume>},
};
// clang-format on

} // namespace

bool hid_handle(System& system, CommandBuffer request, u32 header) {
    return run_command(commands, system, request, header);
}

void hid_update_frame(System& system) {
    HidState& hid = system.hid;
    if (hid.shared_memory_physical == 0) return;
    update_pad(system);
    // Without a touch an entry of zeros is pushed, so the ring advances at the same pace and the
    // title can see the release.
    push_entry(system, touch_section, hid.touch_index,
               hid.input.touching ? TouchEntry{hid.input.touch_x, hid.input.touch_y, 1} : TouchEntry{});
    signal(system, pad_or_touch_1);
    signal(system, pad_or_touch_2);
    update_motion(system);
}

} // namespace core
