// The loader's log target, which the front end's boot shares.
#pragma once

#include "base/log/log.h"

namespace core {

inline constexpr base::Log loader_log{"morvek_core::loader"};

} // namespace core
