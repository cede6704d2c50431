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

/// With `code`, `exheader` and `replacement_file` from its base.
struct RecompileOptions : Replacements {
    /// Used as it is. Without one, the computer is searched.
    std::optional<CompilerCommand> compiler;
    /// Takes the sources and the library, which is then not installed.
    std::optional<std::filesystem::path> output_folder;
    /// Hand-written C: a folder of it, or one file.
    std::optional<std::filesystem::path> override_folder;
    /// Without such a folder, takes the hand-written C of the installed library again, if it still fits.
    bool reuse_overrides = false;
    /// May be null. Once it is set the run ends within moments, whatever it was at, and fails with "stopped".
    std::shared_ptr<const std::atomic<bool>> stop;
    /// Leaves one processor free, and lets others go first. The calling thread keeps the priority that it
    /// has.
    bool low_priority = false;
};

/// All files are on disk.
struct SourcesWritten {
    /// The generated ones, without the natives' file.
    u64 files = 0;
    u64 bytes = 0;
    /// The hand-written ones.
    u64 overrides = 0;
    /// Where the files are, and where the compiler's log will be. Without an output folder only the log
    /// stays.
    std::filesystem::path folder;
};

struct Message {
    std::string text;
    /// It tells of something that the result lacks.
    bool is_warning = false;
};

struct Compiled {
    u64 done = 0;
    u64 total = 0;
};

/// Without an output folder it is only there until it is installed.
struct Built {
    std::filesystem::path library;
    /// For compiling and linking.
    std::chrono::duration<f64> elapsed{};
};

struct Installed {
    std::filesystem::path library;
};

using RecompileProgress = std::variant<SourcesWritten, Message, Compiled, SlowFile, Built, Installed>;

/// What is told while files are compiled comes from several threads at once: `done` may go back.
using ProgressCallback = std::function<void(RecompileProgress)>;

/// Gives the installed library, or the one in `output_folder`. The runtime's loader has accepted it.
base::Result<std::filesystem::path> recompile(const std::filesystem::path& image,
                                              const RecompileOptions& options,
                                              const ProgressCallback& progress);

struct WrittenSources {
    u64 program_id = 0;
    std::filesystem::path folder;
    /// Relative to the folder.
    std::vector<std::string> c_files;
    /// The hand-written ones as they were read.
    std::vector<OverrideFile> overrides;
    /// Keeps a second run out of the folder.
    base::FileLock lock;
};

/// All that comes before compiling.
base::Result<WrittenSources> build_sources(const std::filesystem::path& image,
                                           const RecompileOptions& options, const ProgressCallback& progress);

} // namespace recompiler
