#include "base/executable_memory.h"

#include <algorithm>
#include <cerrno>
#include <system_error>

#ifdef _WIN32
#include <windows.h>
#else
#include <sys/mman.h>
#endif

namespace base {

Result<ExecutableMemory> ExecutableMemory::copy_of(std::span<const u8> code) {
    ExecutableMemory memory(code.size());
    u8* start = memory.pages.data();
    std::ranges::copy(code, start);
#ifdef _WIN32
    DWORD before = 0;
    if (!VirtualProtect(start, code.size(), PAGE_EXECUTE_READ, &before))
        return Error{std::system_category().message(static_cast<int>(GetLastError()))};
    FlushInstructionCache(GetCurrentProcess(), start, code.size());
#else
    if (mprotect(start, code.size(), PROT_READ | PROT_EXEC) != 0)
        return Error{std::system_category().message(errno)};
#endif
    return memory;
}

} // namespace base
