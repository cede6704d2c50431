#include "base/system_error.h"

#include <algorithm>
#include <cerrno>
#include <cstdlib>
#include <span>

#ifdef _WIN32
#include <windows.h>
#endif

#include "base/text.h"

namespace base {
namespace {

#ifdef _WIN32

constexpr int no_room[] = {ERROR_DISK_FULL, ERROR_HANDLE_DISK_FULL}, denied[] = {ERROR_ACCESS_DENIED},
              missing[] = {ERROR_FILE_NOT_FOUND, ERROR_PATH_NOT_FOUND},
              in_use[] = {ERROR_SHARING_VIOLATION, ERROR_USER_MAPPED_FILE};

int last_system_code() {
    return static_cast<int>(GetLastError());
}

std::string text_of_code(int code) {
    constexpr DWORD in_one_line = FORMAT_MESSAGE_MAX_WIDTH_MASK, user_language = 0;
    wchar_t text[2048];
    const DWORD length =
        FormatMessageW(FORMAT_MESSAGE_FROM_SYSTEM | FORMAT_MESSAGE_IGNORE_INSERTS | in_one_line, nullptr,
                       static_cast<DWORD>(code), user_language, text, std::size(text), nullptr);
    if (length == 0) return fmt::format("error {}", code);
    std::string reason(trim(path_to_text(std::wstring(text, length))));
    if (reason.ends_with('.')) reason.pop_back();
    return reason;
}

#else

constexpr int no_room[] = {ENOSPC}, denied[] = {EACCES}, missing[] = {ENOENT}, in_use[] = {ETXTBSY};

int last_system_code() {
    return errno;
}

std::string text_of_code(int code) {
    return std::system_category().message(code);
}

#endif

/// The C library may have other words than the system for the same error.
bool says(const Error& reason, std::errc condition, std::span<const int> codes) {
    return reason == reason_of(std::make_error_code(condition)) ||
           std::ranges::any_of(codes, [&](int code) { return reason.message == text_of_code(code); });
}

} // namespace

Error reason_of(const std::error_code& code) {
    return {code.category() == std::system_category() ? text_of_code(code.value()) : code.message()};
}

Result<void> result_of(const std::error_code& code) {
    if (code) return reason_of(code);
    return {};
}

Error last_system_error() {
    return {text_of_code(last_system_code())};
}

Error last_c_library_error() {
    return reason_of(last_c_library_code());
}

std::error_code last_c_library_code() {
#ifdef _WIN32
    if (_doserrno != 0) return {static_cast<int>(_doserrno), std::system_category()};
#endif
    return {errno, std::generic_category()};
}

bool is_disk_full(const Error& reason) {
    return says(reason, std::errc::no_space_on_device, no_room);
}

bool is_access_denied(const Error& reason) {
    return says(reason, std::errc::permission_denied, denied);
}

bool is_missing(const Error& reason) {
    return says(reason, std::errc::no_such_file_or_directory, missing);
}

bool is_in_use(const Error& reason) {
    return says(reason, std::errc::text_file_busy, in_use);
}

} // namespace base
