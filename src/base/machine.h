// What computer this is, and how much memory and how many cores it has to offer.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "base/types.h"

namespace base {

/// Bytes of physical memory that could be had now without swapping; nothing when the system does not say.
std::optional<u64> available_memory();

/// The cores that this process may run on; at least 1.
unsigned usable_cores();

/// Drawing takes and frees megabytes in every frame. After this call Linux's C library keeps them, instead of
/// giving them back to the system, which would have to supply every page again.
void keep_freed_memory();

/// Gives the system back what frame vectors and the C library have kept, for when much was freed that is not
/// needed again soon. The library has a heap for each thread, and by itself never shrinks one below its last
/// block in use.
void release_freed_memory();

/// "Windows", or what the Linux distribution calls itself.
std::string system_name();

/// As the processor itself gives it: "AMD Ryzen 5 3600 6-Core Processor".
std::optional<std::string> processor_name();

/// The graphics cards that can draw 3D, with a driver or without, by maker and number: "NVIDIA 10DE:1C82". A
/// virtual machine's emulated card does not count.
std::vector<std::string> graphics_cards();

} // namespace base
