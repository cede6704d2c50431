// The module linker's log target.
#pragma once

#include "base/log/log.h"

inline constexpr base::Log cro_log{"morvek_core::cro"};
