/*
 * Defines one log for saves, shared by whatever includes it.
 */
#pragma once

#include "base/log/log.h"

namespace core {

inline constexpr base::Log saves_log{"morvek_core::saves"};

} // namespace core
