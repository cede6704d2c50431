// The applet manager as one running title sees it: "APT:U", "APT:A" and "APT:S". No applet really runs. Each
// answers at once, but for the software keyboard, whose request waits here until the front end brings the
// text. A title that hands over to another program ends; the front end does the rest.
#pragma once

#include <optional>
#include <vector>

#include "core/ipc/ipc.h"
#include "core/services/apt/keyboard.h"

namespace core {

namespace applet_id {
inline constexpr u32 home_menu = 0x101;
inline constexpr u32 system_mii_selector = 0x202;
inline constexpr u32 application = 0x300;
inline constexpr u32 any_library_applet = 0x400;
inline constexpr u32 keyboard = 0x401;
inline constexpr u32 mii_selector = 0x402;
} // namespace applet_id

enum class AppletSignal : u32 {
    wake_up = 1,
    request = 2,
    response = 3,
    wake_up_by_exit = 10,
    wake_up_by_pause = 11,
    system_request = 16
};

/// A message from one applet to another.
struct AppletParameter {
    u32 sender = 0;
    u32 destination = 0;
    AppletSignal signal = AppletSignal::wake_up;
    std::vector<u8> data;
    /// The receiver gets a handle of its own to this object.
    std::optional<ObjectId> object;
};

struct MappedFont {
    u32 address = 0;
    ObjectId id = 0;
};

/// Where a title leaves its screens for an applet to show behind itself.
struct CaptureMemory {
    ObjectId id = 0;
    u32 size = 0;
};

/// What a title has prepared to run after it.
enum class Successor : u8 { none, same_title, other_program };

struct AptState {
    std::optional<ObjectId> lock;
    std::optional<ObjectId> notification_event;
    std::optional<ObjectId> parameter_event;
    /// At most one waits for the title.
    std::optional<AppletParameter> parameter;
    u32 cpu_time_limit = 0;
    bool initialized = false;
    std::optional<MappedFont> shared_font;
    /// The id of an applet that is prepared and not yet started.
    std::optional<u32> library_applet;
    std::optional<CaptureMemory> capture_memory;
    /// What the title last said about its screen capture.
    std::vector<u8> sys_menu_arg;
    std::optional<KeyboardSession> keyboard;
    /// Counts once the title has ended. A loaded state forgets it.
    Successor successor = Successor::none;
};

bool apt_handle(System& system, CommandBuffer request, u32 header);

/// Replaces the parameter that waits, and wakes the title.
void set_parameter(System& system, AppletParameter parameter);

} // namespace core
