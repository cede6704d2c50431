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
    auto recorder = create_recorder(base::text_to_path(*file), *clock);
    if (!recorder) {
        logger.warn("could not record to {}, {}", *file, recorder.error());
        return std::nullopt;
    }
    logger.info("recording the inputs to {}", *file);
    return std::move(*recorder);
}

} // namespace frontend
