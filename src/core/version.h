#pragma once

#include <string_view>

namespace core {

/// This program's. A saved state names it, and loads in no other.
inline constexpr std::string_view version = "0.2.32";

} // namespace core
