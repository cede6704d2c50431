// Names that a title, a peer or a file may choose on this computer.
#pragma once

#include <string_view>

#include "base/environment.h"

namespace core {

/// Whether the host takes one element of a path as the name that it is. Windows also has drives, streams,
/// wildcards and devices, and drops dots and spaces at the end.
bool is_plain_host_name(std::string_view name, bool on_windows = base::on_windows);

} // namespace core
