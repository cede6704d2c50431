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

namespace base {

#ifdef _WIN32

void prepare_console() {
    SetConsoleOutputCP(CP_UTF8);
    for (std::FILE* stream : {stdout, stderr}) _setmode(_fileno(stream), _O_BINARY);
}

namespace {

int write_some(std::FILE* stream, std::string_view text) {
    return _write(_fileno(stream), text.data(), static_cast<unsigned>(text.size()));
}

} // namespace

bool shows_colors(std::FILE* stream) {
    const auto console = reinterpret_cast<HANDLE>(_get_osfhandle(_fileno(stream)));
    DWORD mode = 0;
    return GetConsoleMode(console, &mode) && (mode & ENABLE_VIRTUAL_TERMINAL_PROCESSING) != 0;
}

#else

void prepare_console() {
    std::signal(SIGPIPE, SIG_IGN);
    // The next file to be opened would get a closed stream's number, and with it that stream's text.
    for (const int stream : {STDIN_FILENO, STDOUT_FILENO, STDERR_FILENO})
        if (fcntl(stream, F_GETFD) < 0) open("/dev/null", O_RDWR);
}

namespace {

ssize_t write_some(std::FILE* stream, std::string_view text) {
    return write(fileno(stream), text.data(), text.size());
}

} // namespace

bool shows_colors(std::FILE* stream) {
    return isatty(fileno(stream)) != 0;
}

#endif

void print_text(std::FILE* stream, std::string_view text) {
    std::fwrite(text.data(), 1, text.size(), stream);
    std::fflush(stream);
}

void write_past_lock(std::FILE* stream, std::string_view text) {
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
