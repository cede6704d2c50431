// What a recompile can compile with. Finding out starts programs and waits for them, so it is a worker's job.
#pragma once

#include <variant>

#include "frontend/recompile/zig.h"

namespace frontend {

/// A compiler to fetch, for a computer that has none but has what it takes to fetch this one.
struct CompilerDownload {
    ZigRelease release;
    std::filesystem::path tools_folder;
};

using CompilerChoice = std::variant<recompiler::CompilerCommand, CompilerDownload>;

/// The computer's own, else a Zig that was fetched before, else one to fetch. The error is for the user.
base::Result<CompilerChoice> find_c_compiler(const std::optional<ZigRelease>& offered,
                                             const recompiler::KeepRunning& keep_running = {});

} // namespace frontend
