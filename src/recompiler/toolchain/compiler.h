// The computer's C compiler: which one to use, and what kind it is. Every question here starts the compiler
// and waits for it, on whatever thread asks.
#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/process.h"
#include "base/result.h"

namespace recompiler {

struct CompilerCommand {
    /// A bare name is looked for on the search path.
    std::filesystem::path program;
    /// They come before any argument of ours.
    std::vector<std::string> args;

    bool operator==(const CompilerCommand&) const = default;
};

/// Says whether to go on; it may be empty. It is asked often, from several threads, while compilers or the
/// linker run. As soon as it says no, these are ended, and a compile or link fails with "stopped".
using KeepRunning = std::function<bool()>;

/// A program that takes longer to tell its version does not count as running.
inline constexpr std::chrono::seconds max_probe_time{10};

/// The given command or else `search_compiler`'s, once it has been seen to run.
base::Result<CompilerCommand> find_compiler(const std::optional<CompilerCommand>& given = {},
                                            const KeepRunning& keep_running = {});

/// What the variable CC says, untested; without it the first of gcc, clang and cc that can build a library.
std::optional<CompilerCommand> search_compiler(const KeepRunning& keep_running = {});

/// Reads a command as CC holds it: the path of something that exists, spaces and all, or else words without
/// any quoting. Nothing for a blank text.
std::optional<CompilerCommand> parse_compiler_command(std::string_view text);

bool compiler_runs(const CompilerCommand& compiler, const KeepRunning& keep_running = {});

/// The compilers that need options of their own, and all others.
enum class CompilerKind : u8 { gcc, zig, other };
CompilerKind kind_of(const CompilerCommand& compiler, const KeepRunning& keep_running = {});

/// The command as messages show it: nothing is quoted.
std::string command_line_text(const CompilerCommand& compiler);

/// The compiler with its own arguments and then `args`.
base::Command compiler_invocation(const CompilerCommand& compiler, const std::vector<std::string>& args);

} // namespace recompiler
