// The desktop's own dialog for picking a file or a folder. Main thread only.
#pragma once

#include <filesystem>
#include <optional>
#include <string>

#include "base/channel.h"
#include "platform/window.h"

namespace platform {

/// Both are static text.
struct FileFilter {
    const char* name;
    /// Such as "png;jpg".
    const char* extensions;
};

struct PickerRequest {
    std::string title;
    /// Without one, a folder is picked.
    std::optional<FileFilter> files;
};

/// No path when the user cancelled; an error where the desktop has no such dialog.
using Picked = base::Result<std::optional<std::filesystem::path>>;

/// For a program that cannot start: waits until the user has seen it.
void show_error_box(const std::string& text);

/// Returns at once. The one answer comes over the channel, while the window's events are polled. It never
/// comes if the service that shows a Linux desktop's dialogs ends before.
base::Channel<Picked> show_picker(const Window& parent, const PickerRequest& request);

/// For the program's end: a dialog that is a program of its own would stay on the screen.
void close_pickers();

} // namespace platform
