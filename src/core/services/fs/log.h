// The file-system service's log targets.
#pragma once

#include "base/log/log.h"

namespace core {

inline constexpr base::Log fs_log{"morvek_core::services::fs"};
inline constexpr base::Log host_archive_log{"morvek_core::services::host_archive"};

} // namespace core
