#include "frontend/settings/store.h"

#include <chrono>
#include <thread>

#include "base/bytes.h"
#include "base/channel.h"
#include "base/disk_thread.h"
#include "base/files.h"
#include "base/guarded.h"
#include "base/log/log.h"
#include "base/paths.h"
#include "base/system_error.h"
#include "base/text.h"
#include "frontend/settings/document.h"

namespace frontend {

namespace {

using namespace std::chrono_literals;

constexpr base::Log logger{"morvek::settings"};

/// A settings file that holds the user's only copy of something that could not be read.
struct Irreplaceable {
    std::filesystem::path path;
    bool warned = false;
};
std::optional<Irreplaceable> irreplaceable;

struct SettingsFile {
    std::filesystem::path path;
    Settings settings;
};
/// What this program last read from the file, or wrote to it. Only the disk's thread uses this and the above,
/// or `load_settings` while that has nothing to do.
std::optional<SettingsFile> known;

/// What the disk's thread writes next, or has tried to write in vain.
base::Guarded<std::optional<SettingsFile>> unsaved;

/// Messages for the window about a settings file that was found unreadable while the program ran.
const base::Channel<std::string> untold;

void warn_not_saved(const std::filesystem::path& path, std::string_view reason) {
    logger.warn("could not save the settings to {}, {}", base::path_to_text(path), reason);
}

/// Tries for some seconds, since a backup or a sync may have the file open. On the disk's thread nobody minds
/// waiting for it.
auto insist(const auto& attempt) {
    const auto enough = std::chrono::steady_clock::now() + 5s;
    auto result = attempt();
    for (; !result && base::is_in_use(result.error()) && std::chrono::steady_clock::now() < enough;
         result = attempt())
        std::this_thread::sleep_for(50ms);
    return result;
}

/// Copies the file to a free name, unless the same text is kept already.
base::Result<std::filesystem::path> keep_copy(const std::filesystem::path& path, const std::string& text) {
    const auto first = std::filesystem::path(path).replace_extension("toml.bad");
    std::filesystem::path copy = first;
    for (int number = 2; base::path_exists(copy); ++number) {
        if (base::is_file(copy) && base::read_text_file(copy).value_or("") == text) return copy;
        copy = std::filesystem::path(first) += fmt::format("-{}", number);
    }
    TRY(base::replace_file_durably(copy, base::bytes_of(text)));
    return copy;
}

/// Gives the place of the copy, if there is one now.
std::optional<std::filesystem::path> set_aside(const std::filesystem::path& path,
                                               const base::Result<std::string>& text,
                                               const std::vector<base::Error>& faults) {
    const auto copy = text ? keep_copy(path, *text) : text.error();
    logger.warn("could not read all of {}, {}, it is kept as {}", base::path_to_text(path),
                fmt::join(faults, ", "), base::path_to_text(copy ? *copy : path));
    if (copy) return *copy;
    irreplaceable = Irreplaceable{path};
    return std::nullopt;
}

std::string notice_of(const std::vector<base::Error>& faults, std::string_view values,
                      const std::filesystem::path& path, const std::optional<std::filesystem::path>& copy) {
    const std::string fate = copy ? fmt::format("The old file is kept as {}.", base::path_to_text(*copy))
                                  : fmt::format("{} stays as it is, and no change of the settings is saved, "
                                                "as no copy of it could be kept.",
                                                base::path_to_text(path));
    return fmt::format("Some settings can't be read, so they are {} ({}{}).\n\n{}", values, faults.front(),
                       faults.size() > 1 ? ", and more" : "", fate);
}

/// Finds the file that links lead to. Settings that are kept elsewhere and linked here must stay linked, also
/// while the file there is missing.
base::Result<std::filesystem::path> behind_links(std::filesystem::path path) {
    constexpr int max_chain_length = 40;
    std::error_code code;
    for (int links = 0; links < max_chain_length; ++links) {
        const auto target = std::filesystem::read_symlink(path, code);
        if (code) return path;
        path = path.parent_path() / target;
    }
    return base::fail("its links lead in a circle");
}

base::Result<void> write_settings(const std::filesystem::path& path, const Settings& settings) {
    const auto text = serialize_settings(settings);
    TRY(text);
    TRY(base::create_folders(path.parent_path()));
    const auto file = behind_links(path);
    TRY(file);
    if (base::path_exists(*file)) {
        // Moving a new file over it would destroy a device, or get round the user's write protection.
        if (!base::is_file(*file)) return base::fail("it is not a file");
        TRY(base::open_file(*file, "r+b"));
    }

    const auto replaced = base::replace_file_durably(*file, base::bytes_of(*text));
    const bool folder_is_closed = !replaced && base::is_access_denied(replaced.error());
    return folder_is_closed ? base::write_file(*file, *text) : replaced;
}

/// Adds what has changed in the file since: by another copy of the program, or by a sync.
base::Result<Settings> with_changes_of_others(const std::filesystem::path& path, const Settings& settings) {
    // Opening a pipe could wait for ever.
    if (!known || known->path != path || !base::is_file(path)) return settings;
    const auto text = insist([&] { return base::read_text_file(path); });
    if (!text && base::is_in_use(text.error())) return text.error();
    // An empty file is what a sync or a full disk has left, and no choice of anybody's.
    if (!text || text->empty()) return settings;

    SettingsDocument document = deserialize_settings(*text);
    if (!document.faults.empty()) {
        const bool is_news = !irreplaceable;
        const auto copy = set_aside(path, text, document.faults);
        if (is_news) untold.send(notice_of(document.faults, "as they were in this window", path, copy));
        document = deserialize_settings(*text, settings);
    }
    put_changes(known->settings, settings, document.settings);
    return document.settings;
}

base::Result<void> save(const SettingsFile& file) {
    const auto merged = with_changes_of_others(file.path, file.settings);
    TRY(merged);
    if (irreplaceable && irreplaceable->path == file.path) {
        if (!std::exchange(irreplaceable->warned, true))
            warn_not_saved(file.path, "the file there could not be read and there is no copy of it");
        return {};
    }
    TRY(insist([&] { return write_settings(file.path, *merged); }));
    known = file;
    return {};
}

void save_latest() {
    auto file = unsaved.with([](auto& latest) { return std::exchange(latest, std::nullopt); });
    if (!file) return;
    const auto saved = save(*file);
    if (saved) return;
    warn_not_saved(file->path, saved.error().message);
    unsaved.with([&](auto& latest) {
        if (!latest) latest = std::move(file);
    });
}

} // namespace

std::optional<std::filesystem::path> settings_path() {
    const auto folder = base::user_data_dir("morvek");
    if (!folder) return std::nullopt;
    return *folder / "settings.toml";
}

LoadedSettings load_settings() {
    base::finish_disk_jobs();
    irreplaceable.reset();
    known.reset();
    const auto path = settings_path();
    if (!path) return {};
    if (!base::is_file(*path)) {
        known = SettingsFile{*path, {}};
        return {};
    }

    const auto text = base::read_text_file(*path);
    const auto document = text ? deserialize_settings(*text) : SettingsDocument{{}, {text.error()}};
    if (document.faults.empty()) {
        known = SettingsFile{*path, document.settings};
        return {document.settings};
    }
    const auto copy = set_aside(*path, text, document.faults);
    if (copy) save_settings(document.settings);
    return {document.settings, notice_of(document.faults, "back at their defaults", *path, copy)};
}

void save_settings(const Settings& settings) {
    const auto path = settings_path();
    if (!path) return;
    unsaved.with([&](auto& latest) { latest = SettingsFile{*path, settings}; });
    base::run_on_disk_thread(save_latest);
}

void finish_saving_settings() {
    base::run_on_disk_thread(save_latest);
    base::finish_disk_jobs();
}

std::optional<std::string> take_settings_notice() {
    return untold.poll();
}

} // namespace frontend
