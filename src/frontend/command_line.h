// The options of one run. They override the settings and are never saved.
#pragma once

#include <filesystem>
#include <optional>
#include <span>
#include <string>

#include "base/result.h"
#include "display/backend_kind.h"

namespace frontend {

enum class Rasterizer : u8 { software, hardware };

struct CommandLine {
    std::optional<std::filesystem::path> game_path;
    /// Run this many frames without a window and print a report.
    std::optional<u64> headless;
    std::optional<std::filesystem::path> recompiled_path;
    std::optional<std::filesystem::path> data;
    std::optional<u32> scale;
    std::optional<Rasterizer> rasterizer;
    std::optional<display::BackendKind> renderer;
    bool profile = false;
    bool new3ds = false;
    bool test_pattern = false;
    bool interpreter = false;
    /// Open no sound output at all, where the setting of this name only turns it down.
    bool mute = false;

    bool operator==(const CommandLine&) const = default;
};

/// Why the program ends before it starts: help was asked for, the command line is wrong, or both are to be
/// shown.
struct EarlyExit {
    bool shows_usage = false;
    std::optional<std::string> error;
};

/// Takes the arguments after the program's name in order, up to the first that ends the program.
base::Result<CommandLine, EarlyExit> parse_command_line(std::span<const std::string> arguments);

} // namespace frontend
