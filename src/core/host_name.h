// Tells which names a title, a peer or a file may give to files on this computer.
#pragma once

#include <string_view>

#include "base/environment.h"

namespace core {

/// Whether `name`, as one element of a path, stands for a file or folder of exactly that name. On Windows it
/// could also mean a drive, a stream, a wildcard or a device, and dots and spaces at the end are dropped.
bool is_plain_host_name(std::string_view name, bool on_windows = base::on_windows);

} // namespace core
