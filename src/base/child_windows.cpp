#ifdef _WIN32

#include <windows.h>

#include <array>
#include <cstdlib>

#include "base/child.h"
#include "base/system_error.h"
#include "base/text.h"

namespace base {
namespace {

/// Keeps Windows from looking for programs and libraries in the current folder: a game may have been
/// downloaded to it, with a gcc.exe beside it. The programs that we start inherit this.
[[maybe_unused]] const bool current_folder_is_passed_over =
    SetEnvironmentVariableW(L"NoDefaultCurrentDirectoryInExePath", L"1") && SetDllDirectoryW(L"");

struct HandleCloser {
    void operator()(HANDLE handle) const { CloseHandle(handle); }
};
using Handle = std::unique_ptr<void, HandleCloser>;

Handle open_inheritable(const wchar_t* name, DWORD disposition, DWORD flags) {
    SECURITY_ATTRIBUTES inheritable{sizeof inheritable, nullptr, TRUE};
    HANDLE file = CreateFileW(name, GENERIC_READ | GENERIC_WRITE,
                              FILE_SHARE_READ | FILE_SHARE_WRITE | FILE_SHARE_DELETE, &inheritable,
                              disposition, flags, nullptr);
    return Handle(file == INVALID_HANDLE_VALUE ? nullptr : file);
}

/// A file that is deleted when its last handle closes. Unlike a pipe it never fills up, so nobody has to
/// drain it.
Handle open_stream() {
    wchar_t folder[MAX_PATH + 1];
    wchar_t name[MAX_PATH + 1];
    if (!GetTempPathW(MAX_PATH + 1, folder) || !GetTempFileNameW(folder, L"out", 0, name)) return nullptr;
    return open_inheritable(name, CREATE_ALWAYS, FILE_ATTRIBUTE_TEMPORARY | FILE_FLAG_DELETE_ON_CLOSE);
}

std::string read_stream(const Handle& stream) {
    SetFilePointer(stream.get(), 0, nullptr, FILE_BEGIN);
    std::string text;
    char buffer[16384];
    for (DWORD got = 0; ReadFile(stream.get(), buffer, sizeof buffer, &got, nullptr) && got > 0;)
        text.append(buffer, got);
    return text;
}

/// Makes a job whose processes all end when its handle is closed. The system closes it however this program
/// ends.
Handle create_job() {
    Handle job(CreateJobObjectW(nullptr, nullptr));
    JOBOBJECT_EXTENDED_LIMIT_INFORMATION limits{};
    limits.BasicLimitInformation.LimitFlags = JOB_OBJECT_LIMIT_KILL_ON_JOB_CLOSE;
    if (job && SetInformationJobObject(job.get(), JobObjectExtendedLimitInformation, &limits, sizeof limits))
        return job;
    return nullptr;
}

/// A child splits its command line itself; this is the inverse of the C runtime's rule, by which
/// backslashes are special only before a quote.
std::wstring quoted(const std::wstring& word) {
    if (!word.empty() && word.find_first_of(L" \t\n\v\"") == std::wstring::npos) return word;
    std::wstring text = L"\"";
    size_t backslashes = 0;
    for (const wchar_t c : word) {
        if (c == L'"') text.append(backslashes + 1, L'\\');
        backslashes = c == L'\\' ? backslashes + 1 : 0;
        text += c;
    }
    text.append(backslashes, L'\\');
    return text + L'"';
}

std::wstring command_line(const Command& command) {
    std::wstring line = L'"' + std::filesystem::path(command.program).make_preferred().native() + L'"';
    for (const std::string& arg : command.args) line += L' ' + quoted(text_to_path(arg).native());
    return line;
}

/// This program's environment with `changes` applied. The system wants the variables sorted by name, each
/// with a zero behind it, and one more zero at the end.
std::wstring environment_with(const std::map<std::string, std::string>& changes) {
    std::map<std::string, std::wstring> by_name;
    const std::unique_ptr<wchar_t, decltype(&FreeEnvironmentStringsW)> ours(GetEnvironmentStringsW(),
                                                                            FreeEnvironmentStringsW);
    for (const wchar_t* entry = ours.get(); entry && *entry; entry += std::wcslen(entry) + 1) {
        const std::wstring text = entry;
        by_name[ascii_upper(path_to_text(text.substr(0, text.find(L'=', 1))))] = text;
    }
    for (const auto& [name, value] : changes)
        by_name[ascii_upper(name)] = text_to_path(name + '=' + value).native();
    std::wstring all;
    for (const auto& [name, entry] : by_name) all += entry + L'\0';
    return all + L'\0';
}

/// Hands a child its own three streams only, not those of children that other threads are starting.
class StartupInfo {
public:
    explicit StartupInfo(std::array<HANDLE, 3> streams) : inherited(streams) {
        SIZE_T size = 0;
        InitializeProcThreadAttributeList(nullptr, 1, 0, &size);
        attributes.resize(size);
        info.lpAttributeList = reinterpret_cast<LPPROC_THREAD_ATTRIBUTE_LIST>(attributes.data());
        InitializeProcThreadAttributeList(info.lpAttributeList, 1, 0, &size);
        UpdateProcThreadAttribute(info.lpAttributeList, 0, PROC_THREAD_ATTRIBUTE_HANDLE_LIST,
                                  inherited.data(), sizeof inherited, nullptr, nullptr);
        info.StartupInfo.cb = sizeof info;
        info.StartupInfo.dwFlags = STARTF_USESTDHANDLES;
        info.StartupInfo.hStdInput = streams[0];
        info.StartupInfo.hStdOutput = streams[1];
        info.StartupInfo.hStdError = streams[2];
    }
    StartupInfo(const StartupInfo&) = delete;
    ~StartupInfo() { DeleteProcThreadAttributeList(info.lpAttributeList); }

    STARTUPINFOW* get() { return &info.StartupInfo; }

private:
    std::array<HANDLE, 3> inherited;
    std::vector<u8> attributes;
    STARTUPINFOEXW info{};
};

} // namespace

struct Child::Handles {
    Handle input = open_inheritable(L"NUL", OPEN_EXISTING, 0);
    Handle output = open_stream();
    Handle errors = open_stream();
    Handle job = create_job();
    Handle process;
};

Child::Child(std::unique_ptr<Handles> opened) : handles(std::move(opened)) {}
Child::Child(Child&&) noexcept = default;
Child::~Child() = default;

Result<Child> Child::start(const Command& command) {
    auto handles = std::make_unique<Handles>();
    if (!handles->input || !handles->output || !handles->errors || !handles->job) return last_system_error();

    // The child starts suspended, so that it is in the job before it can start anything itself.
    DWORD flags =
        CREATE_SUSPENDED | CREATE_NO_WINDOW | CREATE_UNICODE_ENVIRONMENT | EXTENDED_STARTUPINFO_PRESENT;
    if (command.low_priority) flags |= BELOW_NORMAL_PRIORITY_CLASS;
    StartupInfo startup({handles->input.get(), handles->output.get(), handles->errors.get()});
    std::wstring line = command_line(command), environment = environment_with(command.environment);
    const wchar_t* folder = command.working_dir.empty() ? nullptr : command.working_dir.c_str();
    PROCESS_INFORMATION started{};
    if (!CreateProcessW(nullptr, line.data(), nullptr, nullptr, TRUE, flags, environment.data(), folder,
                        startup.get(), &started))
        return last_system_error();

    handles->process.reset(started.hProcess);
    const Handle thread(started.hThread);
    AssignProcessToJobObject(handles->job.get(), started.hProcess);
    ResumeThread(thread.get());
    return Child(std::move(handles));
}

bool Child::wait(std::chrono::milliseconds patience) {
    return WaitForSingleObject(handles->process.get(), static_cast<DWORD>(patience.count())) != WAIT_TIMEOUT;
}

std::chrono::milliseconds Child::processor_time() const {
    using Units = std::chrono::duration<i64, std::ratio<1, 10'000'000>>;
    JOBOBJECT_BASIC_ACCOUNTING_INFORMATION used{};
    QueryInformationJobObject(handles->job.get(), JobObjectBasicAccountingInformation, &used, sizeof used,
                              nullptr);
    return std::chrono::duration_cast<std::chrono::milliseconds>(
        Units(used.TotalUserTime.QuadPart + used.TotalKernelTime.QuadPart));
}

FinishedProcess Child::finish() {
    HANDLE process = handles->process.get();
    TerminateJobObject(handles->job.get(), 1);
    if (!wait({})) TerminateProcess(process, 1); // in case the job did not take it
    WaitForSingleObject(process, INFINITE);

    DWORD code = 0;
    GetExitCodeProcess(process, &code);
    return {.code = code, .output = read_stream(handles->output), .errors = read_stream(handles->errors)};
}

u32 own_process_id() {
    return GetCurrentProcessId();
}

void end_own_process(int code) {
    TerminateProcess(GetCurrentProcess(), static_cast<UINT>(code));
    std::abort(); // it never gets here
}

Result<void> launch_process(const Command& command) {
    std::wstring line = command_line(command);
    STARTUPINFOW startup{.cb = sizeof startup};
    PROCESS_INFORMATION started{};
    if (!CreateProcessW(nullptr, line.data(), nullptr, nullptr, FALSE, 0, nullptr, nullptr, &startup,
                        &started))
        return last_system_error();
    CloseHandle(started.hThread);
    CloseHandle(started.hProcess);
    return {};
}

} // namespace base

#endif
