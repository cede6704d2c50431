#include "base/machine.h"

#include <algorithm>
#include <thread>

#ifdef _WIN32
#include <windows.h>
#else
#include <fstream>
#include <string>

#include <sched.h>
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

unsigned usable_cores() {
#ifndef _WIN32
    if (cpu_set_t allowed; sched_getaffinity(0, sizeof allowed, &allowed) == 0) return CPU_COUNT(&allowed);
#endif
    return std::max(1u, std::thread::hardware_concurrency());
}

} // namespace base
