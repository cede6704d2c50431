// The input service, "hid:USER" and "hid:SPVR". Once a frame it writes buttons, Circle Pad, touch screen and
// motion sensors into rings in a block that the title has mapped and reads by itself.
#pragma once

#include <optional>
#include <vector>

#include "core/ipc/ipc.h"
#include "core/pad_input.h"
#include "core/services/input/input_ring.h"

namespace core {

inline constexpr size_t hid_event_count = 5;

struct HidState {
    std::optional<ObjectId> shared_memory;
    /// Set by the kernel when the title maps the block; nothing is written before.
    u32 shared_memory_address = 0;
    u32 shared_memory_physical = 0;
    /// Two for pad and touch, then accelerometer, gyroscope and the debug pad.
    std::vector<ObjectId> event_objects;

    u32 previous_buttons = 0;
    /// The indices name the entries that were written last.
    u32 pad_index = 0;
    u32 touch_index = 0;
    /// A sensor is written while it has users.
    u32 accelerometer_users = 0;
    u32 gyroscope_users = 0;
    u32 accelerometer_index = 0;
    u32 gyroscope_index = 0;
    /// Pad, touch, accelerometer, gyroscope.
    std::array<RingTicks, 4> section_ticks{};
    /// The console's orientation in the last frame, as a quaternion (w, x, y, z).
    std::optional<std::array<f32, 4>> previous_tilt;

    /// What the player holds. The front end writes it before each frame.
    PadInput input;
};

bool hid_handle(System& system, CommandBuffer request, u32 header);

/// At the start of a frame: hands `hid.input` to the title.
void hid_update_frame(System& system);

} // namespace core
