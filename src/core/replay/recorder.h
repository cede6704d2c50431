// Writes a run's input to a text file, a line for each frame in which it changes, so that replay.h can give a
// later run the same:
//     clock 3786825600000
//     0 0 0.0 0.0 -1 -1 0.0 0.0 0.0 0.0
// After the frame's number come the buttons in hexadecimal, then x and y of the Circle Pad, the touch screen
// (-1 when nothing touches it), the tilt and the C-stick.
#pragma once

#include <optional>

#include "base/files.h"
#include "core/pad_input.h"

namespace core {

class InputRecorder {
public:
    /// Replaces the file. `clock` is the console's time at the run's start, as in `BootConfig`.
    static base::Result<InputRecorder> create(const std::filesystem::path& path, u64 clock);

    /// Once for every frame. A line that cannot be written is logged, and the recording goes on.
    void record(const PadInput& input);

private:
    explicit InputRecorder(base::File opened) : file(std::move(opened)) {}

    base::File file;
    u64 frames = 0;
    std::optional<PadInput> last_input;
};

} // namespace core
