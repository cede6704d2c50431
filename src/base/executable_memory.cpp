#include "base/executable_memory.h"

#include <algorithm>

#ifdef _WIN32
#include <windows.h>
#else
#include <sys/mman.h>
#endif

#include "base/system_error.h"

namespace base {

Result<ExecutableMemory> ExecutableMemory::copy_of(std::span<const u8> code) {
    ExecutableMemory memory(code.size());
    u8* start = memory.pages.data();
    std::ranges::copy(code, start);
#ifdef _WIN32
    DWORD before = 0;
    if (!VirtualProtect(start, code.size(), PAGE_EXECUTE_READ, &before)) return last_system_error();
    FlushInstructionCache(GetCurrentProcess(), start, code.size());
#else
    if (mprotect(start, code.size(), PROT_READ | PROT_EXEC) != 0) return last_system_error();
#endif
    return memory;
}

} // namespace base
