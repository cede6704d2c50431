// The application layer's way into the front end: one object, owned by `App` and called on the main thread
// around every frame. As it stands it changes nothing, which is solo play; other ways to play override it.
#pragma once

#include <optional>
#include <span>
#include <string>
#include <vector>

#include "core/pad_input.h"
#include "core/state/raw_parts.h"
#include "core/stereo_sample.h"

namespace memory {
struct Memory;
}

namespace frontend {

/// RGBA8, rows from the top.
struct Picture {
    std::vector<u8> rgba;
    u32 width = 0, height = 0;
};

/// A `Picture` whose pixels are borrowed for one call.
struct PictureView {
    std::span<const u8> rgba;
    u32 width = 0, height = 0;
};

/// On the bottom screen; `x` and `y` only mean something while `valid`.
struct TouchPoint {
    u16 x = 0, y = 0;
    bool valid = false;
};

/// A point to mark on the bottom screen. A style other than 0 shows it pressed.
struct HookMark {
    u16 x = 0, y = 0;
    u8 style = 0;
};

/// A mark with a text beside it.
struct HookPointer {
    u16 x = 0, y = 0;
    u8 style = 0;
    std::string label;
};

/// What the hooks want drawn over the screens. Each report replaces the one before, also by what it leaves
/// out; only a notification stays until it has had its time.
struct HookFrameReport {
    std::vector<HookMark> marks;
    std::optional<std::string> corner_text;
    std::optional<std::string> notification;
    std::optional<std::string> banner_text;
    std::optional<HookPointer> pointer;
};

/// A frame that comes from the hooks instead of the console. A screen that is left out keeps its picture.
struct HookFrame {
    std::optional<Picture> top, bottom;
    HookFrameReport report;
};

class AppHooks {
public:
    virtual ~AppHooks() = default;

    // Around an emulated frame; only for the title that the hooks were made for.

    /// The input that the console gets instead of the player's.
    virtual core::PadInput filter_input(memory::Memory&, const core::PadInput& input) { return input; }
    virtual HookFrameReport after_frame(memory::Memory&) { return {}; }
    /// If this is true, `take_screens` is called.
    virtual bool wants_screens() { return false; }
    virtual void take_screens(PictureView /*top*/, PictureView /*bottom*/) {}

    // Instead of an emulated frame.

    virtual std::optional<HookFrame> drive_frame(const core::PadInput&) { return std::nullopt; }
    /// The sound of a frame from `drive_frame`; asked only while there is a sound output.
    virtual std::optional<std::vector<core::StereoSample>> take_audio() { return std::nullopt; }
    /// A report holds the console still for this frame.
    virtual std::optional<HookFrameReport> overlay(const core::PadInput&) { return std::nullopt; }

    // Machine states, to and from a peer.

    /// Whether a state is wanted. Asking uses the request up.
    virtual bool should_capture_state() { return false; }
    /// Buffers for the capture to fill.
    virtual std::optional<core::RegionBuffers> capture_request() { return std::nullopt; }
    /// True when the state was taken out of `slot`; otherwise it comes again, as a file, to
    /// `send_state_bytes`.
    virtual bool offer_raw_state(std::optional<core::RawPartsState>& /*slot*/) { return false; }
    /// Empty when the state could not be saved.
    virtual void send_state_bytes(std::vector<u8>) {}
    /// A state that came from the peer, for the front end to load.
    virtual std::optional<core::RawPartsState> take_raw_state() { return std::nullopt; }
    virtual std::optional<std::vector<u8>> take_state_bytes() { return std::nullopt; }
    virtual void state_load_failed() {}
    /// True keeps the player from loading a slot.
    virtual bool blocks_state_load() { return false; }

    // What the player hears and does.

    /// Only for frames that made sound.
    virtual void on_audio(std::span<const core::StereoSample>) {}
    virtual void on_touch(TouchPoint, bool /*pressed*/) {}
    /// On the first press, never on a repeat or a release. Space counts as F4.
    virtual void hotkey_f2() {}
    virtual void hotkey_f3() {}
    virtual void hotkey_f4() {}
    virtual void hotkey_f6() {}
    virtual void hotkey_f12() {}
};

} // namespace frontend
