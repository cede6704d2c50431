/*
 * Finds out at start-up whether this run can keep what it writes, and brings old saves into the
 * data folder. Start-up chooses the folder, makes and tests it, and only then migrates. Trouble
 * with the folder or the settings file comes back as text for the window, while a failed migration
 * only goes to the log; none of it stops the program.
 */
#include "frontend/start/data_dir.h"

#include "base/files.h"
#include "base/log/log.h"
#include "base/paths.h"
#include "base/process.h"
#include "base/system_error.h"
#include "base/text.h"
#include "frontend/settings/store.h"

namespace frontend {

namespace {

namespace files = std::filesystem;

constexpr base::Log logger{"morvek"};

// Goes depth first, so a folder is written after what lies in it. Failures are passed over: the
// copy is complete by then, and this only guards it against a power cut.
void write_tree_to_disk(const files::path& folder) {
    const auto entries = base::list_folder(folder);
    if (!entries) return;
    for (const files::path& entry : *entries) {
        if (base::is_folder(entry))
            write_tree_to_disk(entry);
        else
            std::ignore = base::write_to_disk(entry);
    }
    std::ignore = base::write_to_disk(folder);
}

base::Result<void> copy_whole(const files::path& source, const files::path& target) {
    // The copy grows beside its target, as "user.copying" for "user", and gets the real name last.
    // So a target that exists is whole, and what an interrupted copy left is removed by the next
    // attempt.
    const files::path temporary = files::path(target) += ".copying";
    TRY(base::remove_tree(temporary));
    TRY(base::copy_dir_recursive(source, temporary));
    // What the disk doesn't have yet can be empty after a power cut, and would not be copied again.
    write_tree_to_disk(temporary);
    return base::rename_file(temporary, target);
}

/// A folder may exist and still be closed to us: after one start as root, it belongs to root.
base::Result<void> try_to_write_in(const files::path& folder) {
    // Another copy of the program may start at the same moment.
    const files::path trial = folder / fmt::format(".trial-{}", base::own_process_id());
    TRY(base::write_file(trial, ""));
    // A folder in which files can be made but not removed counts as a failure too.
    return base::remove_tree(trial);
}

} // namespace

std::optional<files::path> choose_data_dir(const CommandLine& args) {
    return args.data ? args.data : base::user_data_dir("morvek");
}

std::optional<std::string> make_data_dir(const files::path& data_dir) {
    if (const auto made = base::create_folders(data_dir); !made) {
        const std::string name = base::lossy_utf8(base::path_to_text(data_dir));
        logger.error("could not make the data folder {}, {}", name, made.error());
        return fmt::format("Games can't save anything, as the folder {} can't be made: {}", name,
                           made.error());
    }
    // "user" is tried by itself, since it can have another owner than the folder around it. On a
    // first start it is missing, which is no fault. The first failure ends the loop, so the window
    // gets one message.
    for (const files::path& folder : {data_dir, data_dir / "user"}) {
        if (!base::is_folder(folder)) continue;
        const auto written = try_to_write_in(folder);
        if (written) continue;
        const std::string name = base::lossy_utf8(base::path_to_text(folder));
        logger.error("could not write into the data folder {}, {}", name, written.error());
        return fmt::format("Games can't save anything, as the folder {} can't be written to: {}", name,
                           written.error());
    }
    return std::nullopt;
}

std::optional<std::string> check_settings_file() {
    const auto path = settings_path();
    if (!path || !base::is_file(*path)) return std::nullopt;
    // "r+b" asks for the right to write but neither creates nor empties the file. write_settings
    // opens it in the same way before it replaces it, so a refusal here foretells one there.
    const auto opened = base::open_file(*path, "r+b");
    if (opened) return std::nullopt;
    const std::string name = base::lossy_utf8(base::path_to_text(*path));
    logger.error("could not write to the settings {}, {}", name, opened.error());
    return fmt::format("No change of the settings will be kept, as {} can't be written to: {}", name,
                       opened.error());
}

void migrate_user_folder(const files::path& data_dir) {
    const files::path source = "user", target = data_dir / "user";
    // Even an empty "user" in the data folder ends the migration for good. After a failed copy
    // there is none, so the next start tries again.
    if (base::path_exists(target) || !base::is_folder(source)) return;
    // A copy of a folder into itself would go on until the disk is full.
    if (base::lies_in(data_dir, source)) return;

    if (const auto copied = copy_whole(source, target)) {
        logger.info("copied the saves in ./user to {}, the old ones stay as they were",
                    base::path_to_text(target));
    } else {
        logger.warn("could not copy the saves in ./user to {}, {}", base::path_to_text(target),
                    copied.error());
    }
}

} // namespace frontend
