#include "base/machine.h"

#include <algorithm>
#include <thread>

#ifdef _WIN32
#include <cwchar>

#include <windows.h>
#else
#include <fstream>
#include <string>

#include <malloc.h>
#include <sched.h>
#endif

#include <cpuid.h>
#include <fmt/format.h>

#include "base/frame_vector.h"
#include "base/text.h"

namespace base {

namespace {

/// Only cards of these makers count: others are found in servers and virtual machines.
void add_card(std::vector<std::string>& cards, unsigned vendor, unsigned device) {
    const std::string_view maker = vendor == 0x1002   ? "AMD"
                                   : vendor == 0x10DE ? "NVIDIA"
                                   : vendor == 0x8086 ? "Intel"
                                                      : "";
    const std::string card = fmt::format("{} {:04X}:{:04X}", maker, vendor, device);
    if (!maker.empty() && std::ranges::count(cards, card) == 0) cards.push_back(card);
}

} // namespace

#ifdef _WIN32

std::vector<std::string> graphics_cards() {
    std::vector<std::string> cards;
    DISPLAY_DEVICEW display{.cb = sizeof display};
    for (DWORD i = 0; EnumDisplayDevicesW(nullptr, i, &display, 0); ++i) {
        unsigned vendor = 0, device = 0;
        if (std::swscanf(display.DeviceID, L"PCI\\VEN_%x&DEV_%x", &vendor, &device) == 2)
            add_card(cards, vendor, device);
    }
    return cards;
}

std::optional<u64> available_memory() {
    MEMORYSTATUSEX status{};
    status.dwLength = sizeof status;
    if (!GlobalMemoryStatusEx(&status)) return std::nullopt;
    return status.ullAvailPhys;
}

std::string system_name() {
    return "Windows";
}

void keep_freed_memory() {}
void release_freed_memory() {
    release_frame_memory();
}

#else

std::vector<std::string> graphics_cards() {
    constexpr unsigned display_controller = 3;
    std::vector<std::string> cards;
    std::error_code unreadable;
    for (const auto& device : std::filesystem::directory_iterator("/sys/bus/pci/devices", unreadable)) {
        const auto number = [&](const char* name) {
            unsigned value = 0;
            std::ifstream(device.path() / name) >> std::hex >> value;
            return value;
        };
        if (number("class") >> 16 == display_controller) add_card(cards, number("vendor"), number("device"));
    }
    return cards;
}

void keep_freed_memory() {
    mallopt(M_MMAP_THRESHOLD, 16 << 20);
    mallopt(M_TRIM_THRESHOLD, 32 << 20);
}

void release_freed_memory() {
    release_frame_memory();
    malloc_trim(0);
}

std::optional<u64> available_memory() {
    std::ifstream info("/proc/meminfo");
    for (std::string word; info >> word;) {
        u64 kibibytes = 0;
        if (word == "MemAvailable:" && info >> kibibytes) return kibibytes * 1024;
    }
    return std::nullopt;
}

std::string system_name() {
    constexpr std::string_view key = "PRETTY_NAME=";
    std::ifstream release("/etc/os-release");
    for (std::string line; std::getline(release, line);) {
        if (!line.starts_with(key)) continue;
        const std::string name = line.substr(key.size());
        const bool quoted = name.size() >= 2 && name.starts_with('"') && name.ends_with('"');
        return quoted ? name.substr(1, name.size() - 2) : name;
    }
    return "Linux";
}

#endif

unsigned usable_cores() {
#ifndef _WIN32
    if (cpu_set_t allowed; sched_getaffinity(0, sizeof allowed, &allowed) == 0) return CPU_COUNT(&allowed);
#endif
    return std::max(1u, std::thread::hardware_concurrency());
}

std::optional<std::string> processor_name() {
    std::string brand;
    for (const unsigned function : {0x80000002, 0x80000003, 0x80000004}) {
        unsigned words[4]{};
        __get_cpuid(function, &words[0], &words[1], &words[2], &words[3]);
        brand.append(reinterpret_cast<const char*>(words), sizeof words);
    }
    std::erase(brand, '\0');
    const std::string name(trim(lossy_utf8(brand)));
    return name.empty() ? std::nullopt : std::optional(name);
}

} // namespace base
