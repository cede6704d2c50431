// The recompiler's one entry: from a title image to an installed module library. A run keeps no state and
// blocks its caller, for minutes with a large title. It logs nothing: all it has to say is an event or the
// one sentence of its failure, after which the library that was installed before is still in place.
#pragma once

#include <atomic>
#include <chrono>
#include <filesystem>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <variant>
#include <vector>

#include "base/file_lock.h"
#include "base/result.h"
#include "recompiler/image/modules.h"
#include "recompiler/overrides.h"
#include "recompiler/toolchain/compile.h"

namespace recompiler {

struct RecompileOptions : Replacements {
    /// The C compiler. Without one, the computer is searched for it.
    std::optional<CompilerCommand> compiler;
    /// Where the sources and the library are left. The library is then not installed.
    std::optional<std::filesystem::path> output_folder;
    /// Hand-written C: a folder of it, or one file.
    std::optional<std::filesystem::path> override_folder;
    /// Without an `override_folder`, uses the hand-written C of the installed library again, if it still
    /// fits.
    bool reuse_overrides = false;
    /// May be null. Once it is true the run ends within moments, whatever it was doing, and fails with
    /// "stopped".
    std::shared_ptr<const std::atomic<bool>> stop;
    /// Leaves one processor free, and lets other programs go first. The calling thread keeps its priority.
    bool low_priority = false;
};

/// All source files are on disk.
struct SourcesWritten {
    /// How many files were generated, not counting the natives' file.
    u64 files = 0;
    u64 bytes = 0;
    /// How many functions hand-written C replaces.
    u64 overrides = 0;
    /// Where the files are, and where the compiler's log will be. Without an output folder, only the log is
    /// kept.
    std::filesystem::path folder;
};

struct Message {
    std::string text;
    /// Something is missing from the result.
    bool is_warning = false;
};

struct Compiled {
    u64 done = 0;
    u64 total = 0;
};

/// Without an output folder, this library is deleted again once it is installed.
struct Built {
    std::filesystem::path library;
    /// How long compiling and linking took.
    std::chrono::duration<f64> elapsed{};
};

struct Installed {
    std::filesystem::path library;
};

using RecompileProgress = std::variant<SourcesWritten, Message, Compiled, SlowFile, Built, Installed>;

/// While files are compiled, several threads call this at once, so `Compiled::done` may go back.
using ProgressCallback = std::function<void(RecompileProgress)>;

/// Gives the path of the installed library, or of the one in `output_folder`. The runtime's loader has
/// accepted it.
base::Result<std::filesystem::path> recompile(const std::filesystem::path& image,
                                              const RecompileOptions& options,
                                              const ProgressCallback& progress);

struct WrittenSources {
    u64 program_id = 0;
    std::filesystem::path folder;
    /// Relative to the folder.
    std::vector<std::string> c_files;
    /// The hand-written files, as they were read.
    std::vector<OverrideFile> overrides;
    /// Keeps a second run out of the folder.
    base::FileLock lock;
};

/// Does everything that comes before compiling.
base::Result<WrittenSources> build_sources(const std::filesystem::path& image,
                                           const RecompileOptions& options, const ProgressCallback& progress);

} // namespace recompiler
