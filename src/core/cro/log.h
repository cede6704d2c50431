// The module linker's log target.
#pragma once

#include "base/log/log.h"

namespace core {

inline constexpr base::Log cro_log{"morvek_core::cro"};

} // namespace core
