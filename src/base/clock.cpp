#include "base/clock.h"

#include <algorithm>
#include <chrono>
#include <ctime>

#ifdef _WIN32
#include <windows.h>
#endif

namespace base {
namespace {

#ifdef _WIN32

/// The C library would take the zone from the variable TZ, and misread what Unix shells put there.
i64 utc_offset_seconds(std::time_t) {
    TIME_ZONE_INFORMATION zone{};
    const bool is_summer = GetTimeZoneInformation(&zone) == TIME_ZONE_ID_DAYLIGHT;
    return -60 * (zone.Bias + (is_summer ? zone.DaylightBias : zone.StandardBias));
}

#else

i64 utc_offset_seconds(std::time_t moment) {
    std::tm local{};
    return localtime_r(&moment, &local) ? local.tm_gmtoff : 0;
}

#endif

} // namespace

u64 local_time_ms() {
    using namespace std::chrono;
    const auto now = system_clock::now();
    const i64 utc_ms = duration_cast<milliseconds>(now.time_since_epoch()).count();
    return std::max<i64>(utc_ms + utc_offset_seconds(system_clock::to_time_t(now)) * 1000, 0);
}

} // namespace base
