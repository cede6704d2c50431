// Our own titles on a whole console.
#pragma once

#include <memory>
#include <string>

#include "core/system.h"

/// A title from titles/, such as "hello", about to run its first instruction. Unless the configuration has a
/// clock, it starts on 1 January 2020. It never runs on a library that happens to be installed. Throws when
/// the title cannot be loaded.
std::unique_ptr<core::System> boot_title(std::string_view name, core::BootConfig config = {});

/// Stops early when the title ends.
core::StepOutcome run_frames(core::System& system, u32 frames);

/// What the title has printed, with one line feed after each line whether or not it wrote one itself.
std::string printed_text(const core::System& system);

/// The "expected.txt" in the title's folder.
std::string expected_text(std::string_view name);
