// Windows refuses a file that another program has open, and virus scanners, backups and cloud folders open
// whatever was just written. Each call here waits for them, half a second at most.
#ifdef _WIN32

#include <io.h>
#include <windows.h>
#include <winternl.h>

#include <algorithm>
#include <chrono>
#include <functional>
#include <set>
#include <thread>

#include "base/files_system.h"
#include "base/guarded.h"
#include "base/system_error.h"

namespace base {
namespace {

using namespace std::chrono_literals;
using Path = std::filesystem::path;

constexpr auto patience = 500ms, pause = 5ms;
constexpr DWORD shared_with_everybody = FILE_SHARE_READ | FILE_SHARE_WRITE | FILE_SHARE_DELETE;

/// Allows paths of more than 260 characters. Windows allows them to a program whose manifest asks for it, but
/// only where the registry agrees, which it mostly does not. Once a program runs, only this mark of its
/// process counts.
[[maybe_unused]] const bool takes_long_paths = [] {
    constexpr BYTE long_path_aware = 0x80;
    NtCurrentTeb()->ProcessEnvironmentBlock->Reserved2[0] |= long_path_aware;
    return true;
}();

/// The files that were waited for in vain. Whoever holds a file for that long may do so for hours, so there
/// is no more waiting for it until it has been free.
Guarded<std::set<std::wstring>> given_up;

std::error_code system_code(DWORD code) {
    return {static_cast<int>(code), std::system_category()};
}

bool is_in_use(const std::error_code& code) {
    return code == system_code(ERROR_SHARING_VIOLATION) || code == system_code(ERROR_USER_MAPPED_FILE);
}

/// Repeats `attempt`, which gives the reason why it failed, while another program is in its way.
Result<void> insist(const Path& path, const std::function<std::error_code()>& attempt) {
    const bool was_in_vain = given_up.with([&](const auto& files) { return files.contains(path.native()); });
    const auto deadline = std::chrono::steady_clock::now() + (was_in_vain ? 0ms : patience);
    std::error_code code = attempt();
    for (; is_in_use(code) && std::chrono::steady_clock::now() < deadline; code = attempt())
        std::this_thread::sleep_for(pause);

    given_up.with([&](auto& files) {
        if (is_in_use(code))
            files.insert(path.native());
        else
            files.erase(path.native());
    });
    return result_of(code);
}

/// Windows also denies access when an open file is to be replaced, a mapped one removed, or a folder moved
/// with an open file in it. If this program may delete the thing, the answer is changed to "in use", so that
/// `insist` tries again.
std::error_code denied_or_in_use(const std::error_code& code, const Path& path) {
    if (code != system_code(ERROR_ACCESS_DENIED)) return code;
    const DWORD attributes = GetFileAttributesW(path.c_str());
    if (attributes == INVALID_FILE_ATTRIBUTES || (attributes & FILE_ATTRIBUTE_READONLY)) return code;

    const HANDLE file = CreateFileW(path.c_str(), DELETE, shared_with_everybody, nullptr, OPEN_EXISTING,
                                    FILE_FLAG_BACKUP_SEMANTICS, nullptr);
    if (file == INVALID_HANDLE_VALUE) return system_code(GetLastError());
    CloseHandle(file);
    return system_code(ERROR_SHARING_VIOLATION);
}

/// Opens a file or a folder for reading and writing.
Result<HANDLE> open_handle(const Path& path, DWORD shared, DWORD disposition) {
    HANDLE opened = INVALID_HANDLE_VALUE;
    TRY(insist(path, [&] {
        opened = CreateFileW(path.c_str(), GENERIC_READ | GENERIC_WRITE, shared, nullptr, disposition,
                             FILE_FLAG_BACKUP_SEMANTICS, nullptr);
        return opened != INVALID_HANDLE_VALUE ? std::error_code() : system_code(GetLastError());
    }));
    return opened;
}

/// A removed file keeps its name until the last program has closed it.
std::error_code name_is_free(const Path& path) {
    const bool gone =
        GetFileAttributesW(path.c_str()) == INVALID_FILE_ATTRIBUTES && GetLastError() != ERROR_ACCESS_DENIED;
    return gone ? std::error_code() : system_code(ERROR_SHARING_VIOLATION);
}

} // namespace

Result<File> open_file(const Path& path, std::string_view mode) {
    const std::wstring not_inherited = std::wstring(mode.begin(), mode.end()) + L'N';
    File file;
    TRY(insist(path, [&] {
        file.reset(_wfopen(path.c_str(), not_inherited.c_str()));
        return file ? std::error_code() : last_c_library_code();
    }));
    return file;
}

Result<File> create_movable_file(const Path& path) {
    const auto created = open_handle(path, FILE_SHARE_READ | FILE_SHARE_DELETE, CREATE_ALWAYS);
    TRY(created);
    return File(_fdopen(_open_osfhandle(reinterpret_cast<intptr_t>(*created), 0), "wb"));
}

Result<File> open_movable_file(const Path& path) {
    const auto opened = open_handle(path, shared_with_everybody, OPEN_EXISTING);
    TRY(opened);
    return File(_fdopen(_open_osfhandle(reinterpret_cast<intptr_t>(*opened), 0), "r+b"));
}

bool seek_file(std::FILE* file, u64 offset) {
    return _fseeki64(file, static_cast<i64>(offset), SEEK_SET) == 0;
}

Result<void> write_to_disk(std::FILE* file) {
    if (_commit(_fileno(file)) != 0) return last_c_library_error();
    return {};
}

Result<void> write_names_to_disk(const Path& folder) {
    const auto opened = open_handle(folder, shared_with_everybody, OPEN_EXISTING);
    TRY(opened);
    // Only some file systems can do this; the others write names at once.
    FlushFileBuffers(*opened);
    CloseHandle(*opened);
    return {};
}

Result<void> resize(const Path& path, u64 size) {
    return insist(path, [&] {
        std::error_code code;
        std::filesystem::resize_file(path, size, code);
        return code ? last_c_library_code() : code;
    });
}

Result<u64> time_of_last_write(const Path& path) {
    WIN32_FILE_ATTRIBUTE_DATA data;
    if (!GetFileAttributesExW(path.c_str(), GetFileExInfoStandard, &data)) return last_system_error();
    return u64(data.ftLastWriteTime.dwHighDateTime) << 32 | data.ftLastWriteTime.dwLowDateTime;
}

/// Files with holes are rare on Windows, where a program has to ask for them.
u64 size_on_disk(const Path& path) {
    return size_of_file(path).value_or(0);
}

Result<void> rename_file(const Path& from, const Path& to) {
    return insist(to, [&] {
        if (MoveFileExW(from.c_str(), to.c_str(), MOVEFILE_REPLACE_EXISTING | MOVEFILE_COPY_ALLOWED))
            return std::error_code();
        const std::error_code code = system_code(GetLastError());
        return is_folder(to) ? code : denied_or_in_use(code, path_exists(to) ? to : from);
    });
}

Result<void> remove_entry(const Path& path) {
    TRY(insist(path, [&] {
        std::error_code code;
        std::filesystem::remove(path, code);
        return denied_or_in_use(code, path);
    }));
    std::ignore = insist(path, [&] { return name_is_free(path); });
    return {};
}

Result<void> require_write_access(const Path& path) {
    const HANDLE file = CreateFileW(path.c_str(), GENERIC_WRITE, shared_with_everybody, nullptr,
                                    OPEN_EXISTING, FILE_FLAG_BACKUP_SEMANTICS, nullptr);
    if (file == INVALID_HANDLE_VALUE)
        return GetLastError() == ERROR_ACCESS_DENIED ? last_system_error() : Result<void>();
    CloseHandle(file);
    return {};
}

/// A new file has those of its folder.
void copy_access(const Path&, const Path&) {}

Result<EntryKind> find_entry(const Path& path) {
    constexpr DWORD answers[] = {ERROR_FILE_NOT_FOUND, ERROR_PATH_NOT_FOUND, ERROR_ACCESS_DENIED,
                                 ERROR_INVALID_NAME, ERROR_BAD_PATHNAME};
    const DWORD attributes = GetFileAttributesW(path.c_str());
    if (attributes == INVALID_FILE_ATTRIBUTES) {
        if (std::ranges::find(answers, GetLastError()) == std::end(answers)) return last_system_error();
        return EntryKind::none;
    }
    const EntryKind plain = attributes & FILE_ATTRIBUTE_DIRECTORY ? EntryKind::folder : EntryKind::file;
    if (!(attributes & FILE_ATTRIBUTE_REPARSE_POINT)) return plain;
    WIN32_FIND_DATAW found;
    const HANDLE search = FindFirstFileW(path.c_str(), &found);
    if (search == INVALID_HANDLE_VALUE) return EntryKind::none;
    FindClose(search);
    return IsReparseTagNameSurrogate(found.dwReserved0) ? EntryKind::link : plain;
}

/// The C++ library cannot do this: given a path of more than 260 characters, it lists the working folder.
Result<std::vector<Path>> read_folder(const Path& path) {
    if (GetFileAttributesW(path.c_str()) == INVALID_FILE_ATTRIBUTES) return last_system_error();
    WIN32_FIND_DATAW found;
    const HANDLE search = FindFirstFileW((path / L"*").c_str(), &found);
    std::vector<Path> entries;
    for (bool more = search != INVALID_HANDLE_VALUE; more; more = FindNextFileW(search, &found)) {
        const std::wstring_view name = found.cFileName;
        if (name != L"." && name != L"..") entries.push_back(path / name);
    }
    const std::error_code end = system_code(GetLastError());
    if (search != INVALID_HANDLE_VALUE) FindClose(search);
    // An empty disk has not even the entry "." in it.
    if (end != system_code(ERROR_NO_MORE_FILES) && end != system_code(ERROR_FILE_NOT_FOUND))
        return reason_of(end);
    return entries;
}

Result<Path> follow_links(const Path& path) {
    const HANDLE end = CreateFileW(path.c_str(), 0, shared_with_everybody, nullptr, OPEN_EXISTING,
                                   FILE_FLAG_BACKUP_SEMANTICS, nullptr);
    if (end == INVALID_HANDLE_VALUE) return last_system_error();
    std::wstring name(0x8000, L'\0');
    const DWORD length = GetFinalPathNameByHandleW(end, name.data(), static_cast<DWORD>(name.size()), 0);
    const Error failure = last_system_error();
    CloseHandle(end);
    if (length == 0 || length >= name.size()) return failure;
    name.resize(length);
    return Path(name);
}

} // namespace base

#endif
