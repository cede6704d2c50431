#include "frontend/settings/store.h"

#include "base/bytes.h"
#include "base/files.h"
#include "base/log/log.h"
#include "base/paths.h"
#include "base/system_error.h"
#include "base/text.h"
#include "frontend/settings/document.h"

namespace frontend {

namespace {

constexpr base::Log logger{"morvek::settings"};

/// The file holds the user's only copy of something that could not be read.
struct Irreplaceable {
    std::filesystem::path path;
    bool warned = false;
};
std::optional<Irreplaceable> irreplaceable;

void warn_not_saved(const std::filesystem::path& path, std::string_view reason) {
    logger.warn("could not save the settings to {}, {}", base::path_to_text(path), reason);
}

void set_aside(const std::filesystem::path& path, const base::Result<std::string>& text,
               const base::Error& reason) {
    const auto copy = std::filesystem::path(path).replace_extension("toml.bad");
    if (!text || !base::replace_file(copy, base::bytes_of(*text))) irreplaceable = Irreplaceable{path};
    logger.warn("could not read {}, {}, using the defaults, it is kept as {}", base::path_to_text(path),
                reason, base::path_to_text(irreplaceable ? path : copy));
}

/// Settings kept elsewhere and linked here must stay linked, also while the file there is missing.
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

    const auto replaced = base::replace_file(*file, base::bytes_of(*text));
    const bool folder_is_closed = !replaced && base::is_access_denied(replaced.error());
    return folder_is_closed ? base::write_file(*file, *text) : replaced;
}

} // namespace

std::optional<std::filesystem::path> settings_path() {
    const auto folder = base::user_data_dir("morvek");
    if (!folder) return std::nullopt;
    return *folder / "settings.toml";
}

Settings load_settings() {
    irreplaceable.reset();
    const auto path = settings_path();
    if (!path || !base::is_file(*path)) return {};

    const auto text = base::read_text_file(*path);
    auto settings = text ? deserialize_settings(*text) : text.error();
    if (settings) return std::move(*settings);
    set_aside(*path, text, settings.error());
    return {};
}

void save_settings(const Settings& settings) {
    const auto path = settings_path();
    if (!path) return;
    if (irreplaceable && irreplaceable->path == *path) {
        if (!std::exchange(irreplaceable->warned, true))
            warn_not_saved(*path, "the file there could not be read and there is no copy of it");
        return;
    }
    if (const auto saved = write_settings(*path, settings); !saved)
        warn_not_saved(*path, saved.error().message);
}

} // namespace frontend
