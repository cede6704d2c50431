/*
 * Formats an address byte by byte: `fmt::join` applies the two-digit hexadecimal format to each.
 */
#include "core/room/address.h"

#include <fmt/format.h>

namespace core {

std::string format_mac(const MacAddress& mac) {
    return fmt::format("{:02X}", fmt::join(mac, ":"));
}

} // namespace core
