#include "base/machine.h"

#ifdef _WIN32
#include <windows.h>
#else
#include <fstream>
#include <string>
#endif

namespace base {

#ifdef _WIN32

std::optional<u64> available_memory() {
    MEMORYSTATUSEX status{};
    status.dwLength = sizeof status;
    if (!GlobalMemoryStatusEx(&status)) return std::nullopt;
    return status.ullAvailPhys;
}

#else

std::optional<u64> available_memory() {
    std::ifstream info("/proc/meminfo");
    for (std::string word; info >> word;) {
        u64 kibibytes = 0;
        if (word == "MemAvailable:" && info >> kibibytes) return kibibytes * 1024;
    }
    return std::nullopt;
}

#endif

} // namespace base
