// What `FileMap` needs from the operating system: a file's bytes in memory, and zeros where the file has lost
// them.
#pragma once

#include <cstdio>

#include "base/result.h"
#include "base/types.h"

namespace base::file_view {

inline constexpr size_t page_size = 4096;

/// A range of addresses.
struct Range {
    uintptr_t start = 0, end = 0;

    bool has(uintptr_t address) const { return start <= address && address < end; }
};

/// `size` is the file's size, and not 0. The view outlives the open file.
Result<Range> open(std::FILE* file, size_t size);
void close(Range view);

/// From now on, every thread that meets an unreadable page, anywhere in the process, asks
/// `survive_lost_page`.
void watch_for_lost_pages();

/// Defined by `FileMap`. True when zeros have taken the page's place, and the thread can read on.
bool survive_lost_page(uintptr_t page);

/// Puts zeros in the page's place; false when the system refuses. On Windows the rest of the view is then
/// lost too, and gets its zeros when it is read.
bool put_zeros(Range view, uintptr_t page);

/// Makes pages that have got zeros count as lost again when they are next read. All lie in one view.
void take_zeros_back(Range pages);

} // namespace base::file_view
