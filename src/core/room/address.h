// The address by which consoles know each other. The room gives one to each of its members.
#pragma once

#include <array>
#include <string>

#include "base/types.h"

namespace core {

using MacAddress = std::array<u8, 6>;

/// Every member but the sender.
inline constexpr MacAddress broadcast_mac = {0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF};

/// "02:4D:4B:00:00:01".
std::string format_mac(const MacAddress& mac);

} // namespace core
