// What helps to find out why a title went wrong or is slow: the last instructions, its faults, a profile.
#pragma once

#include <map>
#include <set>
#include <string>
#include <utility>
#include <vector>

#include "core/kernel/object.h"
#include "cpu/trail.h"

namespace core {

struct System;

using cpu::InstructionTrail;

/// The address, then "T" for Thumb code or "A" for ARM code.
std::string trail_entry_text(u32 entry);

struct Profile {
    bool on = false;
    u32 steps = 0;
    /// How many samples fell on each thread and address.
    std::map<std::pair<ThreadSlot, u32>, u64> samples;
};

struct Diagnostics {
    InstructionTrail instruction_trail;
    /// How often each of these faults happened, by address.
    std::map<u32, u32> unmapped_branches;
    std::map<u32, u32> undefined_instructions;
    /// Sentences for the problem report, the oldest first; add them with `record_fatal_error`.
    std::vector<std::string> fatal_errors;
    /// Messages that the player has not been shown yet, and all that there ever were; see `tell_player`.
    std::vector<std::string> untold;
    std::set<std::string> told;
    Profile profile;
};

struct HotSpot {
    std::string thread;
    u32 pc = 0;
    u64 samples = 0;
};

/// Enters the step that is about to run at `address` (bit 0 for Thumb) in the trail and the profile.
void note_step(System& system, u32 address);
/// Enters the step only in the profile.
void sample_step(System& system, u32 address);

/// Only the last 256 are kept.
void record_fatal_error(Diagnostics& diagnostics, std::string sentence);

/// Shows the player a message while the title goes on, and logs it. The same text is shown only once in a
/// run.
void tell_player(Diagnostics& diagnostics, const std::string& text);

/// These two log at length, but only the first time for an address.
void report_unmapped_branch(System& system);
void report_undefined_instruction(System& system, u32 address, u32 opcode);

/// Forgets earlier samples.
void start_profile(System& system);

/// The places that were sampled most often come first. Empty without a profile.
std::vector<HotSpot> hot_spots(const System& system, size_t count);

/// The interpreter's share of all instructions so far, with those that translated code handed to it.
f64 interpreted_percent(const System& system);

/// The status line: frames, threads, the GPU's work, and how much of the code is interpreted.
std::string thread_stats(const System& system);

} // namespace core
