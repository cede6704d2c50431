#include "base/environment.h"

#include <cstdlib>

#ifdef _WIN32
#include <windows.h>

#include <shellapi.h>
#else
#include <sys/stat.h>
#include <unistd.h>
#endif

#include "base/text.h"

namespace base {

#ifdef _WIN32

std::optional<std::string> environment_variable(const std::string& name) {
    const auto wide_name = text_to_path(name);
    const DWORD room = GetEnvironmentVariableW(wide_name.c_str(), nullptr, 0);
    if (room == 0) return std::nullopt;
    std::wstring value(room, L'\0');
    value.resize(GetEnvironmentVariableW(wide_name.c_str(), value.data(), room));
    return path_to_text(value);
}

void set_environment_variable(const std::string& name, const std::optional<std::string>& value) {
    SetEnvironmentVariableW(text_to_path(name).c_str(), value ? text_to_path(*value).c_str() : nullptr);
}

// The arguments of `main` have lost every letter outside the system's code page.
std::vector<std::string> program_arguments(int, char**) {
    int count = 0;
    wchar_t** wide = CommandLineToArgvW(GetCommandLineW(), &count);
    std::vector<std::string> arguments;
    for (int i = 1; i < count; ++i) arguments.push_back(path_to_text(wide[i]));
    LocalFree(wide);
    return arguments;
}

bool nobody_reads_errors() {
    return GetFileType(GetStdHandle(STD_ERROR_HANDLE)) == FILE_TYPE_UNKNOWN;
}

bool output_is_terminal() {
    DWORD mode = 0;
    return GetConsoleMode(GetStdHandle(STD_OUTPUT_HANDLE), &mode);
}

#else

std::optional<std::string> environment_variable(const std::string& name) {
    const char* value = std::getenv(name.c_str());
    if (!value) return std::nullopt;
    return value;
}

void set_environment_variable(const std::string& name, const std::optional<std::string>& value) {
    if (value) {
        setenv(name.c_str(), value->c_str(), 1);
    } else {
        unsetenv(name.c_str());
    }
}

std::vector<std::string> program_arguments(int argc, char** argv) {
    return {argv + (argc > 0), argv + argc};
}

bool nobody_reads_errors() {
    // A desktop connects its programs' errors to the system journal's socket, or to /dev/null.
    struct stat stream {};
    if (fstat(STDERR_FILENO, &stream) != 0) return true;
    return S_ISSOCK(stream.st_mode) || (S_ISCHR(stream.st_mode) && !isatty(STDERR_FILENO));
}

bool output_is_terminal() {
    return isatty(STDOUT_FILENO);
}

#endif

std::optional<std::string> first_given_variable(std::initializer_list<const char*> names) {
    for (const char* name : names) {
        auto value = environment_variable(name);
        if (value && is_utf8(*value) && !trim(*value).empty()) return value;
    }
    return std::nullopt;
}

} // namespace base
