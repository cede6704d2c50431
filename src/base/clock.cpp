#include "base/clock.h"

#include <algorithm>
#include <chrono>
#include <ctime>

namespace base {
namespace {

i64 utc_offset_seconds(std::time_t moment) {
    std::tm local{};
#ifdef _WIN32
    return localtime_s(&local, &moment) == 0 ? _mkgmtime(&local) - moment : 0;
#else
    return localtime_r(&moment, &local) ? local.tm_gmtoff : 0;
#endif
}

} // namespace

u64 local_time_ms() {
    using namespace std::chrono;
    const auto now = system_clock::now();
    const i64 utc_ms = duration_cast<milliseconds>(now.time_since_epoch()).count();
    return std::max<i64>(utc_ms + utc_offset_seconds(system_clock::to_time_t(now)) * 1000, 0);
}

} // namespace base
