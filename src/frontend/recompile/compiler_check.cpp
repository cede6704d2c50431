/*
 * Settles what a recompile compiles with, without downloading anything. A download is only
 * described in the result, and `fetch_zig` carries it out later in the same tools folder, where
 * `find_zig` looks the next time.
 */
#include "frontend/recompile/compiler_check.h"

#include "base/paths.h"

namespace frontend {

base::Result<CompilerChoice> find_c_compiler(const std::optional<ZigRelease>& offered,
                                             const recompiler::KeepRunning& keep_running) {
    const auto installed = recompiler::find_compiler(std::nullopt, keep_running);
    if (installed) return *installed;

    const auto cache = base::user_cache_dir("morvek");
    if (!offered || !cache) return base::fail("Recompiling needs a C compiler: {}.", installed.error());
    const std::filesystem::path tools_folder = *cache / "tools";
    if (const auto fetched = find_zig(*offered, tools_folder)) return *fetched;
    // Probed last, since it starts programs and a Zig already in place needs no downloader.
    if (pick_downloader(keep_running) != Downloader::Neither) return CompilerDownload{*offered, tools_folder};
    return base::fail(
        "Recompiling needs a C compiler, gcc or clang, or curl or wget for Morvek to download one: {}.",
        installed.error());
}

} // namespace frontend
