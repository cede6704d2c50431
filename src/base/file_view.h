// The system's side of `FileMap`: a file's bytes in memory, and zeros where it has lost them.
#pragma once

#include <cstdio>

#include "base/result.h"
#include "base/types.h"

namespace base::file_view {

inline constexpr size_t page_size = 4096;

/// Of addresses.
struct Range {
    uintptr_t start = 0, end = 0;

    bool has(uintptr_t address) const { return start <= address && address < end; }
};

/// `size` is the file's, and not 0. The view outlives the open file.
Result<Range> open(std::FILE* file, size_t size);
void close(Range view);

/// From now on, every thread that meets an unreadable page, anywhere in the process, asks
/// `survive_lost_page`.
void watch_for_lost_pages();

/// The answer of `FileMap`: true when zeros have taken the page's place, and the thread can read on.
bool survive_lost_page(uintptr_t page);

/// False when the system refuses. The rest of the view may be lost with its page.
bool put_zeros(Range view, uintptr_t page);

/// Pages of one view that have zeros count as lost again when they are next read.
void take_zeros_back(Range pages);

} // namespace base::file_view
