#pragma once

#include <string_view>

namespace core {

/// This program's version. A saved state loads only in the version that saved it, so raise this when a field
/// of the states' format changes. A new named fact (core/state/records/named_facts.h) needs no new version.
inline constexpr std::string_view version = "0.2.32";

} // namespace core
