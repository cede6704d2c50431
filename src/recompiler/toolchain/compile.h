// Compiles a folder's C files side by side, within the computer's free memory, and links them into a shared
// library. What the compiler prints goes to build.log in that folder. The calls block until all is done.
#pragma once

#include <chrono>
#include <filesystem>
#include <functional>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "base/result.h"
#include "recompiler/toolchain/compiler.h"

namespace recompiler {

inline constexpr std::string_view build_log_name = "build.log";

/// The first line that says what is wrong, or an empty text.
std::string first_complaint(std::string_view compiler_output);

/// A file that takes long to compile.
struct SlowFile {
    std::string name;
    std::chrono::seconds so_far{};
    /// The compiler was ended, and begins again with the least optimization.
    bool begun_again = false;
};

/// Called from several threads at once.
struct CompileProgress {
    /// Called after each file, failed or not. If it gives false, no further file is started, and the
    /// compilers that run are waited for.
    std::function<bool(size_t done, size_t total)> file_ended = [](size_t, size_t) { return true; };
    /// Called about once a minute while a file takes long to compile.
    std::function<void(const SlowFile&)> file_is_slow = [](const SlowFile&) {};
};

/// How much of the computer a compile takes.
struct CompileLimits {
    unsigned threads = 1;
    /// For all compilers together. One always runs, whatever it needs.
    std::optional<u64> memory;
    bool low_priority = false;
    /// How long a compiler may compute for one file. The largest take a slow computer a minute or two.
    std::chrono::milliseconds patience = std::chrono::minutes(10);
};

/// All processors, or all but one at low priority, and the memory that is free now less a reserve.
CompileLimits compile_limits(bool low_priority);

/// `jobs` are names relative to `folder`. Gives their objects, in the same order.
base::Result<std::vector<std::filesystem::path>>
compile_sources(const CompilerCommand& compiler, const std::filesystem::path& folder,
                std::span<const std::string> jobs, const CompileProgress& progress,
                const CompileLimits& limits, const KeepRunning& keep_running = {});

/// The objects lie in or below `folder`.
base::Result<void> link_library(const CompilerCommand& compiler, const std::filesystem::path& folder,
                                std::span<const std::filesystem::path> objects,
                                const std::filesystem::path& library, const KeepRunning& keep_running = {},
                                bool low_priority = false);

base::Result<void> compile_and_link(const CompilerCommand& compiler, const std::filesystem::path& folder,
                                    std::span<const std::string> jobs, const std::filesystem::path& library,
                                    const CompileProgress& progress, bool low_priority,
                                    const KeepRunning& keep_running = {});

} // namespace recompiler
