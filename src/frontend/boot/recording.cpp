/*
 * Records a title's input to a file, or plays a recorded file back, as two environment variables
 * ask. `prepare_recording` runs before the boot, since it changes the clock and the save folder in
 * the configuration; `start_recording` runs after it and needs the same clock. A replay works on a
 * temporary copy of the saves, which lives as long as a shared path to it is held.
 */
#include "frontend/boot/recording.h"

#include <random>

#include "base/environment.h"
#include "base/log/log.h"
#include "base/system_error.h"
#include "base/text.h"
#include "core/run_loop.h"
#include "frontend/boot/config.h"

namespace frontend {

namespace {

constexpr base::Log logger{"morvek"};

std::optional<std::string> record_file() {
    return base::environment_variable("MORVEK_RECORD");
}

std::optional<std::string> replay_file() {
    return base::environment_variable("MORVEK_REPLAY");
}

/// "input.txt", or the first of "input-2.txt", "input-3.txt" and so on that is not there: neither a reset nor
/// the next run empties a recording.
std::filesystem::path free_name(const std::filesystem::path& wanted) {
    std::filesystem::path path = wanted;
    for (int number = 2; base::is_file(path); ++number) {
        // Starts from `wanted` each time, so numbers don't pile up: "input.txt" becomes "input",
        // then "input-2.txt", and on the next round "input-3.txt".
        path = std::filesystem::path(wanted).replace_extension();
        path += fmt::format("-{}{}", number, base::path_to_text(wanted.extension()));
    }
    return path;
}

using SharedPath = std::shared_ptr<const std::filesystem::path>;

/// The copy is removed with its last owner.
base::Result<SharedPath> copy_saves(const std::filesystem::path& user_dir) {
    std::error_code code;
    const auto folder = std::filesystem::temp_directory_path(code) /
                        fmt::format("morvek-replay-{:08x}", std::random_device{}());
    // The owner exists before anything is copied, so a copy that fails halfway is removed on
    // return as well.
    const SharedPath copy(new std::filesystem::path(folder), [](const std::filesystem::path* path) {
        std::ignore = base::remove_tree(*path);
        delete path;
    });
    auto copied = base::result_of(code);
    // Without a save folder nothing is copied, and that is no failure: the replay starts without
    // saves.
    if (copied && base::is_folder(user_dir)) copied = base::copy_dir_recursive(user_dir, folder);
    if (!copied) return base::fail("could not copy the saves for the replay, {}", copied.error());
    return copy;
}

} // namespace

bool plays_back_input() {
    return replay_file().has_value();
}

base::Result<std::optional<core::Replay>> prepare_recording(core::BootConfig& config, SharedPath& saves) {
    // If both variables are set, the replay's clock replaces this one further down, and the new
    // recording starts from it.
    if (record_file()) config.clock = core::host_time_ms();
    const auto file = replay_file();
    if (!file) return std::nullopt;

    auto replay = core::parse_replay(base::text_to_path(*file));
    if (!replay) return base::fail("could not read {}, {}", *file, replay.error());
    // The caller keeps `saves` between boots. A later boot finds it set and goes on with the same
    // copy, including what the title has saved there since.
    if (!saves) {
        auto copy = copy_saves(config.user_dir.value_or(user_dir(config.data_dir)));
        TRY(copy);
        saves = std::move(*copy);
    }
    config.user_dir = *saves;
    logger.info("playing back the inputs in {}, on a copy of the saves", *file);
    config.clock = replay->clock;
    return std::move(*replay);
}

std::optional<core::InputRecorder> start_recording(std::optional<u64> clock) {
    const auto file = record_file();
    if (!file || !clock) return std::nullopt;
    const std::filesystem::path path = free_name(base::text_to_path(*file));
    auto recorder = core::InputRecorder::create(path, *clock);
    if (!recorder) {
        logger.warn("could not record to {}, {}", base::path_to_text(path), recorder.error());
        return std::nullopt;
    }
    logger.info("recording the inputs to {}", base::path_to_text(path));
    return std::move(*recorder);
}

} // namespace frontend
