#pragma once

#include <string_view>

namespace core {

/// This program's. A saved state names it, and loads in no other: raise it with every change of what is
/// saved. Then also drop what bends new facts into the old format, and give them places of their own:
///   services/gsp/gsp.h       work that is yet to be reported, as `gx_commands`
inline constexpr std::string_view version = "0.2.32";

} // namespace core
