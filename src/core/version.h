#pragma once

#include <string_view>

namespace core {

/// This program's. A saved state names it, and loads in no other: raise it when a field of its format
/// changes. What is saved by name (core/state/records/named_facts.h) needs no new version.
inline constexpr std::string_view version = "0.2.32";

} // namespace core
