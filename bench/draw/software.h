// Whole frames, from their command lists to guest memory, without a renderer.
#pragma once

#include <span>
#include <string>

#include "base/result.h"

/// Prints a row for each frame, beside what the command `other` prints for it.
base::Result<void> time_software(std::span<const std::string> other);
