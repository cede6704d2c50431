/*
 * Writes the current call stack as text, one line a frame. `capture` collects return addresses,
 * `module_at` finds the program or library around each, and `place_of` adds function and line
 * where libbacktrace is built in. The first two have a version for Windows and one for other
 * systems.
 */
#include "base/log/backtrace.h"

#include <array>
#include <cstdlib>
#include <filesystem>
#include <memory>
#include <vector>

#ifdef _WIN32
#include <windows.h>
#else
#include <cxxabi.h>
#include <dlfcn.h>
#include <execinfo.h>
#endif
#ifdef MORVEK_HAS_LIBBACKTRACE
#include <backtrace.h>
#endif

#include <fmt/format.h>

#include "base/text.h"

namespace base {
namespace {

using Frames = std::array<void*, 64>;

// The defaults serve addresses in no known module: with a start of 0, the printed offset is the
// address itself.
struct Module {
    std::filesystem::path file = "?";
    uintptr_t start = 0;
};

#ifdef _WIN32

size_t capture(Frames& frames) {
    return CaptureStackBackTrace(0, frames.size(), frames.data(), nullptr);
}

Module module_at(void* address) {
    // The count of users stays unchanged, so there is no handle to release.
    constexpr DWORD flags =
        GET_MODULE_HANDLE_EX_FLAG_FROM_ADDRESS | GET_MODULE_HANDLE_EX_FLAG_UNCHANGED_REFCOUNT;
    HMODULE module = nullptr;
    if (!GetModuleHandleExW(flags, static_cast<LPCWSTR>(address), &module)) return {};
    wchar_t name[MAX_PATH + 1] = {};
    GetModuleFileNameW(module, name, MAX_PATH);
    return {name, reinterpret_cast<uintptr_t>(module)};
}

#else

size_t capture(Frames& frames) {
    return backtrace(frames.data(), frames.size());
}

Module module_at(void* address) {
    Dl_info found{};
    if (!dladdr(address, &found) || !found.dli_fname) return {};
    return {found.dli_fname, reinterpret_cast<uintptr_t>(found.dli_fbase)};
}

#endif

#ifdef MORVEK_HAS_LIBBACKTRACE

/// libbacktrace calls this for each function that was inlined at the address, the innermost first, and at
/// last for the real function. Only the last text is kept.
int note_place(void* place, uintptr_t, const char* file, int line, const char* function) {
    // A result of 0 tells libbacktrace to go on.
    if (!file || !function) return 0;
    // The readable name is allocated with `malloc`, hence `std::free`. It is null for names that
    // are not mangled, such as those of C functions; then the name is printed as it is.
    const std::unique_ptr<char, void (*)(void*)> readable(
        abi::__cxa_demangle(function, nullptr, nullptr, nullptr), std::free);
    *static_cast<std::string*>(place) =
        fmt::format(" {} at {}:{}", readable ? readable.get() : function, file, line);
    return 0;
}

std::string place_of(uintptr_t return_address) {
    constexpr auto ignore_error = [](void*, const char*, int) {};
    // Kept for the whole run, since libbacktrace has no way to free a state.
    static backtrace_state* const debug_info = backtrace_create_state(nullptr, true, ignore_error, nullptr);
    std::string place;
    // A return address points behind the call, which may already be another line or function; one
    // byte less lies within the call.
    if (debug_info) backtrace_pcinfo(debug_info, return_address - 1, note_place, ignore_error, &place);
    return place;
}

#else

std::string place_of(uintptr_t) {
    return {};
}

#endif

} // namespace

std::string backtrace_text() {
    Frames frames;
    const size_t count = capture(frames);
    std::vector<std::string> lines;
    for (size_t i = 0; i < count; ++i) {
        const auto address = reinterpret_cast<uintptr_t>(frames[i]);
        const Module module = module_at(frames[i]);
        // The offset does not depend on where the module was loaded, so it can be looked up in the
        // file later.
        lines.push_back(fmt::format("{:4}: {}+0x{:x}{}", i, path_to_text(module.file.filename()),
                                    address - module.start, place_of(address)));
    }
    return fmt::to_string(fmt::join(lines, "\n"));
}

} // namespace base
