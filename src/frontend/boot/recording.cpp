#include "frontend/boot/recording.h"

#include "base/environment.h"
#include "base/log/log.h"
#include "base/text.h"
#include "core/run_loop.h"

namespace frontend {

namespace {

constexpr base::Log logger{"morvek"};

std::optional<std::string> record_file() {
    return base::environment_variable("MORVEK_RECORD");
}

std::optional<std::string> replay_file() {
    return base::environment_variable("MORVEK_REPLAY");
}

/// Each boot of a run gets a file of its own, or a reset would empty the recording of what went before it:
/// "input.txt", "input-2.txt" and so on.
std::filesystem::path file_of_next_boot(const std::string& name) {
    static std::map<std::string, u32> boots;
    std::filesystem::path path = base::text_to_path(name);
    const u32 boot = ++boots[name];
    if (boot == 1) return path;
    const std::filesystem::path extension = path.extension();
    return path.replace_extension() += fmt::format("-{}{}", boot, base::path_to_text(extension));
}

base::Result<core::InputRecorder> create_recorder(const std::filesystem::path& path, u64 clock) {
    std::error_code missing;
    if (const auto replayed = replay_file();
        replayed && equivalent(path, base::text_to_path(*replayed), missing))
        return base::fail("it is the file that is played back");
    return core::InputRecorder::create(path, clock);
}

} // namespace

base::Result<std::optional<core::Replay>> prepare_recording(core::BootConfig& config) {
    if (record_file()) config.clock = core::host_time_ms();
    const auto file = replay_file();
    if (!file) return std::nullopt;

    auto replay = core::parse_replay(base::text_to_path(*file));
    if (!replay) return base::fail("could not read {}, {}", *file, replay.error());
    logger.info("playing back the inputs in {}", *file);
    config.clock = replay->clock;
    return std::move(*replay);
}

std::optional<core::InputRecorder> start_recording(std::optional<u64> clock) {
    const auto file = record_file();
    if (!file || !clock) return std::nullopt;
    const std::filesystem::path path = file_of_next_boot(*file);
    auto recorder = create_recorder(path, *clock);
    if (!recorder) {
        logger.warn("could not record to {}, {}", base::path_to_text(path), recorder.error());
        return std::nullopt;
    }
    logger.info("recording the inputs to {}", base::path_to_text(path));
    return std::move(*recorder);
}

} // namespace frontend
