// Asks the user for a folder or a picture, in the desktop's own dialog. Frames go on while it is open.
#pragma once

#include <functional>
#include <vector>

#include "frontend/host_clock.h"
#include "platform/dialogs.h"

namespace frontend {

struct App;

enum class PickerPurpose : u8 { games_folder, library_picture, camera_picture };

struct OpenPicker {
    PickerPurpose purpose{};
    Instant since;
    base::Channel<platform::Picked> answers;
};

struct Pickers {
    /// A test puts in a function that answers for the user.
    std::function<decltype(platform::show_picker)> show = platform::show_picker;
    std::vector<OpenPicker> open;
};

/// Does nothing without a window, or when the same question was asked a moment ago and has no answer yet.
void open_picker(App& app, PickerPurpose purpose);

/// Once a frame: what was picked becomes its setting, and takes effect.
void take_picked_paths(App& app);

} // namespace frontend
