#include "core/services/fs/host_paths.h"

#include <algorithm>
#include <span>

#include "base/text.h"

namespace core {

namespace {

using Path = std::filesystem::path;
using Elements = std::vector<std::string>;

std::string id_text(u64 id) {
    return fmt::format("{:016X}", id);
}

/// Windows finds its devices in every folder, and whatever extension follows.
bool is_device_name(std::string_view name) {
    constexpr std::string_view devices[] = {"con", "prn", "aux", "nul", "conin$", "conout$"};
    constexpr std::string_view port_numbers[] = {"0", "1", "2", "3", "4", "5", "6",
                                                 "7", "8", "9", "¹", "²", "³"};
    std::string stem = base::ascii_lower(name.substr(0, name.find('.')));
    stem.erase(stem.find_last_not_of(' ') + 1);
    if (stem.starts_with("com") || stem.starts_with("lpt"))
        return std::ranges::count(port_numbers, stem.substr(3)) != 0;
    return std::ranges::count(devices, stem) != 0;
}

bool is_special_on_windows(char character) {
    return static_cast<u8>(character) < ' ' ||
           std::string_view{":*?\"<>|"}.find(character) != std::string_view::npos;
}

/// Without the empty ones and ".".
Elements split_elements(std::string text) {
    std::ranges::replace(text, '\\', '/');
    Elements elements;
    for (const std::string_view element : base::split(text, '/'))
        if (!element.empty() && element != ".") elements.emplace_back(element);
    return elements;
}

/// Without ".." too.
Elements downward_elements(const Path& path) {
    Elements elements = split_elements(base::path_to_text(path));
    std::erase(elements, "..");
    return elements;
}

std::optional<Path> append_plain_names(Path folder, std::span<const std::string> names) {
    for (const std::string& name : names) {
        if (!is_plain_host_name(name)) return std::nullopt;
        folder /= base::text_to_path(name);
    }
    return folder;
}

bool is_archive_folder_name(const Elements& elements, size_t index) {
    const auto is = [&](size_t at, std::string_view name) {
        return at < elements.size() && base::equal_ignoring_ascii_case(elements[at], name);
    };
    if (is(index, "extdata") || is(index, "savedata")) return index + 1 < elements.size();
    return is(index, "sdmc") || (is(index, "nand") && is(index + 1, "system-save"));
}

/// The first of the elements that lay below the user folder of whoever saved them.
std::optional<size_t> find_tail(const Elements& elements) {
    size_t after_user = elements.size();
    while (after_user > 0 && !base::equal_ignoring_ascii_case(elements[after_user - 1], "user")) --after_user;
    if (is_archive_folder_name(elements, after_user)) return after_user;

    for (size_t index = 0; index < elements.size(); ++index)
        if (is_archive_folder_name(elements, index)) return index;
    return std::nullopt;
}

} // namespace

Path savedata_dir(const Path& user_dir, u64 program_id) {
    return user_dir / "savedata" / id_text(program_id);
}

Path extdata_dir(const Path& user_dir, u64 id, bool shared) {
    return shared ? user_dir / "extdata" / "shared" / id_text(id) : user_dir / "extdata" / id_text(id);
}

Path system_save_dir(const Path& user_dir, u64 id) {
    return user_dir / "nand" / "system-save" / id_text(id);
}

Path sd_card_dir(const Path& user_dir) {
    return user_dir / "sdmc";
}

Path format_file_path(const Path& folder) {
    return Path(folder) += ".format";
}

bool is_plain_host_name(std::string_view name, bool on_windows) {
    constexpr std::string_view never_in_a_name{"/\\\0", 3};
    if (name.empty() || name == "." || name == ".." || name.find_first_of(never_in_a_name) != name.npos)
        return false;
    if (!on_windows) return true;
    return !name.ends_with('.') && !name.ends_with(' ') &&
           std::ranges::none_of(name, is_special_on_windows) && !is_device_name(name);
}

FsOutcome<Path> host_archive_resolve(const Path& folder, std::string_view path) {
    if (path.size() > max_path_length) return fs_result::invalid_path;
    if (auto resolved = append_plain_names(folder, split_elements(std::string(path))))
        return std::move(*resolved);
    return fs_result::invalid_path;
}

std::optional<Path> rebase_host_path(const Path& saved, const Path& user_dir) {
    if (saved.native().size() > max_path_length) return std::nullopt;
    const Elements elements = downward_elements(saved);
    const Elements own = downward_elements(user_dir);
    const bool is_own = saved.has_root_directory() == user_dir.has_root_directory() &&
                        elements.size() > own.size() && std::equal(own.begin(), own.end(), elements.begin());
    const auto tail = is_own ? own.size() : find_tail(elements);
    if (!tail) return std::nullopt;
    return append_plain_names(user_dir, std::span(elements).subspan(*tail));
}

} // namespace core
