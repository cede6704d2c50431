// Explains why the processor draws the 3D instead of a GPU. Main thread only.
#pragma once

#include <string>
#include <vector>

namespace display {

/// A sentence for each GPU that the computer has, on why it does not draw the 3D. Empty when there is none,
/// as in most virtual machines.
std::vector<std::string> reasons_of_idle_gpus();

} // namespace display
