// The guest's C library divides in software. This finds its four routines in the executable, and writes the
// overrides that hand each division to the host's own instruction.
#pragma once

#include <functional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "recompiler/image/guest_image.h"

namespace recompiler {

enum class NativeRoutine : u8 { uidivmod, idivmod, uldivmod, ldivmod };

struct NativeMatch {
    u32 address = 0;
    NativeRoutine routine = NativeRoutine::uidivmod;
    /// How many instructions each way through the routine takes, in the order of recomp/natives.h; 0 where
    /// that varies.
    std::vector<u16> costs;

    bool operator==(const NativeMatch&) const = default;
};

/// Ascending by address. Once `keep_running` gives false, the rest is left out.
std::vector<NativeMatch> find_natives(
    const GuestModule& executable, const std::function<bool()>& keep_running = [] { return true; });

inline constexpr std::string_view natives_file_name = "natives.c";

/// The text of that file: one override for each match.
std::string write_natives(std::span<const NativeMatch> matches);

} // namespace recompiler
