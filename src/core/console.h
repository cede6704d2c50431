// The door between the front end and a running console: what the player gives it, and what the player gets
// back. Booting is in boot.h, running in run_loop.h and the pictures in screens.h; with these the front end
// never needs system.h. All of it is called on the main thread, between frames.
#pragma once

#include <memory>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "core/boot_config.h"
#include "core/pad_input.h"
#include "core/stereo_sample.h"

namespace memory {
struct Memory;
}

namespace core {

struct KeyboardRequest;
struct System;

/// Lets a `System` be owned where its large header is not included.
struct SystemDeleter {
    void operator()(System* system) const;
};
using OwnedSystem = std::unique_ptr<System, SystemDeleter>;

/// What the title finds pressed and touched from the next frame on.
void set_input(System& system, const PadInput& input);
const PadInput& input_of(const System& system);

/// Moves the 3D slider, which goes from 0 to 1.
void set_3d_slider(System& system, f32 position);

/// The sound that was mixed since the last call.
HostSampleBuffer take_samples(System& system);

/// Null unless the title waits for text; see `keyboard_applet_answer`.
const KeyboardRequest* keyboard_request(const System& system);

/// For the application's hooks, which know the title's variables.
memory::Memory& guest_memory(System& system);

/// Whether the screens show a picture that stands between two of the title's own.
bool shows_inbetween(const System& system);
/// Whether the in-between picture and the title's own must both be shown within this frame.
bool doubles_frame_rate(const System& system);
/// From now to the frame's end the screens show the title's own picture.
void end_inbetween(System& system);

/// Nothing for a console without a title.
std::optional<u64> program_id_of(const System& system);
/// The name in the title's icon file; empty when it has none.
std::string title_name_of(const System& system);
/// Empty for a console without a title.
std::string_view product_code_of(const System& system);
/// What a Download Play child was booted with, and needs again at a reset.
std::optional<DlpLaunchParameter> dlp_launch_of(const System& system);

/// Whether the title has begun a save that would be lost if it were stopped now.
bool is_saving(const System& system);

/// Whether the title has ended and wants to be started again.
bool wants_restart(const System& system);
/// Whether the title has ended and wants another of the console's programs to run.
bool wants_other_program(const System& system);

/// Whether a hardware renderer was asked for and there is none.
bool lacks_renderer(const System& system);
bool runs_recompiled_code(const System& system);
/// Whether the recompiled code that runs was made by an older recompiler.
bool runs_outdated_code(const System& system);

u64 elapsed_cycles(const System& system);
/// The errors that the title or the console reported as fatal.
std::span<const std::string> fatal_errors(const System& system);
/// What the console wants the player to know since the last call, such as a save that cannot be written.
std::vector<std::string> take_player_messages(System& system);

} // namespace core
