#include "base/console.h"

#ifdef _WIN32
#include <fcntl.h>
#include <io.h>
#include <windows.h>
#else
#include <csignal>
#include <fcntl.h>
#include <unistd.h>
#endif

#include <cerrno>

#include <fmt/format.h>

#include "base/text.h"

namespace base {

#ifdef _WIN32

namespace {

/// Null for a stream that goes to a file, to a pipe or nowhere.
HANDLE console_of(std::FILE* stream) {
    const auto handle = reinterpret_cast<HANDLE>(_get_osfhandle(_fileno(stream)));
    DWORD mode = 0;
    return GetConsoleMode(handle, &mode) ? handle : nullptr;
}

/// Writes UTF-16: a console reads bytes in its code page, and to change that would last beyond this program's
/// end. False when the stream does not go to a console.
bool show_in_console(std::FILE* stream, std::string_view text) {
    const HANDLE console = console_of(stream);
    if (!console) return false;
    const std::u16string units = to_utf16(text);
    DWORD ignored = 0;
    WriteConsoleW(console, units.data(), static_cast<DWORD>(units.size()), &ignored, nullptr);
    return true;
}

int write_some(std::FILE* stream, std::string_view text) {
    return _write(_fileno(stream), text.data(), static_cast<unsigned>(text.size()));
}

} // namespace

void prepare_console() {
    for (std::FILE* stream : {stdout, stderr}) _setmode(_fileno(stream), _O_BINARY);
}

void close_own_console() {
    DWORD ours = 0;
    if (GetConsoleProcessList(&ours, 1) != 1) return;
    // The streams go nowhere from here on. Otherwise the next file to be opened could get the closed
    // console's handle, and with it the text for the console.
    const int nowhere = _open("NUL", _O_RDWR | _O_BINARY);
    constexpr DWORD places[] = {STD_INPUT_HANDLE, STD_OUTPUT_HANDLE, STD_ERROR_HANDLE};
    for (std::FILE* stream : {stdin, stdout, stderr}) {
        if (!console_of(stream)) continue;
        _dup2(nowhere, _fileno(stream));
        // `FreeConsole` would close whatever handle is set there.
        SetStdHandle(places[_fileno(stream)], nullptr);
    }
    _close(nowhere);
    FreeConsole();
}

bool shows_colors(std::FILE* stream) {
    DWORD mode = 0;
    return GetConsoleMode(console_of(stream), &mode) && (mode & ENABLE_VIRTUAL_TERMINAL_PROCESSING) != 0;
}

#else

void prepare_console() {
    std::signal(SIGPIPE, SIG_IGN);
    // The next file to be opened would get the number of a closed stream, and with it that stream's text.
    for (const int stream : {STDIN_FILENO, STDOUT_FILENO, STDERR_FILENO})
        if (fcntl(stream, F_GETFD) < 0) open("/dev/null", O_RDWR);
}

void close_own_console() {}

namespace {

bool show_in_console(std::FILE*, std::string_view) {
    return false;
}

ssize_t write_some(std::FILE* stream, std::string_view text) {
    return write(fileno(stream), text.data(), text.size());
}

} // namespace

bool shows_colors(std::FILE* stream) {
    return isatty(fileno(stream)) != 0;
}

#endif

void print_text(std::FILE* stream, std::string_view text) {
    if (show_in_console(stream, text)) return;
    std::fwrite(text.data(), 1, text.size(), stream);
    std::fflush(stream);
}

void write_past_lock(std::FILE* stream, std::string_view text) {
    if (show_in_console(stream, text)) return;
    while (!text.empty()) {
        const auto written = write_some(stream, text);
        if (written > 0)
            text.remove_prefix(written);
        else if (written == 0 || errno != EINTR)
            return;
    }
}

void print_line(std::FILE* stream, std::string_view line) {
    fmt::memory_buffer whole;
    whole.append(line);
    whole.push_back('\n');
    print_text(stream, {whole.data(), whole.size()});
}

} // namespace base
