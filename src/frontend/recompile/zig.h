// The Zig toolchain, whose "zig cc" is a C compiler that needs no installing: for computers that have none.
// curl or wget fetches it and tar unpacks it, and only an archive of the known size and digest is unpacked.
// Whatever starts a program here blocks its caller.
#pragma once

#include <filesystem>
#include <functional>
#include <optional>
#include <string>

#include "recompiler/toolchain/compiler.h"

namespace frontend {

/// These belong together: another version changes them all.
struct ZigRelease {
    /// Scheme and host.
    std::string site;
    std::string version;
    std::string archive_name;
    u64 archive_size = 0;
    /// In lower-case hexadecimal.
    std::string sha256;
};

/// The release that this system is offered. Linux has none: its users have a package manager.
std::optional<ZigRelease> offered_zig_release();

enum class Downloader : u8 { Curl, Wget, Neither };

Downloader pick_downloader(const recompiler::KeepRunning& keep_running = {});

/// Finds a Zig that was fetched before. Starts no program.
std::optional<recompiler::CompilerCommand> find_zig(const ZigRelease& release,
                                                    const std::filesystem::path& tools_folder);

/// Tries the site's mirrors in a random order, and then the site. `progress` hears often how much has
/// arrived, from 0 to 1. Once `keep_running` says no, it fails with "cancelled".
base::Result<recompiler::CompilerCommand> fetch_zig(const ZigRelease& release,
                                                    const std::filesystem::path& tools_folder,
                                                    const std::function<void(f32)>& progress,
                                                    const recompiler::KeepRunning& keep_running);

} // namespace frontend
