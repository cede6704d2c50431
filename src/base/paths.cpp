#include "base/paths.h"

#ifdef _WIN32
#include <windows.h>
#endif

#include "base/text.h"

namespace base {
namespace {

std::optional<std::filesystem::path> folder_in(const std::string& variable) {
    const auto value = environment_variable(variable);
    if (!value || value->empty()) return std::nullopt;
    return text_to_path(*value);
}

std::optional<std::filesystem::path> user_dir(const std::string& variable, const std::string& xdg_variable,
                                              std::string_view below_home, std::string_view name) {
    if (const auto folder = folder_in(variable)) return *folder / name;
    if (on_windows) return std::nullopt;
    if (const auto folder = folder_in(xdg_variable); folder && folder->is_absolute()) return *folder / name;
    if (const auto home = folder_in("HOME")) return *home / below_home / name;
    return std::nullopt;
}

} // namespace

std::optional<std::filesystem::path> user_data_dir(std::string_view name) {
    return user_dir("APPDATA", "XDG_DATA_HOME", ".local/share", name);
}

std::optional<std::filesystem::path> user_cache_dir(std::string_view name) {
    return user_dir("LOCALAPPDATA", "XDG_CACHE_HOME", ".cache", name);
}

std::optional<std::filesystem::path> program_file() {
#ifdef _WIN32
    constexpr DWORD max_path_length = 32768;
    std::wstring name(max_path_length, L'\0');
    name.resize(GetModuleFileNameW(nullptr, name.data(), max_path_length));
    const std::filesystem::path program = name;
#else
    std::error_code ignored;
    const auto program = std::filesystem::read_symlink("/proc/self/exe", ignored);
#endif
    if (program.empty()) return std::nullopt;
    return program;
}

std::optional<std::filesystem::path> program_dir() {
    const auto program = program_file();
    if (!program) return std::nullopt;
    return program->parent_path();
}

} // namespace base
