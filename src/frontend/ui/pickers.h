// Asks the user for a folder or a picture, in the desktop's own dialog. Frames go on while it is open.
#pragma once

#include <functional>
#include <map>

#include "platform/dialogs.h"

namespace frontend {

struct App;

enum class PickerPurpose : u8 { games_folder, library_picture, camera_picture };

struct Pickers {
    /// A test puts its own user in.
    std::function<decltype(platform::show_picker)> show = platform::show_picker;
    std::map<PickerPurpose, base::Channel<platform::Picked>> open;
};

/// Does nothing without a window, or while the same question is open.
void open_picker(App& app, PickerPurpose purpose);

/// Once a frame: what was picked becomes its setting, and takes effect.
void take_picked_paths(App& app);

} // namespace frontend
