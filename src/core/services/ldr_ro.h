// "ldr:ro", through which a title loads and unloads its relocatable modules. The service decides where a
// module lies, has it linked there (core/cro/registry.h), and keeps the title's buffer in step with a module
// that it moved.
#pragma once

#include <map>

#include "core/ipc/ipc.h"

namespace core {

/// Pages of the system region that hold a module in place of the title's buffer.
struct CroCopy {
    /// The title's buffer, which gets the image back after loading and after unloading.
    u32 buffer = 0;
    u32 physical_address = 0;
    /// In whole pages.
    u32 mapped_length = 0;
    /// What trimming left of the module.
    u32 size = 0;
};

struct LdrRoState {
    /// By the module's address. A load that failed leaves its copy here until the next load or unload there.
    std::map<u32, CroCopy> copies;
};

bool ldr_ro_handle(System& system, CommandBuffer request, u32 header);

} // namespace core
