// What the files of guest memory share among themselves.
#pragma once

#include "base/log/log.h"
#include "memory/memory.h"

namespace memory {

inline constexpr base::Log memory_log{"morvek_core::memory"};

/// Set a virtual page's entry in `fast_read` or `fast_write`, which is null while something watches the page.
void refresh_fast_read(Memory& memory, u32 page);
void refresh_fast_write(Memory& memory, u32 page);

/// Counts the physical page behind a page-table entry as changed; the entry may be null.
void invalidate_page_behind(Memory& memory, const u8* host_page);

} // namespace memory
